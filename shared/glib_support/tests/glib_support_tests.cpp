#include <gtest/gtest.h>
#include <sys/stat.h>
#include <thread>

#include "glib_support/bus.h"
#include "glib_support/signal_connection.h"
#include "glib_support/worker.h"

namespace glib_support {
namespace {

using namespace std::chrono_literals;

void run_pending() {
  while (g_main_context_iteration(nullptr, false)) {
  }
}

TEST(Source, EndsWithItsOwnerAlsoFromInsideItsOwnCall) {
  std::string calls;
  Source dropped = after(0ms, [&] { calls += "dropped "; });
  dropped = {};
  Source repeated;
  repeated = every(0ms, [&, word = std::string(100, 'x')] {
    repeated = {};
    calls += word.front();
  });
  Source once;
  once = soon([&] { calls += once ? "pending" : "."; });
  run_pending();
  EXPECT_EQ(calls, "x.");
}

TEST(SignalConnection, EndsWithItsOwnerOrItsObject) {
  Object<GCancellable> object(g_cancellable_new());
  int calls = 0;
  auto kept = connect<void(GCancellable*)>(object.get(), "cancelled", [&](GCancellable*) { calls += 1; });
  (void)connect<void(GCancellable*)>(object.get(), "cancelled", [&](GCancellable*) { calls += 10; });
  g_cancellable_cancel(object.get());
  EXPECT_EQ(calls, 1);
  object.reset();
}

TEST(Worker, ReportsOnTheLoopUnlessItIsGone) {
  auto worker = std::make_unique<Worker>();
  std::optional<std::thread::id> worked;
  ASSERT_TRUE(worker->start("first", std::this_thread::get_id, [&](std::thread::id id) {
    worked = id;
    ASSERT_TRUE(worker->start(
        "second", [] {}, [] { FAIL(); }));
    worker.reset();
  }));
  while (!worked) g_main_context_iteration(nullptr, true);
  run_pending();
  EXPECT_NE(*worked, std::this_thread::get_id());
}

TEST(BusValue, ComesBackAsItWentAndMissesNoDescriptor) {
  using Table = std::map<std::string, std::vector<std::int64_t>>;
  const Table table{{"a", {1, -2}}, {"b", {}}};
  const base::FileDescriptor file(::dup(1));
  Result<Body> body = pack(table, "\xff", file);
  EXPECT_STREQ(g_variant_get_type_string(body->values.get()), "(a{sax}sh)");

  const auto values = unpack<Table, std::string, base::FileDescriptor>(body);
  ASSERT_TRUE(values);
  EXPECT_EQ(std::get<0>(*values), table);
  EXPECT_EQ(std::get<1>(*values), "\uFFFD");
  EXPECT_TRUE(std::get<2>(*values));

  body->descriptors.reset();
  EXPECT_FALSE((unpack<Table, std::string, base::FileDescriptor>(body)));
}

TEST(BusCall, IsTypedAndEndsWithItsOwner) {
  const Object<GTestDBus> daemon(g_test_dbus_new(G_TEST_DBUS_NONE));
  g_test_dbus_up(daemon.get());
  {
    const Object<GDBusConnection> bus(g_bus_get_sync(G_BUS_TYPE_SESSION, nullptr, nullptr));
    const Method owner{"org.freedesktop.DBus", "/", "org.freedesktop.DBus", "GetNameOwner"};
    EXPECT_EQ(call<std::string>(bus.get(), owner, "org.freedesktop.DBus"), "org.freedesktop.DBus");
    EXPECT_FALSE(call<>(bus.get(), owner, "org.freedesktop.DBus"));

    (void)begin_call<std::string>(
        bus.get(), owner, [](auto) { FAIL(); }, "a.b");
    std::string error;
    const PendingCall kept = begin_call<std::string>(
        bus.get(), owner, [&](Result<std::string> reply) { error = remote_error_name(reply.error()); }, "a.b");
    while (error.empty()) g_main_context_iteration(nullptr, true);
    EXPECT_EQ(error, "org.freedesktop.DBus.Error.NameHasNoOwner");
    run_pending();
  }
  g_test_dbus_down(daemon.get());
}

}  // namespace
}  // namespace glib_support
