// What goes wrong in the audio reader is a text.
#pragma once

#include <expected>
#include <fmt/core.h>
#include <string>

namespace recorder::kfp {

template <class T = void>
using Result = std::expected<T, std::string>;

template <class... T>
std::unexpected<std::string> failure(fmt::format_string<T...> format, T&&... values) {
  return std::unexpected(fmt::format(format, std::forward<T>(values)...));
}

}  // namespace recorder::kfp
