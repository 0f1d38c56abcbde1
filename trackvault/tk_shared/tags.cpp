#include "trackvault/tk_shared/tags.h"

#include <algorithm>
#include <fmt/ranges.h>
#include <ranges>

namespace trackvault::tk_shared {

bool TagSelection::intersects(const TagSelection& other) const {
  const auto& [smaller, larger] =
      std::minmax(tags(), other.tags(), [](const auto& a, const auto& b) { return a.size() < b.size(); });
  return std::ranges::any_of(smaller, [&](const std::string& tag) { return larger.contains(tag); });
}

bool TagSelection::insert(std::string tag) { return std::get_if<0>(this)->insert(std::move(tag)).second; }

bool TagSelection::extend(const TagSelection& other) {
  const std::size_t before = tags().size();
  std::get_if<0>(this)->insert(other.tags().begin(), other.tags().end());
  return tags().size() != before;
}

bool TagSelection::remove(const TagSelection& other) {
  return std::erase_if(*std::get_if<0>(this), [&](const std::string& tag) { return other.contains(tag); }) > 0;
}

std::string TagSelection::debug_text() const {
  const auto quoted = tags() | std::views::transform([](const std::string& tag) { return json::compact(tag); });
  return fmt::format("Specific({{{}}})", fmt::join(quoted, ", "));
}

}  // namespace trackvault::tk_shared
