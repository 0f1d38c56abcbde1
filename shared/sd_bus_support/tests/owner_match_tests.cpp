#include "sd_bus_support/owner_match.h"
#include "sd_bus_support/tests/private_bus.h"

namespace sd_bus_support {
namespace {

TEST(OwnerMatch, HearsWhoeverOwnsTheNameAndNobodyElse) {
  const PrivateBus bus;
  const Bus listener = bus.join(), first = bus.join(), second = bus.join();
  sd_bus_request_name(listener.get(), "test.Listener", 0);
  sd_bus_request_name(first.get(), "test.Service", 0);

  std::string heard;
  const auto match =
      OwnerMatch::add(listener.get(), {"test.Service", nullptr, "test.Service", "Said"}, [&](auto signal) {
        const char* word;
        if (sd_bus_message_read(signal, "s", &word) > 0) heard += word;
      });
  ASSERT_TRUE(match);
  (*match)->on_replaced([&] { heard += '!'; });
  const auto no_owner_yet = OwnerMatch::add(listener.get(), {"test.Late", nullptr, "test.Service", "Unsaid"}, {});
  (*no_owner_yet)->on_replaced([&] { heard += '?'; });
  sd_bus_request_name(first.get(), "test.Late", 0);
  const auto say = [](const Bus& sender, const char* word) {
    Message signal;
    sd_bus_message_new_signal(sender.get(), base::out(signal), "/", "test.Service", "Said");
    sd_bus_message_set_destination(signal.get(), "test.Listener");
    sd_bus_message_append(signal.get(), "s", word);
    sd_bus_send(sender.get(), signal.get(), nullptr);
    settle(sender);
  };
  say(first, "1");
  say(second, "forged");
  sd_bus_release_name(first.get(), "test.Service");
  say(first, "late");
  sd_bus_request_name(second.get(), "test.Service", 0);
  say(second, "2");
  settle(listener);
  EXPECT_EQ(heard, "1!2");
}

}  // namespace
}  // namespace sd_bus_support
