// One collection of the API. A resource overrides what it supports; everything else answers that it doesn't. Owned by
// the router for the life of the service, on the loop's thread. What an operation is given by reference lasts until its
// task has ended.
#pragma once

#include <expected>
#include <string>
#include <string_view>

#include "zoa-edge-api/core/api_router/request_context.h"

namespace zoa_edge_api {

struct RequestBody {
  std::string bytes;  // may hold passwords: never logged
  bool is_json = true;
  bool minimal_response = false;  // the header "Minimal-Response: yes"
};

// The body of the reply: json::pretty of a record.
using Reply = std::expected<std::string, ResponseError>;
using Outcome = std::expected<void, ResponseError>;

class ApiResource {
 public:
  struct Traits {
    std::string_view name;
    bool operational_errors = false;  // the error model of a body that doesn't read, and of what isn't supported
    // Everything but its reads runs one at a time, first come, each up to its commit or the end of its rollback. Only
    // such a resource may write rows and save checkpoints.
    bool takes_turns = false;
  };
  explicit ApiResource(Traits traits) : traits(traits) {}
  ApiResource(const ApiResource&) = delete;
  virtual ~ApiResource() = default;

  const Traits traits;

  virtual Task<Reply> get_instance(RequestContext& context, Uuid id);
  virtual Task<Reply> get_collection(RequestContext& context) = 0;
  virtual Task<Reply> create(RequestContext& context, const RequestBody& body);
  virtual Task<Reply> replace(RequestContext& context, Uuid id, const RequestBody& body);
  virtual Task<Reply> update(RequestContext& context, Uuid id, const RequestBody& body);
  virtual Task<Reply> update_collection(RequestContext& context, const RequestBody& body);
  virtual Task<Reply> remove(RequestContext& context, Uuid id);

  // Whether the leader's notifications about this collection of the site (the topic's third segment) are for it.
  virtual bool follows(std::string_view /*collection*/) const { return false; }
  // One change of such a notification. A failure is logged.
  virtual Task<Outcome> handle_event(RequestContext& context, const AudioSiteNotificationBody& change,
                                     std::string_view topic);
  // Notifications may have been missed: at the start, after the replay, and after every reconnect to the local broker.
  virtual Task<Outcome> catch_up(RequestContext& context);
  // The site is being destroyed.
  virtual Task<Outcome> cleanup(RequestContext& context);
  // One attempt at one checkpoint; the router makes the second. Whatever it notes in the context is dropped. A step
  // that doesn't read is to be logged, without its text, and counts as done.
  virtual Task<Result<>> rollback_step(RequestContext& context, std::string_view step);

 protected:
  template <class T>
  std::expected<T, ResponseError> parse_body(const RequestBody& body) const {
    if (!body.is_json) return invalid_payload("Unknown content-type. Data cannot be parsed.");
    auto payload = json::read<T>(body.bytes);
    if (!payload) return invalid_payload("Could not parse from json: " + payload.error().message());
    return std::move(*payload);
  }

  // co_return reply(build_collection(...));
  template <class T, class E>
  static Reply reply(const std::expected<T, E>& record) {
    if (!record) return passed_on(record);
    return json::pretty(*record);
  }

 private:
  std::unexpected<ResponseError> invalid_payload(std::string message) const;
  Reply not_supported() const;
  Reply not_supported(const RequestBody& body) const;
};

}  // namespace zoa_edge_api
