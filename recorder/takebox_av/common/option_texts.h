// Texts of the command line: those that may be absent, and stream options ("video=0&audio=1"). Free of state.
#pragma once

#include <map>
#include <span>
#include <string>
#include <string_view>

namespace recorder {

inline const char* or_empty(const char* text) { return text ? text : ""; }
inline bool has_content(const char* text) { return text && *text; }

// The texts of a list that ends with null, or is null.
std::span<char* const> texts_of(char* const* list);

std::string without_characters(std::string text, std::string_view characters);

// A part without "=" is skipped, and of two equal keys the later holds.
using StreamOptions = std::map<std::string, std::string, std::less<>>;
StreamOptions split_options(std::string_view text);

// Whether one of the parts begins so.
bool has_option(std::string_view text, std::string_view beginning);

// All but the media receiver's address.
std::string options_for_readers(std::string_view text);

}  // namespace recorder
