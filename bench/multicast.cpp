// castwarden's Get and Set of 13 sources, beside what they can't do without. Runs in a site, whose list it fills:
//   ./run build/release/bench/multicast_bench
#include <benchmark/benchmark.h>
#include <fmt/core.h>
#include <mixdesk.h>

#include "base/files.h"
#include "castwarden/model/configuration_json.h"
#include "castwarden/model/paths.h"
#include "castwarden/model/routing_json.h"
#include "sd_bus_support/handles.h"

namespace {

sd_bus_support::Bus bus;

template <class... Texts>
void call(const char* interface, const char* method, const Texts&... texts) {
  if (sd_bus_call_method(bus.get(), "com.dizo.CastWarden", "/com/dizo/CastWarden", interface, method, nullptr, nullptr,
                         sizeof...(texts) > 0 ? "ssss" : "", texts...) < 0)
    std::abort();
}

void configure(const char* method, const char* path, const std::string& request = {}) {
  call("com.dizo.DeviceConfig1", method, "", "", path, request.c_str());
}

void ping(benchmark::State& state) {
  for (auto _ : state) call("org.freedesktop.DBus.Peer", "Ping");
}

void get(benchmark::State& state) {
  for (auto _ : state) configure("Get", "sources");
}

void set(benchmark::State& state) {
  for (auto _ : state) configure("Set", "audioCodec", R"({"data": "PCMU"})");
}

void ping_push_and_write(benchmark::State& state) {
  const std::string list = netrecv_configuration(*castwarden::read_configuration(castwarden::configuration_path));
  const std::string file = *base::read_file(castwarden::configuration_path);
  const std::string beside = castwarden::configuration_path + std::string(".bench");
  for (auto _ : state) {
    call("org.freedesktop.DBus.Peer", "Ping");
    const base::Allocated<char> reply(com_dizo_MixDesk_Recv_Set(bus.get(), list.c_str()));
    if (!base::replace_file(beside, file)) std::abort();
  }
  std::remove(beside.c_str());
}

BENCHMARK(ping)->UseRealTime();
BENCHMARK(get)->UseRealTime();
BENCHMARK(ping_push_and_write)->UseRealTime();
BENCHMARK(set)->UseRealTime();

}  // namespace

int main(int count, char** arguments) {
  benchmark::Initialize(&count, arguments);
  if (sd_bus_open_system(base::out(bus)) < 0) return 1;
  configure("Set", "enabled", R"({"data": true})");
  for (int i = 0; i < castwarden::most_sources; ++i)
    configure(
        "Add", "",
        fmt::format(R"({{"data": {{"label": "Zone {}", "ipAddress": "239.1.2.3", "port": {}}}}})", i, 7000 + 2 * i));
  benchmark::RunSpecifiedBenchmarks();
  configure("Set", "enabled", R"({"data": false})");
}
