#include <dlfcn.h>

#include "tonecore/api/tests/product.h"

namespace tonecore {
namespace {

using Fill = int(const da_port*, da_vtable*);
std::vector<std::string> calls;

template <int duplex>
da_error set_aec(const da_port*, bool enabled, double limit) {
  calls.push_back(da_strduplex_mode(duplex) + std::string(enabled ? " on " : " off ") + std::to_string(int(limit)));
  return DA_OK;
}

// Has one input, and cancels its echo in one mode.
template <int duplex>
int canceller(const da_port* port, da_vtable* table) {
  da_init_vtable(table);
  table->name = da_strduplex_mode(duplex);
  table->num_inputs = 1;
  if (da_port_has_state(port, DA_PORT_INPUT)) {
    (duplex == DA_DUPLEX_HALF ? table->set_aec_half_duplex : table->set_aec_full_duplex) = set_aec<duplex>;
  }
  return 0;
}

struct Backends : Product {
  ~Backends() override { da_free(); }

  void plug(const std::string& name, Fill* fill) {
    auto& library = libraries.emplace_back(dlopen(("/lib/libtonecore_" + name + ".so.0.0").c_str(), RTLD_NOW));
    *static_cast<Fill**>(dlsym(library.get(), "probe_fill")) = fill;
  }
  void two_cancellers(const std::string& api) {
    plug("a", canceller<DA_DUPLEX_HALF>);
    plug("b", canceller<DA_DUPLEX_FULL>);
    da_free();
    put(product_files + ".json",
        R"({"backends": [{"lib": "a"}, {"lib": "b"}], "api_1_aec": {"limit": {"gain": -6}}, "api": )" + api + "}");
    start();
    calls.clear();
  }
  da_capabilities capabilities_of(const da_port& port) {
    da_capabilities capabilities{.api_version = DA_API_VERSION};
    EXPECT_EQ(da_api_handshake(&port, &capabilities), DA_OK);
    return capabilities;
  }

  std::vector<base::Owned<void, dlclose>> libraries;
};

TEST_F(Backends, OneThatCannotBeUsedCostsLogLines) {
  const std::pair<Fill*, const char*> cases[]{
      {[](const da_port*, da_vtable*) { return 0; }, "wrong magic"},
      {[](const da_port*, da_vtable* table) { return table->magic = "867", 0; }, "wrong magic"},
      {[](const da_port*, da_vtable* table) { return da_init_vtable(table), table->api_version = 2, 0; },
       "Only API version 1 is supported, library 'a'"},
      {[](const da_port*, da_vtable*) { return 1; }, "could not resolve base vtable"},
      {[](const da_port*, da_vtable* table) {
         da_init_vtable(table);
         table->init = [](const da_port*, const char*) { return 99; };
         table->deinit = std::abort;
         return 0;
       },
       "Initialization failed in library a"}};
  put(product_files + ".json", R"({"backends": [{"lib": "gone"}, {"lib": "a"}, {"lib": "sim", "device": "/run"}]})");
  for (const auto& [fill, message] : cases) {
    plug("a", fill);
    const std::string log = logged_by([&] { start(); });
    EXPECT_THAT(log, HasSubstr("Failed to open library at /lib/libtonecore_gone.so.0.0"));
    EXPECT_THAT(log, HasSubstr(message));
    EXPECT_EQ(told("").back(), "post_init");
    EXPECT_EQ(da_set_nc_1(&channel, true), DA_OK);
  }
}

TEST_F(Backends, ShareEchoCancellingAndTheOtherModeIsSwitchedOffFirst) {
  two_cancellers("{}");
  EXPECT_THAT(capabilities_of(input).aec_duplex, ElementsAre(1, 1));
  EXPECT_EQ(da_set_aec_1(&input, DA_UNSET, true), DA_OK);
  EXPECT_EQ(da_set_aec_1(&input, DA_DUPLEX_HALF, false), DA_OK);
  EXPECT_EQ(da_set_aec_1(&input, DA_UNSET, true), DA_OK);
  EXPECT_EQ(da_set_aec_1(&input, 2, true), DA_ERROR_INVALID_ARGUMENT);
  EXPECT_THAT(calls, ElementsAre("half-duplex off -6", "full-duplex on -6", "full-duplex off -6", "half-duplex off -6",
                                 "full-duplex off -6", "half-duplex on -6"));
  EXPECT_EQ(stored(user_files + "_d0i0.json"), R"({"api_1_aec":{"enabled":true,"duplex":"half-duplex"}})");

  EXPECT_EQ(da_api_reset(&device, DA_API_ALL), DA_OK);
  EXPECT_EQ(calls.back(), "full-duplex off -6") << "though the device's own port has no echo cancelling";
}

TEST_F(Backends, TheProductReservesAnApiOrHidesIt) {
  two_cancellers(R"({"api_1_aec": {"backend": "half-duplex"}})");
  EXPECT_EQ(da_set_aec_1(&input, DA_DUPLEX_FULL, true), DA_ERROR_NOT_SUPPORTED);
  EXPECT_EQ(da_set_aec_1(&input, DA_UNSET, true), DA_OK);
  EXPECT_THAT(calls, ElementsAre("half-duplex on -6"));

  two_cancellers(R"({"api_1_aec": "disabled"})");
  EXPECT_FALSE(capabilities_of(input).supported[DA_API_AEC]);
  EXPECT_EQ(da_set_aec_1(&input, DA_UNSET, true), DA_OK);
}

TEST_F(Backends, TheHandshakeAndTheDebugPrintTellWhatAPortHas) {
  EXPECT_EQ(capabilities_of(da_port_base()).devices, 1u);
  const da_capabilities port = capabilities_of(output);
  EXPECT_EQ(std::ranges::count(port.supported, 1u), DA_API_COUNT - 1);
  EXPECT_EQ(port.channels, 2u);
  const std::string log = logged_by([&] { EXPECT_EQ(da_print_debug_1(&output), DA_OK); });
  for (const char* line : {"AEC [not supported]", "\t'none' - The sound", "\tQ range: 0.13 to 90.00",
                           "\tDelay range (microseconds): 0.00 us to 5000.00 us", "\tMute [supported]"}) {
    EXPECT_THAT(log, HasSubstr(line));
  }
  describe(R"(, "devices": -1)");
  EXPECT_EQ(da_set_nc_1(&device, true), DA_ERROR_INTERNAL);
}

}  // namespace
}  // namespace tonecore
