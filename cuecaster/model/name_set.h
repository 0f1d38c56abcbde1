// A set of names that travels as an object: {"mainMusicPlayer":{}}. The members' values mean nothing.
#pragma once

#include <expected>
#include <map>
#include <set>
#include <string>

#include "json/json.h"

namespace cuecaster::model {

struct NameSet : std::set<std::string> {
  using set::set;
};

using NameSetWire = std::map<std::string, json::Value>;
std::expected<NameSet, std::string> read_name_set(NameSetWire&& wire);
NameSetWire write_name_set(const NameSet& names);

constexpr auto describe(json::As<NameSet>) {
  return json::through<NameSet, NameSetWire>(read_name_set, write_name_set);
}

}  // namespace cuecaster::model
