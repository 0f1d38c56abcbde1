// Brings a stored JSON document to the current format after a firmware upgrade: each format version
// has one step that rewrites the document into the next. Runs alone in the process, before any task.
#pragma once

#include <cstdint>
#include <expected>
#include <functional>
#include <span>
#include <string>
#include <string_view>

#include "json/value.h"

namespace audio_common {

// The error says what in the document did not fit.
using UpgradeStep = std::expected<void, std::string> (*)(json::Value& document);

struct UpgradePlan {
  std::string path;
  std::span<const UpgradeStep>
      steps;  // the first makes version 2 of version 1; the current version is one more than steps
  std::string_view log_target;
  std::string_view log_text;  // before "1 to v2": "Upgrading database from v"
  // Whether the upgraded document reads as the current record. May be empty.
  std::function<std::expected<void, std::string>(const json::Value&)> check;
};

struct UpgradeError {
  enum class Kind : std::uint8_t { open, parse, downgrade, step, check, write } kind;
  std::string text;  // of the cause; for a downgrade the whole sentence
};

// Success also when there is no file or it is current; it is then not touched. The file is written
// only after every step and the check, compactly and with sorted keys; after an error it is unchanged.
std::expected<void, UpgradeError> upgrade_file(const UpgradePlan& plan);

}  // namespace audio_common
