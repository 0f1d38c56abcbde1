// What a request costs the running edge API in processor time, all its threads together, beside a bare reading of the
// site file into records. Requests and readings take turns; the figures are medians.
//
// `site_bench PID` runs on the machine of a site whose edge API has that process id: running_edge.py makes one.
#include <boost/asio/io_context.hpp>
#include <ctime>
#include <fmt/format.h>

#include "audio_common/clock.h"
#include "audio_common/logging.h"
#include "base/files.h"
#include "http/client.h"
#include "zoa-edge-api/api_clients/rpc/audio_site_client/leader_client.h"

namespace {

using namespace std::chrono_literals;
using namespace zoa_edge_api;

const std::string site_file = LeaderPaths().site_file;

double milliseconds(clockid_t clock) {
  timespec time;
  ::clock_gettime(clock, &time);
  return static_cast<double>(time.tv_sec) * 1e3 + static_cast<double>(time.tv_nsec) / 1e6;
}

double median(std::vector<double> values) {
  std::ranges::sort(values);
  return values[values.size() / 2];
}

// The third of three, so that it finds its memory and the caches as a loop would.
double bare_reading() {
  double begin = 0;
  for (int time = 0; time < 3; ++time) {
    begin = milliseconds(CLOCK_THREAD_CPUTIME_ID);
    if (!json::read<AudioSiteConf>(base::read_file(site_file).value())) audio_common::fatal("The site doesn't read.");
  }
  return milliseconds(CLOCK_THREAD_CPUTIME_ID) - begin;
}

class Bench {
 public:
  Bench(audio_common::asio::any_io_executor executor, clockid_t service) : client_(executor), service_(service) {}

  Task<> run() {
    const AudioSite site = read_audio_site_file(site_file).value();
    const std::string session = co_await send("GET", "audioSessions", {});
    const std::string source = *json::read<json::Array>(session).value().back().find("id")->string();
    const std::string music = text(site.class_settings.front().id), device = text(site.devices.back().id);
    const std::string paths[] = {
        "targets",    "targets/" + device, "volumeControllers", "volumeControllers/" + music,
        "siteStatus", "audioSessions",     "pagingSources",     "pagingSources/" + source,
    };
    for (const std::string& path : paths) {
      for (int round = 0; round < 41; ++round) co_await measure("GET", path, {}, 2ms);
      show("GET " + path.substr(0, path.find('/')) + (path.contains('/') ? "/<id>" : ""));
    }
    // With the leader's notifications and the status that follow.
    for (std::size_t round = 1; round <= 9; ++round) {
      std::string body = fmt::format(R"({{"type":"quirnPaging","prio":"highest","options":{{"deviceId":"{}"}}}})",
                                     text(site.devices[site.devices.size() - round].id));
      co_await measure("POST", "pagingSources", std::move(body), 1500ms);
    }
    show("POST pagingSources");
  }

 private:
  Task<std::string> send(std::string method, std::string path, std::optional<std::string> body) {
    http::Outbound request{.method = std::move(method),
                           .url = "http://bench/api/v1.4/" + path,
                           .unix_socket = "/run/zoa-dezu/httpproxy",
                           .headers = {{"Content-Type", "application/json"}},
                           .body = std::move(body)};
    const auto answer = co_await client_.open(std::move(request));
    if (!answer) audio_common::fatal(answer.error().text);
    auto text = co_await (*answer)->read_all();
    if (!text || !(*answer)->is_success()) audio_common::fatal(text ? *text : text.error().text);
    co_return std::move(*text);
  }

  Task<> measure(std::string method, std::string path, std::optional<std::string> body,
                 std::chrono::milliseconds aftermath) {
    readings_.push_back(bare_reading());
    const double begin = milliseconds(service_);
    co_await send(std::move(method), std::move(path), std::move(body));
    co_await audio_common::system_clock().sleep(aftermath);
    requests_.push_back(milliseconds(service_) - begin);
  }

  void show(std::string_view name) {
    const double request = median(std::exchange(requests_, {})), reading = median(std::exchange(readings_, {}));
    fmt::print("{:32}{:6.1f} ms, {:4.1f} readings of {:.1f} ms\n", name, request, request / reading, reading);
  }

  http::Client client_;
  clockid_t service_;
  std::vector<double> requests_, readings_;
};

}  // namespace

int main(int argc, char** argv) {
  clockid_t service;
  if (argc != 2 || ::clock_getcpuclockid(std::atoi(argv[1]), &service) != 0) return 2;
  audio_common::asio::io_context loop(1);
  Bench bench(loop.get_executor(), service);
  audio_common::Tasks tasks(loop.get_executor());
  tasks.spawn(bench.run());
  while (!tasks.empty()) loop.run_one();
}
