#include <gtest/gtest.h>

#include "castwarden/daemon/sip_handler.h"

namespace castwarden {
namespace {

using namespace std::chrono_literals;

struct Line {
  std::string calls;
  SipService::Answered answered;
};

struct NotingService : SipService {
  explicit NotingService(Line& line) : line(line) {}
  void call(const char* method, Answered answered) override {
    (line.calls += method) += ' ';
    line.answered = std::move(answered);
  }
  void drop_answer() override { line.answered = nullptr; }
  Line& line;
};

struct Sip : testing::Test {
  // The calls that follow this answer without a wait.
  std::string answer(std::optional<std::string> error) {
    line.calls.clear();
    std::exchange(line.answered, nullptr)(std::move(error));
    return calls();
  }
  std::string calls() {
    while (g_main_context_iteration(nullptr, false)) {
    }
    return std::exchange(line.calls, {});
  }
  SipHandler handler(SipHandler::Times times) { return {std::make_unique<NotingService>(line), times}; }
  Line line;
};

TEST_F(Sip, RetriesSoonOnlyWhileItFails) {
  SipHandler sip = handler({.repeat = 1h, .retry = 0ms});
  sip.set_busy();
  sip.set_busy();
  EXPECT_EQ(calls(), "SetBusy ");
  EXPECT_EQ(answer("No."), "SetBusy ");
  EXPECT_EQ(answer(std::nullopt), "");
}

TEST_F(Sip, RepeatsUntilItIsAvailableOrGone) {
  {
    SipHandler sip = handler({.repeat = 0ms, .retry = 1h});
    sip.set_available();
    sip.set_busy();
    EXPECT_EQ(calls(), "SetBusy ");
    EXPECT_EQ(answer(std::nullopt), "SetBusy ");
    line.answered(std::nullopt);
    sip.set_available();
    EXPECT_EQ(calls(), "SetAvailable ");
    sip.set_busy();
    line.answered(std::nullopt);
    sip.forget();
    EXPECT_EQ(calls(), "SetBusy ");
    sip.set_busy();
  }
  EXPECT_EQ(calls(), "SetBusy SetAvailable ");
}

}  // namespace
}  // namespace castwarden
