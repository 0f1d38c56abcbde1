// What the two outputs have in common: they fill the output's table of C functions, which translates to these members.
// Times are microseconds since the epoch. The program owns its output, and frees it through the table.
#pragma once

#include <cstdint>
#include <gio/gio.h>

#include "glib_support/error.h"
#include "glib_support/handles.h"
#include "recorder/takebox_av/parameters.h"

namespace recorder {

inline void free_output(output_interface* output) { output->free(output); }
using OwnedOutput = base::Owned<output_interface, free_output>;

class Output : public output_interface {
 public:
  Output(const Output&) = delete;
  virtual ~Output() = default;

 protected:
  explicit Output(takebox_av_parameters& parameters);
  glib_support::Result<> connect();  // a failure is logged

  takebox_av_parameters& parameters_;
  glib_support::Object<GDBusConnection> bus_;

 private:
  // The recording thread calls these.
  virtual glib_support::Result<const char*> begin_track(bool has_video, std::int64_t start) = 0;  // its client id
  virtual bool begin_segment(const char* client_id, std::int64_t start) = 0;
  virtual int segment_descriptor(const char* client_id) = 0;
  virtual void end_segment(const char* /*client_id*/, std::int64_t /*end*/) {}
  virtual void end_track(const char* client_id, std::int64_t stop) = 0;
  virtual bool is_ready_for_shutdown() { return true; }

  // The recording is to end at once. Any thread.
  virtual void interrupt() {}
};

// For the functions that C calls.
void set_error(GError** out, const glib_support::Error& error);

}  // namespace recorder
