// analytics-host CONFIGURATION [--file SOUND [--fast]]: runs the configured plug-ins on PipeWire's node or on a file.
// site.json is an example. The node's events go to the file "events" where one is named; all others are printed.
#include <cstdio>
#include <syslog.h>

#include "platform/analytics_host/sources.h"

using namespace platform::analytics_host;

int main(int argc, char** argv) {
  const std::vector<std::string> words(argv + 1, argv + argc);
  const bool fast = words.size() == 4 && words[3] == "--fast";
  const bool from_file = words.size() == 3u + fast && words[1] == "--file";
  if (words.size() != 1 && !from_file) {
    std::fputs("Usage: analytics-host CONFIGURATION [--file SOUND [--fast]]\n", stderr);
    return 2;
  }
  const auto configuration = jansson_support::parse_file(words[0]);
  if (!configuration) {
    std::fprintf(stderr, "%s: %s\n", words[0].c_str(), configuration.error().text);
    return 1;
  }
  const auto text = [&](const char* key) {
    return jansson_support::member<std::string>(configuration->get(), key).value_or("");
  };

  if (!from_file && !text("events").empty() && !std::freopen(text("events").c_str(), "a", stdout)) {
    std::perror(text("events").c_str());
    return 1;
  }
  openlog("analytics-host", LOG_PERROR, LOG_USER);  // what the plug-ins say
  const PipeWire library;
  Rack rack(configuration->get());
  return from_file ? listen_to_file(rack, words[2], !fast) : listen_to_node(rack, text("node"), text("parameters"));
}
