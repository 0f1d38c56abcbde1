// What an operation changed, as the API's subscribers are told. A change is made where it happens, with an
// empty path; each layer on the way out adds its own segment. Plain values.
#pragma once

#include <string>
#include <string_view>
#include <variant>
#include <vector>

#include "json/json.h"
#include "trackvault/tk_shared/tracklist.h"

namespace trackvault::tk_shared {

struct SetValue {  // the new content at the path
  json::Value value;

  bool operator==(const SetValue&) const = default;
};
struct MergeValue {  // a merge patch (RFC 7386) for what stands at the path
  json::Value value;

  bool operator==(const MergeValue&) const = default;
};
constexpr auto describe(json::As<SetValue>) { return json::wrapped(&SetValue::value); }
constexpr auto describe(json::As<MergeValue>) { return json::wrapped(&MergeValue::value); }

// Written as the bare content: the "body" of a notification.
struct ContentChangeKind : std::variant<SetValue, MergeValue, InsertRowsParams, MoveRowsParams, RemoveRowsParams> {
  using variant::variant;
};
constexpr auto describe(json::As<ContentChangeKind>) {
  return json::choice<ContentChangeKind>("ContentChangeKind", json::untagged, "set", "merge", "insertRows", "moveRows",
                                         "removeRows");
}

struct ContentChange {
  std::vector<std::string> path;  // the innermost segment first; a segment may itself hold "/"
  ContentChangeKind kind;

  std::string_view method() const;  // "merge", "insertRows"
  std::string path_text() const;    // "db/tracklists/music"; "" is the root

  bool operator==(const ContentChange&) const = default;
};
using Changes = std::vector<ContentChange>;

// Changes at the root of the whole state: {"db": ..., "state": ...}. A null deletes its key.
ContentChange merge_at_root(json::Value body);

void push_segment(Changes& changes, std::string_view segment);

}  // namespace trackvault::tk_shared
