// What the HTTP library sees of a request's head. It keeps every method, scheme and header name that it meets for good,
// and answers headers that this service never asks for.
#pragma once

#include <optional>
#include <string>
#include <string_view>

namespace zoa_edge_replicate::model {

inline constexpr std::string_view end_of_head = "\r\n\r\n";

// The same request, written anew with the few headers that the service uses; nothing for one that isn't sound.
// `head` ends with `end_of_head`.
std::optional<std::string> admit_request_head(std::string_view head);

}  // namespace zoa_edge_replicate::model
