// The texts of failed reads. Peers and users see them: they are exact to the letter.
#pragma once

#include <span>
#include <string>
#include <string_view>

#include "json/number.h"
#include "json/type.h"

namespace json {

// A table that was never finished, since memory ran out in its making: ends the process.
[[noreturn]] void used_unfinished();

namespace wording {

// What was found.
std::string number(const Number& n);
std::string string(std::string_view s);

// What was expected.
std::string record(const Type& type);
std::string record_with_size(const Type& type);
std::string unit_variant(const Type& choice, std::size_t index);
std::string_view content_kind(const Type& content);
std::string either(std::string_view a, std::string_view b);

std::string invalid_type(std::string_view found, std::string_view expected);
std::string invalid_value(std::string_view found, std::string_view expected);
std::string invalid_length(std::size_t length, std::string_view expected);
std::string missing_field(std::string_view key);
std::string duplicate_field(std::string_view key);
std::string unknown_field(std::string_view key, const Type& record);
std::string unknown_variant(std::string_view name, std::span<const std::string_view> names);

}  // namespace wording
}  // namespace json
