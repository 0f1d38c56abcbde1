#include "audio_common/upgrade.h"

#include <fmt/format.h>

#include "audio_common/logging.h"
#include "base/files.h"
#include "json/json.h"

namespace audio_common {

namespace {

using Kind = UpgradeError::Kind;

std::unexpected<UpgradeError> fault(Kind kind, std::string text) {
  return std::unexpected(UpgradeError{kind, std::move(text)});
}

struct Versioned {
  std::int64_t version;
};
constexpr auto describe(json::As<Versioned>) {
  return json::record("Versioned", json::open, json::member("version", &Versioned::version));
}

std::int64_t version_of(const json::Value& document) {
  const json::Value* version = document.find("version");
  return version ? version->i64().value_or(1) : 1;
}

}  // namespace

std::expected<void, UpgradeError> upgrade_file(const UpgradePlan& plan) {
  const auto content = base::read_file(plan.path);
  if (!content && content.error() == std::errc::no_such_file_or_directory) return {};
  if (!content) return fault(Kind::open, content.error().message());
  const std::int64_t current = std::int64_t(plan.steps.size()) + 1;
  // The usual case, before each start of a service: a large file's values would take several times its size.
  if (const auto file = json::read<Versioned>(*content); file && file->version == current) return {};
  auto document = json::read<json::Value>(*content);
  if (!document) return fault(Kind::parse, document.error().message());

  const std::int64_t version = version_of(*document);
  if (version == current) return {};
  if (version > current || version < 0)
    return fault(Kind::downgrade, fmt::format("Downgrade from version {} is not supported.", std::uint64_t(version)));

  // No step starts from 0: such a document only has to pass the check.
  for (std::int64_t from = version; from > 0 && from < current; ++from) {
    log::info(plan.log_target, "{}{} to v{}", plan.log_text, from, from + 1);
    if (auto done = plan.steps[from - 1](*document); !done) return fault(Kind::step, std::move(done.error()));
    json::Object* members = document->object();
    if (!members) return fault(Kind::step, "The document is no object");
    members->set("version", from + 1);
  }
  if (plan.check)
    if (auto fits = plan.check(*document); !fits) return fault(Kind::check, std::move(fits.error()));
  if (const auto written = base::replace_file(plan.path, json::compact(*document)); !written)
    return fault(Kind::write, written.error().message());
  return {};
}

}  // namespace audio_common
