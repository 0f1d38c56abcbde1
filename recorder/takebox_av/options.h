// The command line. Owned by the program, whose parameters point into it. A text that was not given is null.
#pragma once

#include <cstdint>
#include <glib.h>
#include <vector>

#include "glib_support/error.h"
#include "recorder/takebox_av/exit_status.h"
#include "recorder/takebox_av/parameters.h"

namespace recorder {

struct Options {
  Options() = default;
  Options(const Options&) = delete;
  ~Options();

  // Wipes the fixed key from the arguments, where anybody could read it.
  glib_support::Result<> parse(int argc, char** argv);

  // Fills in what the options say by themselves, and checks those of encryption. Failures are logged.
  Outcome fill(takebox_av_parameters& parameters) const;
  // Later, since they hold against the output's own.
  void override_segment_limits(takebox_av_parameters& parameters) const;

  char *recording_id{}, *group_id{}, *storage_id{}, *destination_id{}, *stream_options{}, *upload_options{};
  char *event_name{}, *trigger_name{}, *trigger_time{};
  char *fifo_tav{}, *fifo_mgr{};
  char *container_format{}, *prefix{}, *postfix{}, *segment_duration{}, *segment_size{};
  int pre_duration = 0, post_duration = 0, latency = 0, force_duration = 0;
  gint64 max_buf_size = 3'000'000, max_retention_time = 2'592'000, span_duration = 0;
  gboolean pre_buffer{}, stop_on_start{}, stream_test{}, send_statistics{}, no_user_switch{};
  char **encryption_certs{}, **encryption_public_keys{}, **encryption_public_key_ids{};
  gint64 rotating_key_duration = 3600;
  char *fixed_key{}, *fixed_key_id{};

 private:
  std::vector<GOptionEntry> entries();
  const char* container() const;
  std::expected<void, std::string> fill_encryption(takebox_av_parameters& parameters) const;
};

}  // namespace recorder
