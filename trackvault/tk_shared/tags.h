// The tags of a track or a tracklist: a set of texts, compared byte by byte. A track belongs into a
// tracklist when they share a tag. A plain value.
#pragma once

#include <set>
#include <string>
#include <variant>

#include "json/json.h"

namespace trackvault::tk_shared {

// {"Specific": ["rock", ...]}: a choice with one variant, so far.
class TagSelection : public std::variant<std::set<std::string>> {
 public:
  TagSelection() = default;
  TagSelection(std::initializer_list<std::string> tags) : variant(std::set<std::string>(tags)) {}

  const std::set<std::string>& tags() const { return *std::get_if<0>(this); }
  bool empty() const { return tags().empty(); }
  bool contains(const std::string& tag) const { return tags().contains(tag); }
  bool intersects(const TagSelection& other) const;

  // True when something changed.
  bool insert(std::string tag);
  bool extend(const TagSelection& other);
  bool remove(const TagSelection& other);

  std::string debug_text() const;  // Specific({"rock", "jazz"})
};

constexpr auto describe(json::As<TagSelection>) {
  return json::choice<TagSelection>("TagSelection", json::external, "Specific");
}

}  // namespace trackvault::tk_shared
