#include "sd_bus_support/long_names.h"
#include "sd_bus_support/tests/private_bus.h"

namespace sd_bus_support {
namespace {

TEST(LongNames, AreNotQuoted) {
  const PrivateBus bus;
  const Bus service = bus.join(), caller = bus.join();
  ASSERT_GE(refuse_long_names(service.get()), 0);
  constexpr sd_bus_vtable nothing[]{SD_BUS_VTABLE_START(0), SD_BUS_VTABLE_END};
  sd_bus_add_object_vtable(service.get(), nullptr, "/", "test.Nothing", nothing, nullptr);
  const char* name;
  sd_bus_get_unique_name(service.get(), &name);

  const auto refusal = [&](const char* member, const char* types, auto... names) {
    const Call call(caller, name, "/", "org.freedesktop.DBus.Properties", member, types, names...);
    settle(caller);
    settle(service);  // which answers
    settle(service);  // by now the daemon has passed the answer on
    settle(caller);
    return call.reply ? call.message() : "no answer";
  };
  const std::string longest(255, 'x'), longer = longest + 'x';
  EXPECT_EQ(refusal("GetAll", "s", longer.c_str()), "A name is too long.");
  EXPECT_EQ(refusal("Get", "ss", "test.Nothing", longer.c_str()), "A name is too long.");
  EXPECT_EQ(refusal("GetAll", "s", longest.c_str()), "Unknown interface '" + longest + "'.");
  EXPECT_EQ(refusal("GetAll", "s", "test.Nothing"), "");
}

}  // namespace
}  // namespace sd_bus_support
