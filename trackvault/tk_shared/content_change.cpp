#include "trackvault/tk_shared/content_change.h"

#include <array>
#include <fmt/ranges.h>
#include <ranges>

namespace trackvault::tk_shared {

std::string_view ContentChange::method() const {
  static constexpr std::array<std::string_view, std::variant_size_v<ContentChangeKind::variant>> names = {
      "set", "merge", "insertRows", "moveRows", "removeRows"};
  return names[kind.index()];
}

std::string ContentChange::path_text() const { return fmt::format("{}", fmt::join(path | std::views::reverse, "/")); }

ContentChange merge_at_root(json::Value body) { return {.path = {}, .kind = MergeValue{std::move(body)}}; }

void push_segment(Changes& changes, std::string_view segment) {
  for (ContentChange& change : changes) change.path.emplace_back(segment);
}

}  // namespace trackvault::tk_shared
