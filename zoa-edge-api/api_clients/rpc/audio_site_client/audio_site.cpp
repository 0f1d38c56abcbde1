#include "zoa-edge-api/api_clients/rpc/audio_site_client/audio_site.h"

#include <sys/stat.h>

#include "base/files.h"

namespace zoa_edge_api {

namespace {

template <class T, class Key = Uuid T::*>
const T* find(std::unordered_map<Uuid, const T*>& index, const std::vector<T>& records, const Uuid& wanted,
              Key key = &T::id) {
  if (index.empty()) {
    index.reserve(records.size());
    for (const T& record : records) index.try_emplace(std::invoke(key, record), &record);
  }
  const auto found = index.find(wanted);
  return found == index.end() ? nullptr : found->second;
}

}  // namespace

const Device* AudioSite::device(const Uuid& id) const { return find(devices_, devices, id); }
const Zone* AudioSite::zone(const Uuid& id) const { return find(zones_, zones, id); }
const Source* AudioSite::source(const Uuid& id) const { return find(sources_, sources, id); }
const ExternalSource* AudioSite::external_source(const Uuid& id) const {
  return find(external_sources_, external_sources, id);
}
const SourceSelection* AudioSite::source_selection(const Uuid& id) const {
  return find(source_selections_, source_selections, id);
}
const DestinationConfig* AudioSite::destination_config(const Uuid& id) const {
  return find(destination_configs_, destination_configs, id);
}
const ClassSetting* AudioSite::class_setting(const Uuid& id) const { return find(class_settings_, class_settings, id); }

const SourceSelection* AudioSite::selection_of_source(const Uuid& source) const {
  return find(selections_by_source_, source_selections, source, [](const SourceSelection& s) { return s.source.id; });
}

std::span<const Source* const> AudioSite::sources_of_device(const Uuid& device) const {
  if (sources_by_device_.empty())
    for (const Source& source : sources) sources_by_device_[source.device.id].push_back(&source);
  const auto found = sources_by_device_.find(device);
  if (found == sources_by_device_.end()) return {};
  return found->second;
}

std::optional<FileStamp> stamp_of(const std::string& path) {
  struct stat status;
  if (::stat(path.c_str(), &status) != 0) return std::nullopt;
  return FileStamp{status.st_ino, status.st_size, status.st_ctim.tv_sec, status.st_ctim.tv_nsec};
}

Result<AudioSite> read_audio_site_file(const std::string& path) {
  const auto stamp = stamp_of(path);
  // Not mapped: the file is another program's, and nothing promises that it is never rewritten in place.
  const auto content = base::read_file(path);
  if (!content && content.error() == std::errc::no_such_file_or_directory)
    return failure(ErrorKind::Conflict, "Audio Site config does not exist.");
  if (!content) return internal_error("{}", content.error().message());
  auto file = json::read<AudioSiteConf>(*content);
  if (!file) return internal_error("{}", file.error().message());
  AudioSite site(std::move(file->data));
  site.stamp = stamp;
  return site;
}

}  // namespace zoa_edge_api
