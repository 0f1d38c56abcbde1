#include "castwarden/daemon/sip_handler.h"

#include <cstring>
#include <utility>

#include "glib_support/log.h"

namespace castwarden {

using glib_support::log_info, glib_support::log_warning;

namespace {

class SipServiceOnBus final : public SipService {
 public:
  explicit SipServiceOnBus(sd_bus* bus) : bus_(bus) {}

  void call(const char* method, Answered answered) override {
    answered_ = std::move(answered);
    const int result =
        sd_bus_call_method_async(bus_, base::out(call_), "com.dizo.SIPCall", "/com/dizo/SIPCall", "com.dizo.SIPCall",
                                 method, sd_bus_support::message_handler<&SipServiceOnBus::on_reply>, this, "");
    if (result < 0) answered_(std::strerror(-result));
  }
  void drop_answer() override { call_.reset(); }

 private:
  int on_reply(sd_bus_message* reply) {
    const sd_bus_error* const error = sd_bus_message_get_error(reply);
    answered_(error ? std::optional<std::string>(error->message ? error->message : error->name) : std::nullopt);
    return 0;
  }

  sd_bus* bus_;
  Answered answered_;
  sd_bus_support::Slot call_;
};

}  // namespace

std::unique_ptr<SipService> sip_service_on(sd_bus* bus) { return std::make_unique<SipServiceOnBus>(bus); }

SipHandler::SipHandler(std::unique_ptr<SipService> service, Times times) : service_(std::move(service)), times_(times) {
  log_info("Initializing SIP Handler");
}

SipHandler::~SipHandler() {
  log_info("Tearing down SIP Handler");
  set_available();
}

void SipHandler::set_busy() {
  if (!std::exchange(busy_, true)) send_busy();
}

void SipHandler::send_busy() {
  service_->call("SetBusy", [this](std::optional<std::string> error) {
    if (error && failures_ == 0) log_warning("Failed to set sipd to Busy: {}. Will retry every second", *error);
    if (!error && failures_ > 0) log_info("Successfully set sipd to Busy after {} retries", failures_);
    failures_ = error ? failures_ + 1 : 0;
    timer_ = glib_support::after(error ? times_.retry : times_.repeat, [this] { send_busy(); });
  });
}

void SipHandler::set_available() {
  if (!busy_) return;
  forget();
  log_info("Set sipd to Available");
  service_->call("SetAvailable", [](std::optional<std::string> error) {
    if (error) log_warning("Failed to set sipd to Available: {}", *error);
  });
}

void SipHandler::forget() {
  busy_ = false;
  timer_ = {};
  service_->drop_answer();
}

}  // namespace castwarden
