#include <gmock/gmock.h>
#include <list>

#include "audio_common/tests/manual_clock.h"
#include "audio_common/tests/support.h"
#include "zoa-edge-api/core/api_router/api_router.h"

namespace zoa_edge_api {
namespace {

using namespace std::chrono_literals;
using testing::ElementsAre;
using Kind = ResourceOperation::Kind;

// Does what a request's body spells, letter by letter. Its steps fail as often as their digit says; 8 and 9 are
// refused by a device.
class Scripted final : public ApiResource {
 public:
  explicit Scripted(std::vector<std::string>& log)
      : ApiResource({.name = "scripted", .takes_turns = true}), log_(log) {}

  Task<Reply> get_collection(RequestContext&) override {
    if (is_half_done_) co_return internal_error("half done");
    co_return "whole";
  }
  Task<Reply> create(RequestContext& context, const RequestBody& body) override {
    context.notify({ResourceChange::remove("x")});
    context.publish_empty_payload({});
    context.after_commit([this]() -> Task<> { co_return log_.push_back("last step"); });
    for (const char order : body.bytes) {
      std::string step(1, order);
      if (std::isdigit(order)) co_await context.save_checkpoint(std::move(step));
      if (order == 'r') context.writes.insert_paging_source({}, "row");
      if (order == 'f') co_return failure(ErrorKind::Conflict, "refused");
      if (order != 'w') continue;
      is_half_done_ = true;
      co_await context.clock.sleep(1h);
      is_half_done_ = false;
    }
    co_return "made";
  }
  Task<Result<>> rollback_step(RequestContext&, std::string_view step) override {
    log_.push_back(fmt::format("undo {}", step));
    if (step == "8") co_return failure(ErrorKind::ProxyCgiError, "Bad password hunter2");
    if (step == "9")
      co_return failure(ErrorKind::RequestPayloadInvalid, "{}",
                        R"({"Fault":"env:Sender","FaultCode":"ter:InvalidArgs","FaultMsg":"hunter2"})");
    if (std::ranges::count(log_, log_.back()) <= step[0] - '0') co_return internal_error("step {}", step);
    co_return Result<>();
  }

 private:
  std::vector<std::string>& log_;
  bool is_half_done_ = false;
};

class ApiRouterTest : public testing::Test {
 protected:
  ApiRouter::Resources resources() {
    ApiRouter::Resources all;
    all.push_back(std::make_unique<Scripted>(log_));
    return all;
  }

  std::optional<Reply>& begin(Kind kind, std::string script = "") {
    tasks_.spawn([](ApiRouter& router, ResourceOperation operation, std::optional<Reply>& reply) -> Task<> {
      reply = co_await router.handle_request(*router.find("scripted"), operation);
    }(router_, {kind, {}, {std::move(script)}}, replies_.emplace_back()));
    return replies_.back();
  }
  void run_until(auto done) {
    const auto end = std::chrono::steady_clock::now() + 2min;
    for (io_.restart(); !done(); io_.restart(), io_.run_one_for(10ms)) ASSERT_LT(std::chrono::steady_clock::now(), end);
  }
  void finish_all() {
    run_until([&] {
      if (const auto due = clock_.next_due()) clock_.advance(*due - clock_.steady());
      return tasks_.empty();
    });
  }
  Reply create(std::string script) {
    auto& reply = begin(Kind::Create, std::move(script));
    finish_all();
    return reply.value();
  }
  void replay() {
    tasks_.spawn(router_.replay());
    finish_all();
  }
  sqlite::Connection checkpoint_file() {
    return sqlite::Connection::open(directory_ / "steps", sqlite::Connection::Mode::write).value();
  }
  std::size_t stored_steps() { return checkpoint_file().query("SELECT id FROM transactions").value().size(); }

  const base::TemporaryDirectory directory_;
  audio_common::asio::io_context io_;
  audio_common::ManualClock clock_{io_.get_executor(), {}};
  std::unique_ptr<DbManager> db_ = DbManager::open(io_.get_executor(), directory_ / "db").value();
  CheckpointStore checkpoints_ = CheckpointStore::open(directory_ / "steps").value();
  LeaderClient leader_{io_.get_executor()};
  std::vector<std::string> log_;
  ApiRouter router_{
      io_.get_executor(),
      resources(),
      *db_,
      checkpoints_,
      leader_,
      clock_,
      {.notify = [this](auto) { log_.push_back(db_->reader().paging_source_blob({}).value_or("no row") + " told"); },
       .publish = [this](auto) { log_.push_back("published"); },
       .turn_ended = [] {}}};
  std::list<std::optional<Reply>> replies_;
  audio_common::Tasks tasks_{io_.get_executor()};
};

TEST_F(ApiRouterTest, TellsOnlyWhatIsCommittedAndRollsAFailedCommitBack) {
  EXPECT_TRUE(create("0r"));
  EXPECT_THAT(std::exchange(log_, {}), ElementsAre("row told", "published", "last step"));
  EXPECT_EQ(create("0r").error().status(), 500u);  // the row is there already
  EXPECT_THAT(log_, ElementsAre("undo 0"));
  EXPECT_EQ(stored_steps(), 0u);
}

TEST_F(ApiRouterTest, UndoesNewestFirstTriesEachStepTwiceAndReportsWhatStays) {
  const auto before = clock_.steady();
  const Reply reply = create("0r12f");
  EXPECT_THAT(log_, ElementsAre("undo 2", "undo 2", "undo 1", "undo 1", "undo 0"));
  EXPECT_EQ(clock_.steady() - before, 4s);
  EXPECT_EQ(reply.error().text(),
            R"({"origin":{"code":"Conflict","message":"refused"},"errors":[{"code":"InternalError",)"
            R"("message":"Fatal rollback error: Step has failed with error: step 2. Will not retry."}]})");
  EXPECT_EQ(stored_steps(), 0u);
  EXPECT_FALSE(db_->reader().paging_source_blob({}));
}

TEST_F(ApiRouterTest, WhatADeviceAnswersToAStepIsNotLogged) {
  testing::internal::CaptureStdout();
  create("89f");
  const std::string logged = testing::internal::GetCapturedStdout();
  EXPECT_THAT(logged, testing::HasSubstr("Step has failed with error: The device refused with ter:InvalidArgs."));
  EXPECT_THAT(logged, testing::Not(testing::HasSubstr("hunter2")));
}

TEST_F(ApiRouterTest, AStartUndoesWhatWasCutShortAndNotWhatWasCommitted) {
  ASSERT_TRUE(checkpoint_file().execute(
      "CREATE TRIGGER stuck BEFORE DELETE ON transactions BEGIN SELECT RAISE(ABORT, 'stuck'); END"));
  EXPECT_TRUE(create("2r"));  // as if it had been killed between its commit and the clearing
  begin(Kind::Create, "0w");
  run_until([&] { return clock_.next_due().has_value(); });
  audio_common::run(io_, tasks_.stop());
  ASSERT_TRUE(checkpoint_file().execute(
      "DROP TRIGGER stuck; INSERT INTO transactions VALUES (7, 'other', ''), (8, 'scripted', 5)"));

  log_.clear();
  replay();
  EXPECT_THAT(log_, ElementsAre("undo 0"));
  EXPECT_EQ(stored_steps(), 0u);
  EXPECT_FALSE(db_->reader().system_value("committed"));
}

TEST_F(ApiRouterTest, ACheckpointThatCannotBeStoredStopsNothing) {
  ASSERT_TRUE(checkpoint_file().execute("DROP TABLE transactions"));
  EXPECT_EQ(create("0f").error().status(), 409u);
  EXPECT_THAT(log_, ElementsAre("undo 0"));
  EXPECT_TRUE(create("0r"));
}

TEST_F(ApiRouterTest, ChangesTakeTurnsAndAFailedReadWaitsForThePresentOneOnly) {
  auto& first = begin(Kind::Create, "w");
  auto& second = begin(Kind::Create, "0w");
  auto& third = begin(Kind::Create);
  auto& read = begin(Kind::GetCollection);
  io_.poll();
  EXPECT_FALSE(first || second || third || read);
  clock_.advance(1h);
  run_until([&] { return first && read && clock_.next_due(); });
  EXPECT_EQ(read->value(), "whole");
  EXPECT_FALSE(second || third);
  router_.close();
  finish_all();
  EXPECT_TRUE(second.value());
  EXPECT_EQ(third.value().error().text(), "The service is stopping.");
}

TEST(ResourceChanges, OnlyAReplacementIsTakenApartAndArraysAndNullAreLeaves) {
  const json::Value value = json::read<json::Value>(R"({"a":{"b":[{"c":1}],"d":null}})").value();
  EXPECT_EQ(
      json::compact(flatten_patch_operations({ResourceChange::replace("p", value), ResourceChange::add("q", value)})),
      R"([{"op":"replace","path":"p/a/b","value":[{"c":1}]},{"op":"replace","path":"p/a/d","value":null},)"
      R"({"op":"add","path":"q","value":{"a":{"b":[{"c":1}],"d":null}}}])");
}

}  // namespace
}  // namespace zoa_edge_api
