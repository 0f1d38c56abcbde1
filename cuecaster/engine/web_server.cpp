#include "cuecaster/engine/web_server.h"

#include "audio_common/logging.h"
#include "audio_common/options.h"
#include "cuecaster/engine/dispatcher.h"
#include "http/websocket.h"
#include "json/pointer.h"

namespace cuecaster::engine {

namespace {

using http::Refusal;
using http::Rejection;
using http::Reply;
using http::Request;

// Under the context's lock.
Task<Reply> carry_out(CuecasterContext& context, ApiRequest request) {
  auto result = co_await dispatch(context, std::move(request));
  if (!result) co_return std::unexpected(Refusal(std::move(result.error())));
  co_return http::json_response(json::compact(*result));
}

Task<Reply> handle_request(CuecasterContext& context, ApiRequest request) {
  const auto guard = co_await context.mutex.lock();
  co_return co_await carry_out(context, std::move(request));
}

// A route without a body: what it asks for follows from the path.
template <class Make>
http::Handler plain(CuecasterContext& context, Make make) {
  return [&context, make](Request& request) { return handle_request(context, make(request)); };
}

template <class Body, class Make>
Task<Reply> read_and_handle(CuecasterContext& context, Request& request, Make make) {
  auto text = co_await http::read_json_text(request);
  if (!text) co_return std::unexpected(std::move(text.error()));
  // Read under the lock: what large bodies are made of takes many times their text, and is there once.
  const auto guard = co_await context.mutex.lock();
  // A large body is overtaken by later requests: its sender may have been started again, and removed the same thing.
  if (request.caller.has_left()) co_return std::unexpected(Refusal(Rejection::Kind::body_read, "the client has left"));
  auto body = http::json_of<Body>(request, std::move(*text));
  if (!body) co_return std::unexpected(std::move(body.error()));
  ApiRequest call = make(request, std::move(*body));
  co_return co_await carry_out(context, std::move(call));
}
template <class Body, class Make>
http::Handler with_body(CuecasterContext& context, Make make) {
  return [&context, make](Request& request) { return read_and_handle<Body>(context, request, make); };
}

// What stands behind "/configuration", as it was sent.
std::string pointer_of(const Request& request) {
  std::string pointer = request.path.substr(std::string_view("/configuration").size());
  if (pointer.ends_with('/')) pointer.pop_back();
  return pointer;
}

// Without a tree of the whole configuration, which may have megabytes.
Task<Reply> get_configuration(CuecasterContext& context, const Request& request) {
  const auto guard = co_await context.mutex.lock();
  const std::string pointer = pointer_of(request);
  auto text = json::compact_at(context.configuration(), pointer);
  if (!text) co_return std::unexpected(Refusal(audio_common::json_pointer_does_not_exist_error(pointer)));
  co_return http::json_response(std::move(*text));
}

Task<Reply> compute(CuecasterContext& context, const Request& request) {
  const auto days = audio_common::parse_number(request.parameters[2], UINT32_MAX);
  if (!days) co_return std::unexpected(Refusal(Rejection::Kind::not_found));
  ApiRequest call = ComputeEvents{
      {std::string(request.parameters[0]), std::string(request.parameters[1]), static_cast<std::uint32_t>(*days)}};
  co_return co_await handle_request(context, std::move(call));
}

}  // namespace

Task<std::uint32_t> Sessions::on_connected(std::shared_ptr<http::Outgoing> client) {
  const auto guard = co_await context_.mutex.lock();
  const std::uint32_t number = context_.next_client_number++;
  const std::shared_ptr<const model::SchedulerConf> configuration(context_.stored, &context_.configuration());
  const std::string state = build_batch({{"configuration", configuration},
                                         {"capabilities", context_.capabilities},
                                         {"time", context_.now()},
                                         {ongoing_state_path, context_.ongoing_state()}});
  send(*client, {std::make_shared<const std::string>(state)});
  context_.clients[number] = {.sender = std::move(client)};
  audio_common::log::info("cuecaster::scheduler_monitor",
                          "Client connected. Subscribed to configuration updates and sending configuration");
  co_return number;
}

Task<http::JsonRpcService::Result> Sessions::on_request(std::uint32_t client_number,
                                                        const std::shared_ptr<http::Outgoing>&, http::JsonRpc request) {
  auto call = request_of(client_number, std::move(request));
  if (!call) co_return std::unexpected(std::move(call.error()));
  co_return co_await dispatch(context_, std::move(*call));
}

Task<> Sessions::on_closed(std::uint32_t client_number) {
  const auto guard = co_await context_.mutex.lock();
  context_.clients.erase(client_number);
}

std::vector<http::Route> routes(CuecasterContext& context, Sessions& sessions) {
  return {
      {"GET", "ws/**",
       [&sessions](Request& request) {
         return http::upgrade(
             request, [&sessions](http::WebSocket& socket) { return http::serve_jsonrpc_websocket(socket, sessions); });
       }},
      {"GET", "capabilities/**", plain(context, [](const Request&) { return GetCapabilities{}; })},
      {"PUT", "debug/time/**",
       with_body<model::TimeSource>(
           context, [](const Request&, model::TimeSource source) { return SetTimeSource{std::move(source)}; })},
      {"GET", "configuration/**", [&context](Request& request) { return get_configuration(context, request); }},
      {"DELETE", "configuration/**",
       plain(context, [](const Request& request) { return RemoveConfiguration{pointer_of(request)}; })},
      {"GET", "compute/schedules/{}/date/{}/days/{}/events",
       [&context](Request& request) { return compute(context, request); }},
      {"GET", "debug/time/**", plain(context, [](const Request&) { return GetTimeSource{}; })},
      {"PUT", "configuration/**",
       with_body<json::Value>(context,
                              [](const Request& request, json::Value body) {
                                return SetConfiguration{pointer_of(request), std::move(body)};
                              })},
      {"POST", "center/v1",
       with_body<model::SetMusicScheduleRequest>(
           context,
           [](const Request&, model::SetMusicScheduleRequest body) { return SetMusicSchedule{std::move(body)}; })},
      {"POST", "internal/enable-schedule-of-type",
       with_body<std::string>(context,
                              [](const Request&, std::string id) { return EnableScheduleOfType{std::move(id)}; })},
      {"GET", "state/ongoing/**",
       plain(context, [](const Request& request) { return GetOngoingState{std::string(request.parameters[0])}; })},
  };
}

}  // namespace cuecaster::engine
