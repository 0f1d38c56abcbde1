#include "platform/analytics_host/tests/support.h"

#include <cmath>
#include <csignal>
#include <dlfcn.h>
#include <random>
#include <sched.h>
#include <sys/mount.h>
#include <sys/prctl.h>
#include <sys/socket.h>
#include <sys/un.h>
#include <syslog.h>

#include "base/file_descriptor.h"
#include "base/tests/support.h"
#include "base/tests/user_namespace.h"
#include "sd_bus_support/handles.h"

namespace platform::analytics_host {

namespace {

// Bus and service in one: it greets each client, and answers whatever else it is asked with the chip's name.
[[noreturn]] void name_the_chip(int listener) {
  prctl(PR_SET_PDEATHSIG, SIGKILL);
  const auto answer = [](sd_bus_message* call, void*, sd_bus_error*) {
    if (sd_bus_message_is_method_call(call, nullptr, "Hello")) return sd_bus_reply_method_return(call, "s", ":1.1");
    return sd_bus_reply_method_return(call, "v", "s", "i.MX8MM");
  };
  for (;;) {
    const int client = accept(listener, nullptr, nullptr);
    sd_bus_support::Bus bus;
    sd_bus_new(base::out(bus));
    sd_bus_set_fd(bus.get(), client, client);
    sd_bus_set_server(bus.get(), true, {{1}});
    sd_bus_add_filter(bus.get(), nullptr, answer, nullptr);
    sd_bus_start(bus.get());
    for (int result; (result = sd_bus_process(bus.get(), nullptr)) >= 0;)
      if (result == 0) sd_bus_wait(bus.get(), UINT64_MAX);
  }
}

class Device : public testing::Environment {
  void SetUp() override {
    ASSERT_TRUE(unshare(CLONE_NEWNS) == 0 || base::enter_user_namespace(0, CLONE_NEWNS))
        << "These tests need namespaces.";
    ASSERT_EQ(mount(nullptr, "/", nullptr, MS_REC | MS_PRIVATE, nullptr), 0);
    ASSERT_EQ(mount("none", "/usr/share", "tmpfs", 0, nullptr), 0);
    const auto tone_model = std::filesystem::read_symlink("/proc/self/exe").parent_path() / "../lib/tone-model";
    std::filesystem::create_directories(models_folder);
    std::filesystem::create_directories(faults_folder());
    std::filesystem::copy(tone_model, models_folder);
    ASSERT_TRUE(dlopen((tone_model / "libearnet.so").c_str(), RTLD_NOW))
        << dlerror();  // the plug-in then takes this one

    const sockaddr_un address{AF_UNIX, "/usr/share/bus"};
    const base::FileDescriptor listener(socket(AF_UNIX, SOCK_STREAM, 0));
    ASSERT_EQ(bind(listener.get(), reinterpret_cast<const sockaddr*>(&address), sizeof address), 0);
    listen(listener.get(), 8);
    if (fork() == 0) name_the_chip(listener.get());
    setenv("DBUS_SYSTEM_BUS_ADDRESS", "unix:path=/usr/share/bus", true);
    setenv("METRICS_OUT_DIR", "/usr/share/metrics", true);
    setenv("TIVAN_FAULTS", faults_folder().c_str(), true);
    setenv("PIPEWIRE_DEBUG", "0", true);
    library_.emplace();
  }
  void TearDown() override { library_.reset(); }

  std::optional<PipeWire> library_;
};
testing::Environment* const device = testing::AddGlobalTestEnvironment(new Device);

}  // namespace

std::string faults_folder() { return "/usr/share/faults/"; }

Items correction(const std::string& taps) {
  const std::string zeros = "[{a=0 b=0 c=0 d=0 e=0 comment = text} {a=0 b=0 c=0 d=0 e=0 too_long = 1}]";
  return {{"internal", "{ filter.correction.fs48000.iir.am = " + zeros + " other = { a = [1] }" +
                           " filter.correction.fs48000.fir = " + taps + " filter.correction.fs48000.iir.bm = " + zeros +
                           " }"}};
}

std::unique_ptr<Instance> started(const std::string& kind) {
  auto instance = Instance::load(kind, all_tones);
  if (!instance || instance->start(mono_format(kind == "classification" ? 16000 : 48000), correction()) != 0)
    throw std::runtime_error(kind + " does not start");
  return instance;
}

int set(Instance& instance, const char* json) { return instance.set_params(jansson_support::parse(json)->get()); }

std::string text_of(const Json& value) { return jansson_support::dump(value.get(), JSON_COMPACT); }

double item(Instance& instance, const char* event, const char* key) {
  const Json events = instance.events();
  const json_t* value = json_object_get(json_object_get(events.get(), event), key);
  EXPECT_TRUE(value) << event << ' ' << key;
  return json_is_boolean(value) ? json_is_true(value) : jansson_support::read<double>(value).value_or(NAN);
}

std::string logged_by(const std::function<void()>& function) {
  openlog("", LOG_PERROR, LOG_USER);
  testing::internal::CaptureStderr();
  function();
  openlog("", 0, LOG_USER);
  return testing::internal::GetCapturedStderr();
}

void Sound::play(Instance& instance, double seconds, double frequency, double amplitude,
                 const std::function<void(double)>& after) {
  std::minstd_rand random(frames + 1);
  std::vector<float> buffer;
  for (const long start = frames, end = start + std::lround(seconds * rate); frames < end;) {
    buffer.resize(std::min<long>(buffer_frames, end - frames));
    for (float& sample : buffer) {
      const double phase = 2 * M_PI * frequency * frames++ / rate;
      sample = amplitude * (frequency ? std::sin(phase) : std::uniform_real_distribution(-1.0f, 1.0f)(random));
    }
    instance.process(buffer);
    after(static_cast<double>(frames - start) / rate);
  }
}

}  // namespace platform::analytics_host
