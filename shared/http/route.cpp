#include "http/route.h"

#include <algorithm>
#include <optional>

namespace http {

namespace {

// Takes the next segment off a path and the slash behind it.
std::string_view take_segment(std::string_view& path) {
  const std::size_t end = std::min(path.find('/'), path.size());
  const std::string_view segment = path.substr(0, end);
  path.remove_prefix(std::min(end + 1, path.size()));
  return segment;
}

// What the pattern's variable pieces stand for; empty when the path does not fit.
std::optional<std::vector<std::string_view>> match(std::string_view pattern, std::string_view path) {
  std::vector<std::string_view> parameters;
  if (path.starts_with('/')) path.remove_prefix(1);
  while (!pattern.empty()) {
    const std::string_view wanted = take_segment(pattern);
    if (wanted == "**") {
      parameters.push_back(path);
      return parameters;
    }
    const std::string_view segment = take_segment(path);
    if (wanted == "{}" && !segment.empty())
      parameters.push_back(segment);
    else if (wanted != segment)
      return std::nullopt;
  }
  if (!path.empty()) return std::nullopt;
  return parameters;
}

bool allows(std::string_view methods, std::string_view method) {
  while (!methods.empty()) {
    const std::size_t end = std::min(methods.find(' '), methods.size());
    if (methods.substr(0, end) == method) return true;
    methods.remove_prefix(std::min(end + 1, methods.size()));
  }
  return false;
}

}  // namespace

Task<Response> answer(std::span<const Route> routes, Request& request) {
  std::vector<Refusal> refusals;
  for (const Route& route : routes) {
    auto parameters = match(route.path, request.path);
    const bool is_allowed = allows(route.methods, request.method);
    if (!parameters || !is_allowed) {
      const bool is_method_named = !is_allowed && (parameters || route.first == First::method);
      refusals.emplace_back(is_method_named ? Rejection::Kind::method_not_allowed : Rejection::Kind::not_found);
      continue;
    }
    request.parameters = std::move(*parameters);
    Reply reply = co_await route.handler(request);
    if (reply) co_return std::move(*reply);
    refusals.push_back(std::move(reply.error()));
  }
  co_return recover_rejection(refusals);
}

}  // namespace http
