#include "zoa-edge-api/core/api_router/api_router.h"

#include "audio_common/logging.h"

namespace zoa_edge_api {

namespace {

namespace log = audio_common::log;
using Kind = ResourceOperation::Kind;

constexpr std::string_view log_target = "zoa_dezu_api::api_router";
constexpr std::chrono::seconds retry_delay{2};

// Rows and checkpoints lie in two files. This row, written with the others, names the last checkpoint that must not be
// replayed any more, should the service end before it has cleared them.
constexpr std::string_view committed_row = "committed";

Task<Reply> dispatch(ApiResource& resource, RequestContext& context, const ResourceOperation& operation) {
  switch (operation.kind) {
    case Kind::GetInstance:
      return resource.get_instance(context, operation.id);
    case Kind::GetCollection:
      return resource.get_collection(context);
    case Kind::Create:
      return resource.create(context, operation.body);
    case Kind::Replace:
      return resource.replace(context, operation.id, operation.body);
    case Kind::Update:
      return resource.update(context, operation.id, operation.body);
    case Kind::UpdateCollection:
      return resource.update_collection(context, operation.body);
    case Kind::Delete:
      return resource.remove(context, operation.id);
  }
  std::unreachable();
}

Task<Outcome> keep_body(Task<Reply> operation, std::string& body) {
  Reply reply = co_await std::move(operation);
  if (!reply) co_return passed_on(reply);
  body = std::move(*reply);
  co_return Outcome();
}

std::int64_t last_stored(std::span<const TransactionRow> steps) {
  return steps.empty() ? 0 : std::ranges::max(steps, {}, &TransactionRow::id).id;
}

ResponseError with_failed_rollback(const ResponseError& origin, std::vector<CallServiceError> errors) {
  const auto* const own = std::get_if<CallServiceError>(&origin);
  errors.insert(errors.begin(), own ? *own : CallServiceError{ErrorKind::InternalError, origin.text()});
  return CallServiceError{.kind = ErrorKind::SubsequentError, .errors = std::move(errors)};
}

std::string given_up(std::string_view why) {
  return fmt::format("Fatal rollback error: Step has failed with error: {}. Will not retry.", why);
}

}  // namespace

class ApiRouter::Turn {
 public:
  Turn(ApiRouter& router, audio_common::Mutex::Guard guard) : router_(router), guard_(std::move(guard)) {
    router_.turn_is_running_ = true;
  }
  Turn(const Turn&) = delete;
  // Those who wait to read again are woken before the next turn's holder is.
  ~Turn() {
    router_.turn_is_running_ = false;
    ++router_.turns_ended_;
    router_.turn_ended_.notify_all();
    router_.outlets_.turn_ended();
  }

 private:
  ApiRouter& router_;
  audio_common::Mutex::Guard guard_;
};

ApiRouter::ApiRouter(audio_common::asio::any_io_executor executor, Resources resources, DbManager& db,
                     CheckpointStore& checkpoints, LeaderClient& leader, audio_common::Clock& clock, Outlets outlets)
    : resources_(std::move(resources)),
      db_(db),
      checkpoints_(checkpoints),
      leader_(leader),
      clock_(clock),
      outlets_(std::move(outlets)),
      turns_(executor),
      turn_ended_(executor) {}

ApiResource* ApiRouter::find(std::string_view name) const {
  const auto found = std::ranges::find_if(resources_, [&](const auto& one) { return one->traits.name == name; });
  return found == resources_.end() ? nullptr : found->get();
}

ApiResource* ApiRouter::follower_of(std::string_view collection) const {
  const auto found = std::ranges::find_if(resources_, [&](const auto& one) { return one->follows(collection); });
  return found == resources_.end() ? nullptr : found->get();
}

Task<> ApiRouter::end_of_turn() {
  const std::uint64_t before = turns_ended_;
  while (turn_is_running_ && turns_ended_ == before) co_await turn_ended_.wait();
}

Task<Reply> ApiRouter::handle_request(ApiResource& resource, const ResourceOperation& operation) {
  if (operation.kind == Kind::GetInstance || operation.kind == Kind::GetCollection)
    co_return co_await read(resource, operation);
  std::string body;
  const Work work = [&](RequestContext& context) { return keep_body(dispatch(resource, context, operation), body); };
  const Outcome outcome = co_await run(resource, work);
  if (!outcome) co_return passed_on(outcome);
  co_return body;
}

Task<Reply> ApiRouter::read(ApiResource& resource, const ResourceOperation& operation) {
  RequestContext context(db_.reader(), leader_, clock_, checkpoints_, resource.traits.name);
  const std::uint64_t before = turns_ended_;
  Reply reply = co_await dispatch(resource, context, operation);
  const bool met_a_turn = turn_is_running_ || turns_ended_ != before;
  if (reply || reply.error().status() != 500 || !met_a_turn) co_return reply;
  co_await end_of_turn();
  co_return co_await dispatch(resource, context, operation);
}

Task<bool> ApiRouter::handle_event(ApiResource& resource, const AudioSiteNotificationBody& change,
                                   std::string_view topic) {
  const Work work = [&](RequestContext& context) { return resource.handle_event(context, change, topic); };
  const Outcome outcome = co_await run(resource, work);
  if (!outcome && !closed_)
    log::error(log_target, "{} could not follow a change on {}: {}", resource.traits.name, topic,
               outcome.error().text());
  co_return outcome.has_value();
}

Task<bool> ApiRouter::catch_up() {
  bool all_have = true;
  for (const auto& resource : resources_) {
    const Work work = [&](RequestContext& context) { return resource->catch_up(context); };
    const Outcome outcome = co_await run(*resource, work);
    all_have &= outcome.has_value();
    if (!outcome && !closed_)
      log::error(log_target, "{} could not catch up with the site: {}", resource->traits.name, outcome.error().text());
  }
  co_return all_have;
}

Task<> ApiRouter::cleanup() {
  auto guard = co_await turns_.lock();
  const Turn turn(*this, std::move(guard));
  co_await replay_leftovers();
  for (const auto& resource : resources_) {
    const Work work = [&](RequestContext& context) { return resource->cleanup(context); };
    const Outcome outcome = co_await transact(*resource, work);
    if (!outcome) log::error(log_target, "Failed to clean up {}: {}", resource->traits.name, outcome.error().text());
  }
}

Task<Outcome> ApiRouter::run(ApiResource& resource, const Work& work) {
  if (!resource.traits.takes_turns) co_return co_await transact(resource, work);
  auto guard = co_await turns_.lock();
  if (closed_) co_return internal_error("The service is stopping.");
  const Turn turn(*this, std::move(guard));
  co_return co_await transact(resource, work);
}

Task<Outcome> ApiRouter::transact(ApiResource& resource, const Work& work) {
  RequestContext context(db_.reader(), leader_, clock_, checkpoints_, resource.traits.name);
  Outcome outcome = co_await work(context);
  if (outcome) {
    const Result<> committed = co_await commit(context);
    if (!committed) outcome = passed_on(committed);
  }
  if (outcome) {
    co_await finish(context);
    co_return outcome;
  }
  auto errors = co_await roll_back(context.saved_);
  if (errors.empty()) co_return outcome;
  co_return std::unexpected(with_failed_rollback(outcome.error(), std::move(errors)));
}

Task<Result<>> ApiRouter::commit(RequestContext& context) {
  if (const std::int64_t last = last_stored(context.saved_))
    context.writes.put_system_value(committed_row, json::compact(last));
  if (context.writes.empty()) co_return Result<>();
  co_return co_await db_.schedule(std::move(context.writes));
}

Task<> ApiRouter::finish(RequestContext& context) {
  for (auto& changes : context.notifications_) outlets_.notify(std::move(changes));
  for (const ActiveState& state : context.states_) outlets_.publish(state);
  if (const std::int64_t last = last_stored(context.saved_)) co_await clear(0, last);
  for (const auto& step : context.last_steps_) co_await step();
}

Task<> ApiRouter::replay() {
  auto guard = co_await turns_.lock();
  const Turn turn(*this, std::move(guard));
  co_await replay_leftovers();
}

Task<> ApiRouter::replay_leftovers() {
  const auto row = db_.reader().system_value(committed_row);
  const std::int64_t committed = row ? json::read<std::int64_t>(*row).value_or(0) : 0;
  if (row) {
    const bool cleared = co_await clear(0, committed);
    DbWriteList writes;
    writes.delete_system_value(committed_row);
    if (cleared) co_await db_.schedule(std::move(writes));
  }
  auto steps = co_await checkpoints_.load();
  if (!steps) co_return log::error(log_target, "Rollback steps could not be loaded. {}", steps.error().text());
  std::erase_if(*steps, [&](const TransactionRow& step) { return step.id <= committed; });
  if (steps->empty()) co_return;
  log::info(log_target, "Rolling back an interrupted change ({} steps).", steps->size());
  co_await roll_back(*steps);
}

// Newest first: a certificate can only go after the account that uses it.
Task<std::vector<CallServiceError>> ApiRouter::roll_back(std::span<const TransactionRow> steps) {
  std::vector<CallServiceError> errors;
  if (!steps.empty()) co_await leader_.wait_for_late_batches();
  for (auto step = steps.rbegin(); step != steps.rend(); ++step) {
    const Result<> undone = co_await undo(*step);
    if (!undone) errors.push_back(undone.error());
    if (step->id) co_await clear(step->id, step->id);
  }
  co_return errors;
}

Task<Result<>> ApiRouter::undo(const TransactionRow& step) {
  ApiResource* const resource = find(step.resource_name);
  if (!resource) {
    const std::string why = "Transaction rollback step failed: Unable to find resource named " + step.resource_name;
    log::error(log_target, "{}", why);
    co_return internal_error("{}", why);
  }
  RequestContext context(db_.reader(), leader_, clock_, checkpoints_, resource->traits.name);
  const Result<> first = co_await resource->rollback_step(context, step.blob);
  if (first) co_return first;
  log::warn("zoa_dezu_api::resource_impls", "Rollback step failed with error: {}, retrying in {} seconds.",
            without_device_answer(first.error()), retry_delay.count());
  co_await clock_.sleep(retry_delay);
  const Result<> second = co_await resource->rollback_step(context, step.blob);
  if (second) co_return second;
  log::error(log_target, "{}", given_up(without_device_answer(second.error())));
  co_return internal_error("{}", given_up(second.error().text()));
}

Task<bool> ApiRouter::clear(std::int64_t first, std::int64_t last) {
  const Result<> removed = co_await checkpoints_.remove(first, last);
  if (!removed) log::error(log_target, "Rollback steps could not be cleared. {}", removed.error().text());
  co_return removed.has_value();
}

}  // namespace zoa_edge_api
