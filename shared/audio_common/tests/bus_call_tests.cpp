// Against a real bus daemon of our own.
#include <dbus/dbus.h>
#include <signal.h>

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

}  // namespace
}  // namespace audio_common
