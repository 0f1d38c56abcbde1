// One recording, from the command line to the exit status.
#include <atomic>
#include <csignal>
#include <glib-unix.h>
#include <sys/stat.h>

#include "base/at_end.h"
#include "recorder/takebox_av/buffer/packet_buffer.h"
#include "recorder/takebox_av/common/device_services.h"
#include "recorder/takebox_av/common/log.h"
#include "recorder/takebox_av/common/option_texts.h"
#include "recorder/takebox_av/common/time_texts.h"
#include "recorder/takebox_av/options.h"
#include "recorder/takebox_av/outputs/media_receiver.h"
#include "recorder/takebox_av/outputs/single_upload.h"
#include "recorder/takebox_av/process_setup.h"
#include "recorder/takebox_av/readers.h"
#include "recorder/takebox_av/recording/manager_link.h"
#include "recorder/takebox_av/recording/recording_control.h"
#include "recorder/takebox_av/takebox_av.h"

namespace recorder {
namespace {

template <class... T>
Outcome refuse(ExitStatus status, fmt::format_string<T...> format, T&&... values) {
  log_warning(format, std::forward<T>(values)...);
  return std::unexpected(status);
}

class Program final : Commands {
 public:
  Program();
  ~Program();

  ExitStatus run(int argc, char** argv);

 private:
  // The steps of the start. Their order decides which of several errors the manager hears of.
  Outcome become_recorder();
  Outcome open_link();
  Outcome select_streams();
  Outcome fill_parameters();
  Outcome start_streams();
  Outcome create_output();
  Outcome start_threads();
  bool send_setup_result(SetupResult result);

  void start(std::optional<Trigger> message) override;
  void set_memory_limits(std::int64_t maximum, std::int64_t limit) override { memory_->set_max(maximum, limit); }

  Options options_;
  std::string reader_options_;
  Trigger trigger_;
  std::optional<std::string> serial_number_;
  takebox_av_parameters parameters_{};
  StopState stop_{parameters_};

  // They end from the last to the first: the packets before the readers, in whose memory they lie.
  glib_support::Source on_interrupt_, on_terminate_, on_start_signal_;
  glib_support::MainLoop loop_{g_main_loop_new(nullptr, false)};
  std::unique_ptr<ManagerLink> link_;
  RecordingControl control_;
  Readers readers_;
  std::optional<MemoryControl> memory_;
  OwnedOutput output_;
  std::optional<PacketBuffer> buffer_;
};

// A second SIGINT or SIGTERM finds no handler, and ends the process by force.
Program::Program()
    : on_interrupt_(glib_support::on_unix_signal(SIGINT,
                                                 [this] {
                                                   on_interrupt_ = {};
                                                   stop_.stop_with_post_duration();
                                                 })),
      on_terminate_(glib_support::on_unix_signal(SIGTERM,
                                                 [this] {
                                                   on_terminate_ = {};
                                                   stop_.stop_without_post_duration();
                                                 })),
      on_start_signal_(glib_support::on_unix_signal(SIGUSR1, [this] { start(std::nullopt); })) {}

Program::~Program() {
  readers_.stop();
  // A signal that comes too late is not to take the exit status away: GLib catches it as long as any source wants it.
  const auto keep_catching = [](int number) {
    g_unix_signal_add(
        number, [](void*) -> gboolean { return G_SOURCE_REMOVE; }, nullptr);
  };
  if (on_interrupt_) keep_catching(SIGINT);
  if (on_terminate_) keep_catching(SIGTERM);
  keep_catching(SIGUSR1);
}

ExitStatus Program::run(int argc, char** argv) {
  if (auto parsed = options_.parse(argc, argv); !parsed) {
    const std::string& message = parsed.error().message;
    g_printerr("%s\nTry -h or --help for more information.\n", message.empty() ? "Error" : message.c_str());
    return ExitStatus::InvalidArgument;
  }
  for (auto step : {&Program::become_recorder, &Program::open_link, &Program::select_streams, &Program::fill_parameters,
                    &Program::start_streams, &Program::create_output, &Program::start_threads}) {
    if (const Outcome outcome = (this->*step)(); !outcome) {
      send_setup_result(outcome.error() == ExitStatus::Done ? SetupResult::Recording : SetupResult::Failed);
      return outcome.error();
    }
  }
  // Also a thread that is aborted needs the loop to come to its end.
  if (!send_setup_result(SetupResult::Recording)) stop_.abort();
  g_main_loop_run(loop_.get());
  return ExitStatus::Done;
}

Outcome Program::become_recorder() {
  if (Outcome switched = options_.no_user_switch ? Outcome() : switch_user(); !switched) return switched;
  rodod_av_create(options_.group_id ? options_.group_id : options_.recording_id);
  umask(002);
  return {};
}

Outcome Program::open_link() {
  if (!options_.fifo_mgr || !options_.fifo_tav) {
    log_warning("Starting takebox-av without fifo ipc");
    return {};
  }
  auto link = ManagerLink::open(options_.fifo_mgr, options_.fifo_tav, parameters_, *this);
  if (!link) return refuse(ExitStatus::InvalidArgument, "Failed to setup IPC for takebox-av: {}", link.error().message);
  link_ = std::move(*link);
  return {};
}

Outcome Program::select_streams() {
  if (!options_.event_name || !options_.trigger_name)
    return refuse(ExitStatus::InvalidArgument, "Missing required event option");
  if (has_option(or_empty(options_.stream_options), "mediadbus=")) {
    parameters_.segment_sent = recording_control_segment_sent;
    parameters_.segment_sent_data = &control_;
  }
  return readers_.select(or_empty(options_.stream_options));
}

Outcome Program::fill_parameters() {
  Trigger trigger{options_.event_name, options_.trigger_name};
  if (options_.trigger_time) {
    const base::Owned<GTimeZone, g_time_zone_unref> local(g_time_zone_new_local());
    const DateTime time(g_date_time_new_from_iso8601(options_.trigger_time, local.get()));
    if (!time) return refuse(ExitStatus::InvalidArgument, "Invalid trigger time: {}", options_.trigger_time);
    trigger.time_us = instant_of(time.get());
  }
  if (!options_.recording_id) return refuse(ExitStatus::InvalidArgument, "Missing recording-id option");

  set_trigger(parameters_, trigger_, std::move(trigger));
  set_segment_limits(parameters_, {30, 1800, 3600}, {1 << 20, 50 << 20, 1 << 30});
  reader_options_ = options_for_readers(or_empty(options_.stream_options));
  parameters_.stream_options = reader_options_.c_str();
  parameters_.stream_count = readers_.planned_streams();
  parameters_.manager_link = link_.get();
  parameters_.main_loop = loop_.get();
  return options_.fill(parameters_);
}

Outcome Program::start_streams() {
  MemoryControl::Send send;
  if (link_) send = [this](const MemoryStatus& status) { return link_->send(status); };
  parameters_.mem_ctrl = &memory_.emplace(send, options_.max_buf_size, [this] { stop_.stop_without_post_duration(); });
  parameters_.packet_buffer =
      &buffer_.emplace(parameters_.pre_duration_ms * std::int64_t{1000}, options_.max_buf_size,
                       parameters_.stream_count, parameters_.pre_buffering, parameters_.mem_ctrl);
  const Outcome started = readers_.start_streams(parameters_);
  // A test of the streams ends here, with success.
  return started && options_.stream_test ? std::unexpected(ExitStatus::Done) : started;
}

Outcome Program::create_output() {
  auto output =
      has_content(options_.upload_options) ? SingleUpload::create(parameters_) : MediaReceiver::create(parameters_);
  if (!output) return refuse(ExitStatus::NoOutput, "Failed to start {}", output.error().message);
  output_ = std::move(*output);
  std::atomic_ref(parameters_.output) = output_.get();
  options_.override_segment_limits(parameters_);
  return {};
}

Outcome Program::start_threads() {
  if (Outcome reading = readers_.start_threads(); !reading) return reading;
  if (!readers_.has_network_device()) {
    serial_number_ = read_serial_number();
    if (!serial_number_) return refuse(ExitStatus::NoSerialNumber, "Could not get device's serial number.");
    parameters_.serial_number = serial_number_->c_str();
  }
  const auto recording = control_.start_recording(parameters_);
  if (recording) return {};
  return refuse(ExitStatus::NoRecordingThread, "Failed to start recording to {}, error: {}",
                or_empty(options_.destination_id ? options_.destination_id : options_.storage_id),
                recording.error().message);
}

bool Program::send_setup_result(SetupResult result) {
  const auto sent = link_ ? link_->send(result) : glib_support::Result<>();
  if (!sent) {
    log_warning("Failed to send message type {} to manager (err {})", "TAKEBOX_AV_SETUP_RESULT", sent.error().message);
  }
  return sent.has_value();
}

void Program::start(std::optional<Trigger> message) {
  Trigger trigger = message.value_or(trigger_);
  if (trigger.time_us == -1) trigger.time_us = trigger_.time_us == -1 ? g_get_real_time() : trigger_.time_us;
  set_trigger(parameters_, trigger_, std::move(trigger));
  if (stop_.end_pre_buffering()) readers_.pre_buffering_ended();
  stop_.start();
  if (output_->start_callback) output_->start_callback(output_->start_context);
}

}  // namespace
}  // namespace recorder

int takebox_av_program(int argc, char** argv) {
  using namespace recorder;
  const base::AtEnd forget_prefix(rodod_av_free);
  const Outcome prepared = prepare_process();
  return static_cast<int>(prepared ? Program().run(argc, argv) : prepared.error());
}
