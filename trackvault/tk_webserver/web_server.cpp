#include "trackvault/tk_webserver/web_server.h"

#include "audio_common/logging.h"
#include "base/at_end.h"
#include "http/file_reply.h"
#include "http/uri.h"
#include "http/websocket.h"
#include "json/pointer.h"
#include "trackvault/tk_webserver/parse_incoming.h"
#include "trackvault/tk_webserver/upload.h"

namespace trackvault::tk_webserver {

namespace {

using namespace content_store;
using http::Refusal;
using http::Reply;
using http::Request;

std::string id_reply(std::string_view id) { return json::compact(json::Value(json::Object{{"id", id}})); }

// --- the state

Task<Reply> get_by_json_pointer(const Request& request, const Trackvault& store) {
  if (!request.path.starts_with("/v1/")) {
    co_return std::unexpected(Refusal::general(audio_common::unknown_resource_type_error(request.path)));
  }
  std::string_view pointer = std::string_view(request.path).substr(3);
  if (pointer.ends_with('/')) pointer.remove_suffix(1);
  http::Budget::Client* const client = request.body.client();
  if (client) co_await client->budget.replies_on_pool.send({});
  const base::AtEnd leave([&] {
    if (client) client->budget.replies_on_pool.try_receive();
  });
  FullState state = store.full_state();
  // The copy ends there, too: with thousands of records that takes its time.
  auto read = [&] { return json::compact_at(std::exchange(state, {}), pointer); };
  auto text = co_await audio_common::blocking(std::move(read));
  if (!text) co_return std::unexpected(Refusal(audio_common::json_pointer_does_not_exist_error(pointer)));
  co_return http::json_response(std::move(*text));
}

// --- streams

Task<std::expected<Stream, Refusal>> read_stream(Request& request) {
  auto stream = co_await http::read_json<Stream>(request);
  if (!stream) co_return std::unexpected(std::move(stream.error()));
  // The database holds it deeper than its request did, and must be readable at the next start.
  const std::string stored = "[[[" + json::compact(stream->client_data) + "]]]";
  const auto readable = json::read<json::Value>(std::string_view(stored));
  if (!readable) co_return std::unexpected(Refusal(http::Rejection::Kind::body_deserialize, readable.error().text));
  co_return std::move(*stream);
}

Task<Reply> create_stream(Request& request, Trackvault& store) {
  auto stream = co_await read_stream(request);
  if (!stream) co_return std::unexpected(std::move(stream.error()));
  const WebRadioId id{audio_common::random_uuid()};
  ApiCall call = CreateStreamParams{id, std::move(*stream)};
  const auto done = co_await store.execute_api_call(std::move(call));
  if (!done) co_return std::unexpected(Refusal(done.error()));
  co_return http::json_response(id_reply(text(id.uuid)), 201);
}

// Nulls for the members that the new value doesn't have: a merge would keep them.
void remove_others(const json::Value& old, json::Value& patch) {
  if (!old.object() || !patch.object()) return;
  for (const auto& [key, value] : *old.object()) remove_others(value, (*patch.object())[key]);
}

Task<Reply> put_stream(Request& request, Trackvault& store) {
  auto stream = co_await read_stream(request);
  if (!stream) co_return std::unexpected(std::move(stream.error()));
  const std::string_view id = request.parameters[0];
  const auto uuid = audio_common::parse_uuid(id);
  if (!uuid) co_return std::unexpected(Refusal(malformed_uuid_error(id)));

  const auto old = store.db().database.stream({*uuid});
  ApiCall call = CreateStreamParams{{*uuid}, std::move(*stream)};
  if (old) {
    json::Value patch = json::value(std::get<CreateStreamParams>(call).data);
    remove_others(json::value(*old), patch);
    call = DbMerge{json::Object{{"streams", json::Object{{std::string(id), std::move(patch)}}}}};
  }
  const auto done = co_await store.execute_api_call(std::move(call));
  if (!done) co_return std::unexpected(Refusal(done.error()));
  co_return http::json_response(id_reply(id), old ? 200 : 201);
}

Task<Reply> delete_stream(const Request& request, Trackvault& store) {
  const auto uuid = audio_common::parse_uuid(request.parameters[0]);
  if (!uuid) co_return std::unexpected(Refusal(malformed_uuid_error(request.parameters[0])));
  ApiCall call = RemoveStream{{*uuid}};
  const auto done = co_await store.execute_api_call(std::move(call));
  if (!done) co_return std::unexpected(Refusal(done.error()));
  co_return http::empty_response(200);
}

// --- everything else

Task<Reply> handle_v1_json_rpc(Request& request, Trackvault& store) {
  auto body = co_await http::read_json<http::JsonRpc>(request);
  if (!body) co_return std::unexpected(std::move(body.error()));
  auto call = parse_api_call(std::move(*body));
  if (!call) co_return std::unexpected(Refusal(std::move(call.error())));
  const auto done = co_await store.execute_api_call(std::move(*call));
  if (!done) co_return std::unexpected(Refusal(done.error()));
  co_return http::json_response(R"({"ok":true})");
}

Task<Reply> download_track(const Request& request, const Trackvault& store) {
  const auto uuid = audio_common::parse_uuid(request.parameters[0]);
  if (!uuid) co_return std::unexpected(Refusal(http::Rejection::Kind::not_found));
  const auto file = store.track_file_for_download({*uuid});
  if (!file) co_return std::unexpected(Refusal(file.error()));
  Reply reply = co_await http::file_reply(request, file->path);
  if (!reply) co_return reply;
  reply->headers.set("content-type", http::media_type_of(file->filename));
  // Clients know the word as it is.
  reply->headers.set("content-disposition", "attachement;filename*=utf-8''" + http::percent_encode(file->filename));
  co_return reply;
}

Task<Reply> center_content(Request& request, Trackvault& store) {
  auto content = co_await http::read_json<CenterContent>(request);
  if (!content) co_return std::unexpected(std::move(content.error()));
  const auto done = co_await store.track_storage().sync_center_content(std::move(*content), request.caller);
  if (!done) co_return std::unexpected(Refusal(done.error()));
  co_return http::json_response("{}", 201);
}

Task<Reply> answer_with(http::Response response) { co_return response; }

}  // namespace

Task<std::uint32_t> Sessions::on_connected(std::shared_ptr<http::Outgoing> client) {
  return store_.add_subscriber(std::move(client));
}

Task<http::JsonRpcService::Result> Sessions::on_request(std::uint32_t, const std::shared_ptr<http::Outgoing>&,
                                                        http::JsonRpc request) {
  auto call = parse_api_call(std::move(request));
  if (!call) co_return std::unexpected(std::move(call.error()));
  auto done = co_await store_.execute_api_call(std::move(*call));
  if (!done) co_return std::unexpected(std::move(done.error()));
  co_return true;
}

Task<> Sessions::on_closed(std::uint32_t client_number) {
  store_.remove_subscriber(client_number);
  co_return;
}

std::vector<http::Route> routes(Trackvault& store, Sessions& sessions) {
  const auto with_store = [&store](auto handler) {
    return [&store, handler](Request& request) { return handler(request, store); };
  };
  const auto by_method = http::First::method;
  return {
      {"GET", "ws/**",
       [&sessions](Request& request) {
         return http::upgrade(
             request, [&sessions](http::WebSocket& socket) { return http::serve_jsonrpc_websocket(socket, sessions); });
       }},
      {"GET", "**", with_store(get_by_json_pointer), by_method},
      {"GET HEAD", "**", [](Request& request) { return http::static_file(request, "./static"); }, by_method},
      {"GET", "upload/**", [](Request&) { return answer_with(upload_test_page()); }},
      {"POST", "upload/{}", with_store(upload_and_reply)},
      {"POST", "v1/db/streams", with_store(create_stream), by_method},
      {"PUT", "v1/db/streams/{}", with_store(put_stream), by_method},
      {"DELETE", "v1/db/streams/{}", with_store(delete_stream), by_method},
      {"POST", "execute", with_store(handle_v1_json_rpc)},
      {"GET", "db/tracks/{}/data", with_store(download_track)},
      {"POST", "internal/center-content", with_store(center_content), by_method},
  };
}

}  // namespace trackvault::tk_webserver
