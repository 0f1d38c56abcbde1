#include "dovedez/blinkenlights/led_task.h"
#include "dovedez/report/report.h"
#include "line.h"

namespace dovedez::client {
namespace {

namespace client_proto = protocol::client_proto;
using enum Button;

std::string texts_of(const std::vector<AccessoryEvent>& events) {
  std::string texts;
  for (const AccessoryEvent& event : events) texts += event.is_click() ? row_of(event.button).name : event.debug_text();
  return texts;
}

TEST(ClickFilter, DebouncesInTheOrderOfTime) {
  ClickFilter filter({});
  EXPECT_EQ(texts_of(filter.events_of({{Ch2, 1251}, {Ch1, 1000}, {Mute, 200}, {Ch3, 1250}}, {})), "ch1ch2");
  EXPECT_EQ(texts_of(filter.events_of({{Ch2, 1400}}, {})), "");
  EXPECT_EQ(texts_of(filter.events_of({{Mute, 5}}, {})), "mute");  // its clock has wrapped
}

TEST(ClickFilter, OpensOnTheGestureAndClosesAfterTheLastClick) {
  ClickFilter filter({true, 30});
  const Clock::Steady start;
  EXPECT_EQ(texts_of(filter.events_of({{VolUp, 1000}, {VolDown, 1101}}, start)), "Locked");
  EXPECT_EQ(texts_of(filter.events_of({{VolUp, 5000}, {VolDown, 5080}}, start)), "LockedUnlocked");
  EXPECT_EQ(texts_of(filter.events_of({{VolDown, 5400}}, start + 29s)), "vol_down");
  EXPECT_EQ(texts_of(filter.events_of({{Ch1, 6000}}, start + 58s)), "ch1");
  EXPECT_EQ(texts_of(filter.events_of({}, start + 80s)), "");
  EXPECT_EQ(texts_of(filter.events_of({{Ch1, 7000}}, start + 88s)), "Locked");
  filter.configure({false, 30});
  EXPECT_EQ(texts_of(filter.events_of({{Ch1, 8000}}, start + 1h)), "ch1");
}

class AppClientTest : public LineTest {
 protected:
  static constexpr auto timeout = 604'166us;

  AppClientTest() {
    EXPECT_EQ(sent().at(0).cmd(), client_proto::ReadDeviceInfo);
    answer();
  }

  std::vector<client_proto::Request> sent() { return requests<client_proto::Envelope>(); }

  void answer(std::vector<Click> clicks = {}, client_proto::Status status = client_proto::Ok) {
    client_proto::Response response;
    response.set_status(status);
    for (const Click click : clicks) protocol::clicks_of(response, click.button).Add(click.time);
    write_frame(protocol::payload_of(response));
  }

  std::string statistics() { return begin(client_.get_statistics())->debug_text(); }

  Channel<zeva::DeviceLock>& lock_changes_ = runtime_.make<Channel<zeva::DeviceLock>>(io_.get_executor(), 1);
  ClientHandle client_ = start_app_client(runtime_, {*link_, 9600}, {}, lock_changes_);
};

TEST_F(AppClientTest, GivesUpAfterSixAttempts) {
  auto& errors = *begin(client_.get_error_stream());
  pass(30s + 6 * timeout - 1us);
  EXPECT_EQ(sent().size(), 6);
  EXPECT_FALSE(errors.try_next());
  pass(1us);
  EXPECT_TRUE(errors.try_next().value().as<NoResponse>());
  EXPECT_EQ(statistics(), "CommunicationStatistics { messages_sent: 7, no_responses: 6, errors: 0 }");
}

TEST_F(AppClientTest, RetriesABrokenFrameButNoRefusal) {
  const auto& result = begin(client_.poll_now());
  write_broken_frame();
  answer({}, client_proto::InvalidAppLoaderCommand);
  EXPECT_EQ(result.value().error().text(), "app responded with error InvalidAppLoaderCommand");
  EXPECT_TRUE(result->error().is_answer_of_loader());
  EXPECT_EQ(statistics(), "CommunicationStatistics { messages_sent: 3, no_responses: 0, errors: 1 }");
}

TEST_F(AppClientTest, ALateAnswerGivesItsClicksAtOnceAndAnswersNothingElse) {
  auto& events = *begin(client_.get_event_stream());
  client_.poll_notify();
  settle();
  pass(timeout);
  answer({{Ch1, 1000}});
  answer({{Ch2, 2000}});
  write_broken_frame();
  EXPECT_EQ(events.try_next().value().button, Ch1);
  EXPECT_EQ(events.try_next().value().button, Ch2);

  const auto& info = begin(client_.device_info());
  EXPECT_FALSE(info);
  answer();
  EXPECT_EQ(info.value().error().text(), "no DeviceInfo field in poll_full response");
  EXPECT_EQ(statistics(), "CommunicationStatistics { messages_sent: 4, no_responses: 1, errors: 0 }");
}

TEST_F(AppClientTest, KeepsOneInterruptThatComesWhileItIsBusy) {
  begin(client_.poll_now());
  for (int edge = 0; edge < 3; ++edge) client_.poll_notify();
  answer();
  answer();
  EXPECT_EQ(sent().size(), 2);
}

TEST_F(AppClientTest, KeepsTheEndOfTheStreamForTheNextRequest) {
  ::shutdown(far_end_.get(), SHUT_WR);
  settle();
  EXPECT_TRUE(begin(client_.poll_now()).value().error().as<StreamExhausted>());
}

TEST_F(AppClientTest, SendsThePulseOnceAndTheEchoAlwaysAnew) {
  runtime_.spawn(client_.set_pwm_pulse(7));
  runtime_.spawn(client_.echo_random_data());
  for (int round = 0; round < 2; ++round) {
    begin(client_.set_leds({Mute, Ch2}));
    answer();
    begin(client_.poll_now());
    answer();
  }
  const auto all = sent();
  ASSERT_EQ(all.size(), 4);
  EXPECT_EQ(all[0].led_field(), 17);
  EXPECT_EQ(all[0].pwm_pulse(), 7);
  EXPECT_EQ(all[2].pwm_pulse(), 0);
  EXPECT_EQ(all[1].echo_payload().size(), 32);
  EXPECT_NE(all[1].echo_payload(), all[3].echo_payload());
}

class LedTaskTest : public AppClientTest {
 protected:
  void start(bool auto_toggle) {
    auto& com = runtime_.make<Channel<dbus::com::ComRequest>>(io_.get_executor(), 1);
    runtime_.spawn(blinkenlights::spawn_led_task(runtime_, dbus::com::ComHandle(com), client_, auto_toggle));
    settle();
    std::get<dbus::com::Subscribe>(*com.try_receive()).reply.send(changes_.subscribe());
    settle();
  }

  void ask_for(dbus::com::LedChange change) { ASSERT_TRUE(changes_.send(change)); }

  // The LED fields that are set within this time, each behind its millisecond.
  std::string shown(std::chrono::milliseconds duration) {
    std::string fields;
    for (auto time = 0ms; time <= duration; time += 50ms, pass(50ms))
      for (auto all = sent(); !all.empty(); all = sent()) {
        fields += fmt::format("{}:{:06b} ", time.count(), all.at(0).led_field());
        answer();
      }
    return fields;
  }

  Broadcast<dbus::com::LedChange>& changes_ = runtime_.make<Broadcast<dbus::com::LedChange>>(io_.get_executor(), 16);
};

TEST_F(LedTaskTest, AnswersClicksAndReturnsToWhatIsAskedFor) {
  start(false);
  ask_for(dbus::com::led_change::Mute{true});
  ask_for(dbus::com::led_change::Mute{true});
  EXPECT_EQ(shown(1s), "0:000001 ");
  answer({{VolUp, 1000}});
  EXPECT_EQ(shown(6s), "0:000010 250:000000 5250:000001 ");
  answer({{Ch3, 2000}});
  EXPECT_EQ(shown(1s), "0:100001 ");
  ask_for(dbus::com::led_change::Channel{2});
  EXPECT_EQ(shown(6s), "0:010001 ");
}

TEST_F(LedTaskTest, ShowsTheLock) {
  start(false);
  lock_changes_.try_send({true, 30});
  settle();
  answer({{Ch1, 1000}});
  EXPECT_EQ(shown(1s), "0:000110 0:000110 750:000000 ");
  answer({{VolUp, 2000}, {VolDown, 2050}, {Ch1, 3000}});
  EXPECT_EQ(shown(6s), "0:000110 0:000110 500:000000 750:000110 750:000110 750:001110 1000:000000 ");
}

TEST_F(LedTaskTest, TogglesAndOutlivesALag) {
  start(true);
  std::vector<Click> clicks;
  for (std::uint32_t second = 1; second <= 11; ++second) clicks.push_back({Ch2, 1000 * second});
  answer(clicks);
  EXPECT_THAT(shown(0s), testing::EndsWith("0:010000 0:000000 "));
  answer({{Mute, 20'000}});
  EXPECT_EQ(shown(6s), "0:000001 ");
}

TEST(Report, HasItsLayout) {
  const protocol::DeviceInfo loader{{{"1.2.3", "ABC", 255}}, 1, 66, {10, 11}};
  EXPECT_EQ(report::report_text(loader, {}, {120, 2, 0}),
            "[dovedez-client.loader_info]\ndev_id=0x00000042\nrev_id=0x00000001\nunique_id=0x0000000a0000000b00000000\n"
            "version=1.2.3\nhwid=ABC\ncrc=0x000000ff\n\n[dovedez-client.app_info]\nversion: N/A\n\n"
            "[dovedez-client.statistics]\nmessages_sent=120\nerrors=0\nno_responses=2\n\n");
}

}  // namespace
}  // namespace dovedez::client
