// The routes of a server are a table. A request is offered to them in order, before its body is read; the first one
// that does not refuse answers it. A handler that refuses hands the request on like a route that does not fit.
//
//   const std::vector<http::Route> routes = {
//     {"GET", "ws/**", [&](http::Request& r) { return http::upgrade(r, session); }},
//     {"PUT", "v1/db/streams/{}", put_stream, http::First::method},
//   };
#pragma once

#include <functional>
#include <span>
#include <string>
#include <vector>

#include "http/message.h"

namespace http {

using Handler = std::function<Task<Reply>(Request&)>;

// Which of the two a route checks first decides what it says when neither fits: 404 or 405.
enum class First : std::uint8_t { path, method };

struct Route {
  std::string methods;  // "GET", or several: "GET HEAD"; "*" for any
  // Segments as sent, compared byte for byte. "{}" stands for any one segment that is not empty; "**" at the end for
  // all that follows, nothing included. One slash behind the last segment makes no difference.
  std::string path;
  Handler handler;
  First first = First::path;
};

// Offers the request to the routes; always ends in a reply.
Task<Response> answer(std::span<const Route> routes, Request& request);

}  // namespace http
