#include "http/route.h"

#include <optional>

#include "base/text.h"

namespace http {

namespace {

// What the pattern's variable pieces stand for; empty when the path does not fit.
std::optional<std::vector<std::string_view>> match(std::string_view pattern, std::string_view path) {
  if (!path.starts_with('/')) return std::nullopt;  // "*", or "host:port"
  path.remove_prefix(1);
  std::vector<std::string_view> parameters;
  while (!pattern.empty()) {
    const std::string_view wanted = base::take_until('/', pattern);
    if (wanted == "**") {
      parameters.push_back(path);
      return parameters;
    }
    const std::string_view segment = base::take_until('/', path);
    if (wanted == "{}" && !segment.empty())
      parameters.push_back(segment);
    else if (wanted != segment)
      return std::nullopt;
  }
  if (!path.empty()) return std::nullopt;
  return parameters;
}

bool allows(std::string_view methods, std::string_view method) {
  if (methods == "*") return true;
  while (!methods.empty())
    if (base::take_until(' ', methods) == method) return true;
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
    if (reply) {
      const auto* const text = std::get_if<std::string>(&reply->body);
      request.body.hold(text ? text->size() : 0);
      co_return std::move(*reply);
    }
    refusals.push_back(std::move(reply.error()));
  }
  co_return recover_rejection(refusals);
}

}  // namespace http
