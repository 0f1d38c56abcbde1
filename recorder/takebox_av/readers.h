// The reader modules of a recording, from their loading to their records' end. Owned by the program; the main thread's.
#pragma once

#include <expected>
#include <string>
#include <string_view>
#include <vector>

#include "base/owned.h"
#include "recorder/readers/readerkit/readerkit.h"
#include "recorder/takebox_av/exit_status.h"
#include "recorder/takebox_av/parameters.h"

namespace recorder {

class Readers {
 public:
  struct Module;

  Readers() = default;
  Readers(const Readers&) = delete;
  ~Readers() { stop(); }

  // The steps in their order. Failures are logged.
  Outcome select(std::string_view stream_options);
  std::uint32_t planned_streams() const { return selected_.size(); }
  bool has_network_device() const;
  // Gives the parameters the streams' settings, their number and the key-frame request.
  Outcome start_streams(takebox_av_parameters& parameters);
  Outcome start_threads();
  void pre_buffering_ended();
  // No packet comes afterwards. Those that came must be gone before the readers are, whose memory they may lie in.
  void stop();

 private:
  static void free_record(reader_parameters* record) { record->free(record); }
  struct Reader {
    const Module* module;
    base::Owned<reader_parameters, free_record> record;
    base::Owned<GThread, g_thread_join> thread;
  };

  bool start_stream(const Module& module, reader_parameters* record, std::uint32_t index,
                    takebox_av_parameters& parameters);

  std::vector<const Module*> selected_;
  std::string log_prefix_;
  std::vector<Reader> readers_;
  bool stopped_ = false;
};

}  // namespace recorder
