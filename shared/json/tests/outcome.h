// What became of a read, as one text: the record written again, or the message of the fault.
#pragma once

#include <gtest/gtest.h>
#include <string>
#include <string_view>
#include <vector>

#include "json/json.h"

namespace json::tests {

template <class T>
std::string from_text(std::string_view text) {
  const auto record = json::read<T>(text);
  return record ? json::compact(*record) : record.error().message();
}

// The text must be well formed.
template <class T>
std::string from_tree(std::string_view text) {
  const auto record = json::read<T>(json::read<json::Value>(text).value());
  return record ? json::compact(*record) : record.error().message();
}

struct Case {
  std::string_view text;
  std::string_view outcome;
};

template <class T>
void expect_from_text(const std::vector<Case>& cases) {
  for (const auto& [text, outcome] : cases) EXPECT_EQ(from_text<T>(text), outcome) << text;
}

template <class T>
void expect_from_tree(const std::vector<Case>& cases) {
  for (const auto& [text, outcome] : cases) EXPECT_EQ(from_tree<T>(text), outcome) << text;
}

}  // namespace json::tests
