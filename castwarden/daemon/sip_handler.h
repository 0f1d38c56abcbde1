// Tells the SIP service that the device is busy, again and again, until it is available. It never waits for an answer.
#pragma once

#include <optional>
#include <string>

#include "glib_support/source.h"
#include "sd_bus_support/handles.h"

namespace castwarden {

// One call at a time: a new one drops the answer to the one before.
class SipService {
 public:
  using Answered = std::move_only_function<void(std::optional<std::string> error)>;
  virtual ~SipService() = default;
  virtual void call(const char* method, Answered answered) = 0;
  virtual void drop_answer() = 0;
};

std::unique_ptr<SipService> sip_service_on(sd_bus* bus);

class SipHandler {
 public:
  struct Times {
    std::chrono::milliseconds repeat = std::chrono::seconds(10), retry = std::chrono::seconds(1);
  };

  SipHandler(std::unique_ptr<SipService> service, Times times);
  SipHandler(const SipHandler&) = delete;
  ~SipHandler();  // leaves the device available

  void set_busy();
  void set_available();
  // The service has gone, and is told nothing.
  void forget();

 private:
  void send_busy();

  std::unique_ptr<SipService> service_;
  Times times_;
  bool busy_ = false;
  unsigned failures_ = 0;  // in a row
  glib_support::Source timer_;
};

}  // namespace castwarden
