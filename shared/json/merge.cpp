#include "json/merge.h"

#include <utility>
#include <vector>

namespace json {

void merge(Value& target, const Value& patch) {
  const Object* const changes = patch.object();
  if (!changes) {
    target = patch;
    return;
  }
  if (!target.object()) target = Object();

  // Both are in the order of their keys, so one walk through them makes the result.
  std::vector<Object::Member> merged;
  merged.reserve(target.object()->size() + changes->size());
  auto old = target.object()->begin();
  const auto end = target.object()->end();
  for (const auto& [key, change] : *changes) {
    while (old != end && old->first < key) merged.push_back(std::move(*old++));
    Object::Member member(key, Value());
    if (old != end && old->first == key) member.second = std::move(old++->second);
    if (change.is_null()) continue;
    merge(member.second, change);
    merged.push_back(std::move(member));
  }
  while (old != end) merged.push_back(std::move(*old++));
  target = Object::from_members(std::move(merged));
}

}  // namespace json
