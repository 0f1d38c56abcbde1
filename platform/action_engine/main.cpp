// action-engine ACTION_ID STEP...: loads libsoundsense as the device's action engine does, creates and initialises one
// action, takes the steps, and prints every status that it hears. A step is one of the plug-in's functions (start,
// stop, validate, abort, destroy, free), "wait" for the next status, or a number of seconds in which the main loop
// runs.
//
//   action-engine internalSpeakerActive start 5 stop wait
#include <cmath>
#include <cstdio>
#include <dlfcn.h>
#include <span>
#include <string>

#include "analytics/bridges/action/soundsense_action.h"
#include "glib_support/source.h"

namespace {

void print_status(void* heard, int status, GError* error) {
  std::printf("status %d%s%s\n", status, error ? ": " : "", error ? error->message : "");
  std::fflush(stdout);
  *static_cast<bool*>(heard) = true;
}

void run_until(const bool& done) {
  while (!done) g_main_context_iteration(nullptr, true);
}

int fail(const char* reason) {
  std::fprintf(stderr, "%s\n", reason);
  return 1;
}

}  // namespace

int main(int argc, char** argv) {
  if (argc < 2) return fail("Usage: action-engine ACTION_ID STEP...");
  const base::Owned<void, dlclose> library(dlopen("libsoundsense.so", RTLD_NOW));
  if (!library) return fail(dlerror());
  const auto create = reinterpret_cast<decltype(&plugin_create)>(dlsym(library.get(), "plugin_create"));
  const auto function = [&](const std::string& step) {
    return reinterpret_cast<decltype(&plugin_start)>(dlsym(library.get(), ("plugin_" + step).c_str()));
  };

  const nodetree_node settings[] = {{"sofile", "libsoundsense.so"}, {"action_id", argv[1]}};
  const nodetree_node plugin{"plugin", nullptr, settings, std::size(settings)},
      configuration{"action", nullptr, &plugin, 1};
  bool heard = false;
  std::unique_ptr<soundsense_action, decltype(&plugin_free)> action(
      create(&configuration, nullptr, nullptr, nullptr, print_status, &heard), function("free"));
  if (!action) return 1;
  function("initialize")(action.get());

  for (const std::string step : std::span(argv + 2, argv + argc)) {
    heard = false;
    if (step == "wait") {
      run_until(heard);
    } else if (g_ascii_isdigit(step[0])) {
      bool over = false;
      const auto timer =
          glib_support::after(std::chrono::milliseconds(std::lround(1000 * std::stod(step))), [&] { over = true; });
      run_until(over);
    } else if (step == "free") {
      action.reset();
    } else if (action && step != "create" && function(step)) {
      function(step)(action.get());
    } else {
      return fail(("No step " + step).c_str());
    }
  }
}
