// The MQTT client beside libmosquitto's: 10,000 publishes of QoS 1 and 10,000 of QoS 2 in flight together, until all
// are acknowledged, on the same broker. Once as both come (some 20 exchanges at a time), once without limit.
#include <benchmark/benchmark.h>
#include <boost/asio/io_context.hpp>
#include <cstdlib>
#include <mosquitto.h>

#include "async_mqtt_client/mqtt_client.h"
#include "async_mqtt_client/tests/mosquitto.h"

namespace {

constexpr int messages_of_each = 10'000;
constexpr std::string_view payload =
    R"({"activityIndex": 2, "scheduleEntryId": "860b3050-7354-52a0-a47b-82dd500f558a"})";

async_mqtt_client::Mosquitto& broker() {
  static async_mqtt_client::Mosquitto broker("max_inflight_messages 0\n");
  return broker;
}

void ours(benchmark::State& state) {
  using namespace async_mqtt_client;
  asio::io_context io(1);
  MqttConnectOptions options{.client_id = "ours", .connector = unix_connector(broker().socket())};
  if (state.range(0) == 0) options.most_exactly_once = messages_of_each;
  MqttClient client(io.get_executor(), std::move(options));
  audio_common::Tasks tasks(io.get_executor());

  const auto publish_all = [&]() -> Task<> {
    std::vector<Request> requests;
    for (int i = 0; i < messages_of_each; ++i) {
      requests.push_back(client.publish("bench/1", payload, Qos::at_least_once, false));
      requests.push_back(client.publish("bench/2", payload, Qos::exactly_once, false));
    }
    for (const Request& request : requests) {
      if (!co_await request.done()) std::abort();
    }
  };
  const auto run = [&](Task<> task) {
    bool done = false;
    asio::co_spawn(io, std::move(task), [&](const std::exception_ptr&) { done = true; });
    while (!done) io.run_one();
  };
  const auto connect = [&]() -> Task<> {
    const Request first = client.publish("bench/0", "", Qos::at_least_once, false);
    co_await first.done();
  };
  tasks.spawn(client.run());
  run(connect());
  for (auto _ : state) run(publish_all());
  run(tasks.stop());
}

void libmosquitto(benchmark::State& state) {
  int waiting = 0;
  mosquitto_lib_init();
  mosquitto* client = mosquitto_new("libmosquitto", false, &waiting);
  if (state.range(0) == 0) mosquitto_max_inflight_messages_set(client, 0);
  mosquitto_publish_callback_set(client, [](mosquitto*, void* count, int) { --*static_cast<int*>(count); });
  if (mosquitto_connect(client, broker().socket().c_str(), 0, 10) != MOSQ_ERR_SUCCESS) std::abort();
  const auto publish = [&](const char* topic, int qos) {
    ++waiting;
    const int size = static_cast<int>(payload.size());
    if (mosquitto_publish(client, nullptr, topic, size, payload.data(), qos, false) != MOSQ_ERR_SUCCESS) std::abort();
  };
  const auto wait = [&] {
    while (waiting > 0) {
      if (mosquitto_loop(client, 1000, 1) != MOSQ_ERR_SUCCESS) std::abort();
    }
  };
  publish("bench/0", 1);
  wait();
  for (auto _ : state) {
    for (int i = 0; i < messages_of_each; ++i) {
      publish("bench/1", 1);
      publish("bench/2", 2);
    }
    wait();
  }
  mosquitto_destroy(client);
  mosquitto_lib_cleanup();
}

BENCHMARK(ours)->ArgName("limited")->Arg(1)->Arg(0)->Unit(benchmark::kMillisecond)->UseRealTime();
BENCHMARK(libmosquitto)->ArgName("limited")->Arg(1)->Arg(0)->Unit(benchmark::kMillisecond)->UseRealTime();

}  // namespace

BENCHMARK_MAIN();
