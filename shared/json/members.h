// An object whose members keep the order of the text, where the order tells something. A key may occur twice.
#pragma once

#include <string>
#include <utility>
#include <vector>

namespace json {

template <class T>
class Members : public std::vector<std::pair<std::string, T>> {
 public:
  using key_type = std::string;
  using mapped_type = T;

  using std::vector<std::pair<std::string, T>>::vector;
  // What the reader calls for each member. It assigns none: there may be millions to look through.
  auto insert_or_assign(typename Members::const_iterator at, std::string key, T value) {
    return this->emplace(at, std::move(key), std::move(value));
  }
};

}  // namespace json
