#include "analytics/metrics/report/metrics_file.h"

#include <algorithm>
#include <bitset>
#include <cerrno>
#include <cinttypes>
#include <cmath>
#include <cstdio>
#include <cstring>
#include <sys/stat.h>

#include "analytics/common/relaxed_json.h"
#include "base/files.h"

namespace analytics::metrics::report {

namespace {

std::nullopt_t complain(const char* message) {
  std::fputs(message, stderr);
  return std::nullopt;
}

bool scan(const std::string& text, const char* format, void* value) {
  return std::sscanf(text.c_str(), format, value) == 1;
}

bool passes_checks(const Bucket& bucket, float rnrm, unsigned dcksum) {
  const float norm = minmaxmean_fp_bucket_representation_norm(&bucket.summary);
  if (!(std::abs(rnrm - norm) <= std::max(std::abs(rnrm), 1.0f) * 0.00001f)) {  // nor where one is no number
    std::printf("norm error in bucket %s, %f - %f\n", bucket.name.c_str(), rnrm, norm);
    return false;
  }
  const unsigned checksum = minmaxmean_fp_bucket_discrete_checksum(&bucket.summary);
  if (checksum != dcksum) std::printf("checksum error in bucket %s: %u != %u\n", bucket.name.c_str(), dcksum, checksum);
  return checksum == dcksum;
}

std::optional<Bucket> read_bucket(JsonCursor&& members) {
  Bucket bucket{};
  uint64_t count = 0;
  unsigned dcksum = 0;
  float rnrm = 0;
  struct Key {
    std::string_view name;
    const char* format;  // none for the texts
    void* value;
  };
  const Key keys[] = {{"name"},
                      {"type"},
                      {"count", "%" SCNu64, &count},
                      {"dcksum", "%x", &dcksum},
                      {"min", "%lf", &bucket.summary.min},
                      {"max", "%lf", &bucket.summary.max},
                      {"mean", "%lf", &bucket.summary.mean},
                      {"rnrm", "%f", &rnrm}};
  std::bitset<std::size(keys)> found;

  while (const auto token = members.next()) {
    const std::string name = token->text();
    const auto value = members.next();
    if (!value) {
      std::printf("invalid or missing value of key");
      return {};
    }
    const Key* key = std::ranges::find(keys, name, &Key::name);
    if (key == std::end(keys)) continue;
    const std::string text = value->text();
    if (name == "name") bucket.name = text;
    if (!key->format || scan(text, key->format, key->value))
      found.set(key - keys);
    else if (name == "dcksum")
      std::printf("invalid value of dcksum key, u = '%s'\n", text.c_str());
    else
      std::printf("invalid value of %s key", name.c_str());
  }
  bucket.summary.count = static_cast<uint32_t>(count);
  if (!found.all() || !passes_checks(bucket, rnrm, dcksum)) return {};
  return bucket;
}

std::optional<MetricsFile> parse(std::string_view text, const std::string& path, uint64_t from, uint64_t to) {
  JsonCursor document(text);
  if (const auto first = document.next(); !first || !first->is_object())
    return complain("prbm:invalid json: expected object");

  MetricsFile file;
  bool has_version = false, has_elapsed = false;
  for (JsonCursor members = document.enter(); const auto token = members.next();) {
    const std::string key = token->text();
    const auto value = members.next();
    if (key == "version") {
      if (!value) return complain("prbm:invalid value of version key");
      has_version = value->text() == "0.1";
      if (has_version) continue;
      std::printf("incompatible version at path \"%s\"", path.c_str());
      return {};
    } else if (key == "utc_write") {
      if (!value || !scan(value->text(), "%" SCNu64, &file.utc_write))
        return complain("prbm:invalid value of utc_write key");
    } else if (key == "elapsed_sec") {
      has_elapsed = value && scan(value->text(), "%" SCNu64, &file.elapsed_sec);
      if (!has_elapsed) return complain("prbm:invalid value of elapsed_sec key");
    } else if (key == "buckets") {
      if (!has_version || !has_elapsed || file.utc_write == 0)
        return complain("prbm:require utc,elapsed and version keys before buckets array\n");
      if (!value || !value->is_array()) return complain("prbm:invalid bucket array in metrics file");
      if (std::max(file.start(), from) >= std::min(to, file.utc_write)) return {};
      for (JsonCursor elements = members.enter(); const auto element = elements.next();) {
        if (!element->is_object()) continue;
        if (auto bucket = read_bucket(elements.enter())) file.buckets.push_back(std::move(*bucket));
      }
      return file;
    }
  }
  if (file.utc_write == 0 || !has_elapsed)
    std::printf("invalid or missing fields in metrics file at path %s", path.c_str());
  return {};
}

}  // namespace

std::optional<MetricsFile> read_metrics_file(const std::string& path, uint64_t from, uint64_t to) {
  struct stat found;
  if (stat(path.c_str(), &found) != 0) {
    std::fprintf(stderr, "prbm:stat jsonfile fail: %s\n", std::strerror(errno));
    return {};
  }
  if (found.st_size == 0) return {};  // a name that a writer has reserved
  const auto mapped = base::MappedFile::open(path);
  if (!mapped) {
    std::fprintf(stderr, "prbm:open jsonfile fail: %s\n", mapped.error().message().c_str());
    return {};
  }
  return parse(mapped->text(), path, from, to);
}

}  // namespace analytics::metrics::report
