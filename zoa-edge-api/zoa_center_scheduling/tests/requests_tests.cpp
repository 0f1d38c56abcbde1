// With answers that the real store, scheduler and web server can't be made to give, and a clock that needs no patience.
#include <gmock/gmock.h>
#include <sys/socket.h>
#include <sys/un.h>

#include "audio_common/tests/manual_clock.h"
#include "audio_common/tests/support.h"
#include "http/server.h"
#include "zoa-edge-api/zoa_center_scheduling/creation.h"
#include "zoa-edge-api/zoa_center_scheduling/deletion.h"
#include "zoa-edge-api/zoa_center_scheduling/download.h"

namespace zoa_edge_api::zoa_center_scheduling {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::StartsWith;
using namespace std::chrono_literals;

const Uuid first{{1}}, second{{2}}, library{{3}};
const std::string refusal = R"({"code":409,"errors":[{"domain":"InvalidState","reason":"IOError","message":"no"}]})";

// One server stands for all three.
class Requests : public testing::Test {
 protected:
  Requests() {
    sockaddr_un address{.sun_family = AF_UNIX};
    (folder / "peers").copy(address.sun_path, sizeof address.sun_path - 1);
    const int listener = ::socket(AF_UNIX, SOCK_STREAM, 0);
    EXPECT_EQ(::bind(listener, reinterpret_cast<sockaddr*>(&address), sizeof address) + ::listen(listener, 100), 0);
    EXPECT_TRUE(server.listen(http::Unix{listener}) && server.listen(http::Tcp{"127.0.0.1:0"}));
    url = "http://" + server.tcp_address() + "/document";
  }
  void TearDown() override {
    audio_common::run(io, tasks.stop());
    audio_common::run(io, server.stop());
  }

  Task<http::Reply> serve(http::Request& request) {
    const auto body = co_await request.body.read_all();
    const std::string& call = asked.emplace_back(request.method + " " + request.path + " " + *body);
    for (const auto& [part, answer] : answers) {
      if (call.contains(part)) co_return http::json_response(answer.second, answer.first);
    }
    co_return http::json_response("null");
  }

  // Gives "" or the error's text when the work has ended.
  template <class T>
  std::shared_ptr<std::optional<std::string>> begin(Task<Result<T>> work) {
    auto outcome = std::make_shared<std::optional<std::string>>();
    tasks.spawn([](Task<Result<T>> work, auto outcome) -> Task<> {
      const auto result = co_await std::move(work);
      *outcome = result ? "" : text(result.error());
    }(std::move(work), outcome));
    return outcome;
  }
  template <class T>
  std::string finish(Task<Result<T>> work) {
    const auto outcome = begin(std::move(work));
    io.restart();
    while (!*outcome && io.run_one() > 0) {
      if (const auto due = clock.next_due(); due && *due > clock.steady()) {
        waits.push_back((*due - clock.steady()) / 1s);
        clock.advance(*due - clock.steady());
      }
    }
    return outcome->value_or("hangs");
  }

  void store(const Uuid& id, ScheduleState state, bool has_data = true) {
    ASSERT_TRUE(context.database.insert(id, std::make_shared<ScheduleHandle>(io.get_executor())));
    if (has_data) (void)context.database.set_schedule_data(id, {{{library}}, {first, second}});
    (void)context.database.set_state(id, state);
  }
  std::string states_on_disk() {
    std::string states;
    const auto db = Database::open(folder / "db.json");
    for (const auto& [id, entry] : db->schedules) states += json::compact(entry.state);
    return states;
  }

  audio_common::asio::io_context io{1};
  audio_common::TemporaryDirectory folder;
  audio_common::ManualClock clock{io.get_executor(), {}};
  audio_common::Tasks tasks{io.get_executor()};
  http::Server server{io.get_executor(),
                      {{"GET PUT POST DELETE", "**", [this](http::Request& r) { return serve(r); }}}};
  Context context{Database(io.get_executor(), folder / "db.json", {}),
                  CuecasterClient(io.get_executor(), folder / "peers"),
                  TrackvaultClient(io.get_executor(), folder / "peers"),
                  clock,
                  {io.get_executor(), most_creations}};
  std::string url;
  std::map<std::string, std::pair<unsigned, std::string>> answers;  // to a request that holds this text
  std::vector<std::string> asked;
  std::vector<long> waits;  // seconds
};

TEST_F(Requests, APeersRefusalBecomesOurError) {
  const auto with_reason = [](std::string reason) {
    return std::string(refusal).replace(refusal.find("IOError"), 7, reason);
  };
  const std::tuple<unsigned, std::string, std::string> cases[] = {
      {299, "nonsense", ""},
      {300, refusal, R"(IOError("no"))"},
      {500, with_reason("NotEnoughStorageSpace"), R"(NotEnoughStorageSpace("no"))"},
      {409, with_reason("BadState"), R"(InternalError("no"))"},
      {500, R"({"code":500,"errors":[]})", R"(InternalError("Missing sub error in reply from cuecaster"))"},
      {404, "", R"(InternalError("EOF while parsing a value at line 1 column 0"))"},
  };
  for (const auto& [status, body, error] : cases) {
    answers["DELETE"] = {status, body};
    EXPECT_EQ(finish(context.cuecaster.delete_schedule(first)), error);
  }
  CuecasterClient nobody(io.get_executor(), folder / "missing");
  EXPECT_THAT(finish(nobody.delete_schedule(first)), StartsWith("IOError("));
}

TEST_F(Requests, ADownloadIsTriedEightTimes) {
  answers["/document"] = {500, ""};
  for (const std::string& address : {url, std::string("no address"), std::string("file:///etc/passwd")}) {
    asked.clear();
    waits.clear();
    EXPECT_EQ(finish(download_center_schedule(context, address)),
              R"(CenterScheduleDownloadError("Failed to download center schedule. Max number of retries reached."))");
    EXPECT_THAT(waits, ElementsAre(1, 2, 4, 8, 16, 32, 64));
    EXPECT_EQ(std::ranges::count(asked, "GET /v1/db/defaultProxy "), 8);
    EXPECT_EQ(asked.size(), address == url ? 16u : 8u);
  }
}

TEST_F(Requests, ButNotWhereThatCannotHelp) {
  const std::tuple<std::string, unsigned, std::string, std::string> cases[] = {
      {"/document", 404, "",
       R"(CenterScheduleDownloadError("Failed to download center schedule. Status: 404 Not Found"))"},
      {"/document", 200, std::string((32 << 20) + 1, ' '), "CenterScheduleDownloadError("},
      {"/document", 200, "{}", R"(InvalidCenterSchedule("missing field `id`)"},
      {"defaultProxy", 409, refusal, "IOError("},
      {"defaultProxy", 200, R"({"url":"http://a","x":1})", R"(InternalError("unknown field `x`)"},
      {"defaultProxy", 200, R"({"url":"ftp://a"})", "InternalError("},
  };
  for (const auto& [part, status, body, error] : cases) {
    answers = {{part, {status, body}}};
    EXPECT_THAT(finish(download_center_schedule(context, url)), StartsWith(error));
  }
  EXPECT_THAT(waits, IsEmpty());
}

TEST_F(Requests, ADeletionStopsAtAFailureAndTheNextBeginsAnew) {
  store(first, Done());
  answers["triggerActions"] = {409, refusal};
  EXPECT_EQ(finish(delete_center_schedule(context, first)), R"(IOError("no"))");
  EXPECT_EQ(asked.size(), 2u);
  EXPECT_EQ(states_on_disk(), R"({"Deleting":{}})");

  answers.clear();
  asked.clear();
  EXPECT_EQ(finish(delete_center_schedule(context, first)), "");
  EXPECT_THAT(asked, ElementsAre("DELETE /configuration/schedules/" + text(first) + " ",
                                 HasSubstr(fmt::format(
                                     R"("method":"remove","params":{{"path":"db/triggerActions/{},{}","body":null}})",
                                     text(first), text(second))),
                                 HasSubstr("db/tracklists/" + text(library))));
  EXPECT_EQ(states_on_disk(), "");
}

TEST_F(Requests, ADeletionBeginsAgainAfterACrash) {
  const auto crash = [this] { std::filesystem::rename(folder / "peers", folder / "gone"); };
  store(first, Done());
  const auto deletion = begin(delete_center_schedule(context, first));
  while (asked.empty()) io.run_one();
  crash();
  while (!*deletion && !clock.next_due()) io.run_one();
  std::filesystem::rename(folder / "gone", folder / "peers");
  clock.advance(1s);
  while (!*deletion) io.run_one();
  EXPECT_EQ(**deletion, "");
  EXPECT_THAT(asked, ElementsAre(StartsWith("DELETE"), StartsWith("DELETE"), HasSubstr("db/triggerActions/"),
                                 HasSubstr("db/tracklists/")));

  crash();
  store(second, Done());
  EXPECT_THAT(finish(delete_center_schedule(context, second)), StartsWith("IOError("));
  EXPECT_THAT(waits, ElementsAre(1, 2, 4, 8));
}

TEST_F(Requests, ALateDeletionSparesANewSchedule) {
  store(first, Done());
  const auto early = begin(delete_center_schedule(context, first));
  const auto late = begin(delete_center_schedule(context, first));
  while (context.database.get_state(first)) io.run_one();
  store(first, Done());
  while (!*late) io.run_one();
  EXPECT_EQ(**early + **late, "");
  EXPECT_TRUE(context.database.get_state(first));
  EXPECT_EQ(asked.size(), 3u);
}

TEST_F(Requests, ALibraryThatIsOnlyRecordedIsTakenToo) {
  store(second, Downloading());
  answers["/document"] = {
      200, fmt::format(R"(["{}","","Announcements",[],[],[],[],["{}","",[]],{{}}])", text(first), text(library))};
  answers["/library"] = {404, ""};
  EXPECT_THAT(finish(create_center_schedule(context, first, url)), StartsWith("IdAlreadyInUse("));
  EXPECT_THAT(asked, testing::Each(StartsWith("GET ")));
  EXPECT_EQ(states_on_disk(), R"({"Downloading":{}})");
}

// Their tracks may take hours, and the store has places for others to keep.
TEST_F(Requests, SomeCreationsWaitForOthersAndCanBeDeleted) {
  answers["/document"] = {500, ""};  // it is tried again for two minutes
  const auto id_of = [](std::size_t number) { return Uuid{{4, static_cast<std::uint8_t>(number)}}; };
  std::vector<std::shared_ptr<std::optional<std::string>>> creations;
  for (std::size_t i = 0; i < most_creations + 2; ++i)
    creations.push_back(begin(create_center_schedule(context, id_of(i), url)));
  while (asked.size() < 2 * most_creations) io.run_one();
  const auto deletion = begin(delete_center_schedule(context, id_of(most_creations)));
  while (!*deletion) io.run_one();
  EXPECT_THAT(**creations[most_creations], StartsWith("DeletedBeforeDone("));
  EXPECT_EQ(asked.size(), 2 * most_creations);

  const auto place = begin(delete_center_schedule(context, id_of(0)));
  while (asked.size() < 2 * most_creations + 2) io.run_one();
}

TEST_F(Requests, TheCleanUpTriesEveryRemoval) {
  store(first, Downloading());
  store(second, Downloading(), false);
  store(library, Done());
  answers["schedules/" + text(first)] = {409, refusal};
  audio_common::run(io, delete_incomplete_schedules(context));
  EXPECT_THAT(asked, ElementsAre(HasSubstr("schedules/" + text(first)), HasSubstr("db/triggerActions/"),
                                 HasSubstr("db/tracklists/"), HasSubstr("schedules/" + text(second))));
  EXPECT_EQ(states_on_disk(), R"({"Deleting":{}}{"Done":{}})");
}

}  // namespace
}  // namespace zoa_edge_api::zoa_center_scheduling
