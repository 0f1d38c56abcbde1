#include "castwarden/daemon/mixdesk_handler.h"

#include <mixdesk.h>

#include "castwarden/model/routing_json.h"
#include "glib_support/log.h"

namespace castwarden {

using glib_support::log_error, glib_support::log_info, glib_support::log_warning;

namespace {

using Reply = base::Allocated<char>;

constexpr std::string_view own_name = "castwarden";

// The service's message, if it refused.
std::optional<std::string> refusal_in(const Reply& reply) {
  Reply message;
  if (reply && mix_desk_dbus_check_call_successful(reply.get(), base::out(message))) return std::nullopt;
  return message ? message.get() : "internal error";
}

}  // namespace

MixDeskHandler::MixDeskHandler(sd_bus* bus) : bus_(bus), owns_(owner().starts_with(own_name)) {}

MixDeskHandler::~MixDeskHandler() {
  if (owns_) release_ownership();
}

std::string MixDeskHandler::owner() {
  const Reply reply(com_dizo_MixDesk_DeviceInfo_Get(bus_, "{}"));
  if (!reply) {
    log_warning("Failed to get current owner");
    return {};
  }
  const auto info = jansson_support::parse(reply.get());
  if (!info) {
    log_error("Failed to parse response");
    return {};
  }
  return jansson_support::member<std::string>(info->get(), "Manager").value_or("");
}

bool MixDeskHandler::owned_by_another() {
  const std::string name = owner();
  return !name.empty() && name != own_name;
}

bool MixDeskHandler::take_ownership() {
  log_info("Take ownership of mixdesk");
  if (owns_) return true;
  const auto refusal = refusal_in(Reply(com_dizo_MixDesk_Take_Ownership(bus_, "{}")));
  if (refusal)
    log_warning("Failed to take ownership of mixdesk configuration(error '{}'), streams might still be active",
                *refusal);
  return owns_ = !refusal;
}

bool MixDeskHandler::release_ownership() {
  log_info("Release ownership of mixdesk");
  if (!owns_) {
    log_warning("Not owner");
    return true;
  }
  const auto refusal = refusal_in(Reply(com_dizo_MixDesk_Remove_Ownership(bus_, "{}")));
  // A service that was started again has forgotten this daemon, and another may have come first.
  owns_ = refusal && !owned_by_another();
  if (owns_) log_error("Failed to release ownership(error '{}')", *refusal);
  return !owns_;
}

bool MixDeskHandler::set_netrecv(const Configuration& configuration) {
  const auto refusal = refusal_in(Reply(com_dizo_MixDesk_Recv_Set(bus_, netrecv_configuration(configuration).c_str())));
  if (!refusal) return true;
  log_warning("Failed to set netrecv config(error '{}')", *refusal);
  log_error("Failed to set netrecv configuration");
  return false;
}

std::optional<std::string> MixDeskHandler::receive_status() {
  const Reply reply(com_dizo_MixDesk_Recv_Get_Status(bus_, fmt::format(R"({{"Id": "{}"}})", receiver_id).c_str()));
  if (reply) return reply.get();
  log_warning(R"(No status for {{"Id":"{}"}})", receiver_id);
  return std::nullopt;
}

std::optional<std::vector<std::string>> MixDeskHandler::netsend_ids() {
  const Reply reply(com_dizo_MixDesk_Send_Get(bus_, "{}"));
  if (!refusal_in(reply))
    if (const auto streams = jansson_support::parse(reply.get()); streams && json_is_object(streams->get()))
      return read_netsend_ids(streams->get());
  log_warning("Failed to get netsend configuration");
  return std::nullopt;
}

void MixDeskHandler::set_netsend(const Configuration& configuration, std::span<const std::string> stream_ids) {
  if (const auto refusal =
          refusal_in(Reply(com_dizo_MixDesk_Send_Set(bus_, netsend_configuration(configuration, stream_ids).c_str()))))
    log_warning("Failed to set Netsend configuration(error '{}'), streams might still be active", *refusal);
}

}  // namespace castwarden
