// Against a real bus daemon of our own.
#include <dbus/dbus.h>
#include <signal.h>
#include <thread>

#include "audio_common/bus_call.h"
#include "base/file_descriptor.h"
#include "support.h"

namespace audio_common {
namespace {

using namespace std::chrono_literals;

class Bus : public testing::Test {
 protected:
  // At one place for all tests: the library remembers the address that it used first.
  void SetUp() override {
    const std::string address = "unix:path=" + (directory_ / "bus"), config = directory_ / "bus.conf";
    write_text(config, "<busconfig><listen>" + address +
                           "</listen><policy context=\"default\"><allow send_destination=\"*\"/>"
                           "<allow receive_sender=\"*\"/><allow own=\"*\"/><allow user=\"*\"/></policy></busconfig>");
    // Its socket is there a moment before it listens; it prints its address afterwards.
    int ends[2];
    ASSERT_EQ(::pipe(ends), 0);
    const base::FileDescriptor printed(ends[0]);
    daemon_ = ::fork();
    if (daemon_ == 0) {
      ::dup2(ends[1], STDOUT_FILENO);
      ::execlp("dbus-daemon", "dbus-daemon", ("--config-file=" + config).c_str(), "--nofork", "--print-address",
               nullptr);
      ::_exit(1);
    }
    ::close(ends[1]);
    for (char c = 0; c != '\n';) ASSERT_EQ(::read(printed.get(), &c, 1), 1);
    ::setenv("DBUS_SYSTEM_BUS_ADDRESS", address.c_str(), 1);
  }
  void TearDown() override { stop_bus(); }
  void stop_bus() {
    if (daemon_ <= 0) return;
    ::kill(daemon_, SIGKILL);
    ::waitpid(std::exchange(daemon_, 0), nullptr, 0);
    std::filesystem::remove(directory_ / "bus");
  }

  static BusCall call(std::string method, std::vector<BusValue> arguments) {
    return {"org.freedesktop.DBus", "/org/freedesktop/DBus", "org.freedesktop.DBus", std::move(method),
            std::move(arguments)};
  }

  static inline const TemporaryDirectory directory_;
  pid_t daemon_ = 0;
};

TEST_F(Bus, CarriesArgumentsAndReplies) {
  EXPECT_EQ(call_system_bus_for_text(call("GetNameOwner", {"org.freedesktop.DBus"})).value(), "org.freedesktop.DBus");
  const auto owned = call_system_bus(call("NameHasOwner", {"com.dizo.Nobody"}));
  ASSERT_TRUE(owned) << owned.error().text;
  EXPECT_EQ(std::get<bool>(owned->at(0)), false);
  const auto requested = call_system_bus(call("RequestName", {"com.dizo.Test", std::uint32_t(4)}));
  EXPECT_EQ(std::get<std::uint32_t>(requested.value().at(0)), 1u);
}

TEST_F(Bus, EveryFailureIsAValue) {
  const auto error_of = [](const BusCall& call) { return call_system_bus_for_text(call).error(); };
  using Kind = BusError::Kind;
  EXPECT_EQ(error_of(call("NameHasOwner", {"a.b"})).kind, Kind::reply);
  EXPECT_EQ(error_of(call("ListNames", {})).kind, Kind::reply);
  EXPECT_EQ(error_of(call("NoSuchMethod", {})).name, "org.freedesktop.DBus.Error.UnknownMethod");
  EXPECT_EQ(error_of(call("no method", {})).kind, Kind::call);
  EXPECT_EQ(error_of(call("GetNameOwner", {"\xFF"})).kind, Kind::call);

  // A service that never answers.
  DBusConnection* silent = ::dbus_bus_get_private(DBUS_BUS_SYSTEM, nullptr);
  ASSERT_TRUE(silent);
  BusCall waiting{::dbus_bus_get_unique_name(silent), "/a", "a.b", "C", {}, 100ms};
  EXPECT_EQ(error_of(waiting).name, "org.freedesktop.DBus.Error.NoReply");
  ::dbus_connection_close(silent);
  ::dbus_connection_unref(silent);

  stop_bus();
  EXPECT_EQ(error_of(call("GetId", {})).kind, Kind::connection);
}

TEST_F(Bus, KeepsNothingThatOthersSendBeforeTheReply) {
  DBusConnection* const service = ::dbus_bus_get_private(DBUS_BUS_SYSTEM, nullptr);
  ASSERT_TRUE(service);
  const std::string name = ::dbus_bus_get_unique_name(service);
  std::jthread serving([service] {
    const auto send = [service](DBusMessage* message) {
      ::dbus_connection_send(service, message, nullptr);
      ::dbus_connection_flush(service);
      ::dbus_message_unref(message);
    };
    DBusMessage* call = nullptr;
    while (!call || !::dbus_message_is_method_call(call, "a.b", "Ask")) {
      if (call) ::dbus_message_unref(call);
      if (!(call = ::dbus_connection_pop_message(service))) ::dbus_connection_read_write(service, 100);
    }
    int ends[2];
    ASSERT_EQ(::pipe(ends), 0);
    DBusMessage* const descriptor = ::dbus_message_new_signal("/a", "a.b", "C");
    ::dbus_message_set_destination(descriptor, ::dbus_message_get_sender(call));
    ::dbus_message_append_args(descriptor, DBUS_TYPE_UNIX_FD, &ends[1], DBUS_TYPE_INVALID);
    send(descriptor);
    ::close(ends[1]);
    char none;
    EXPECT_EQ(::read(ends[0], &none, 1), 0);  // when nobody has the other end any more
    ::close(ends[0]);
    send(::dbus_message_new_method_return(call));
    ::dbus_message_unref(call);
  });
  const auto reply = call_system_bus({name, "/a", "a.b", "Ask", {}, 10s});
  serving.join();
  EXPECT_TRUE(reply) << reply.error().text;
  ::dbus_connection_close(service);
  ::dbus_connection_unref(service);
}

}  // namespace
}  // namespace audio_common
