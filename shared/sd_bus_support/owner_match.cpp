#include "sd_bus_support/owner_match.h"

#include <fmt/core.h>

namespace sd_bus_support {

namespace {

constexpr const char* daemon_name = "org.freedesktop.DBus";
constexpr const char* daemon_path = "/org/freedesktop/DBus";

bool comes_from(sd_bus_message* message, std::string_view sender) {
  const char* const actual = sd_bus_message_get_sender(message);
  return actual && actual == sender;
}

}  // namespace

std::expected<std::unique_ptr<OwnerMatch>, int> OwnerMatch::add(sd_bus* bus, const Signal& signal, Handler handler) {
  std::unique_ptr<OwnerMatch> match(new OwnerMatch(signal.sender, std::move(handler)));
  // The changes first, so that none falls between the question and its answer.
  const std::string changes =
      fmt::format("type='signal',sender='{0}',path='{1}',interface='{0}',member='NameOwnerChanged',arg0='{2}'",
                  daemon_name, daemon_path, signal.sender);
  int result = sd_bus_add_match(bus, base::out(match->owner_changes_), changes.c_str(),
                                message_handler<&OwnerMatch::on_owner_changed>, match.get());
  if (result < 0) return std::unexpected(result);

  ErrorOut error;
  Message reply;
  const char* owner = "";
  result = sd_bus_call_method(bus, daemon_name, daemon_path, daemon_name, "GetNameOwner", error, base::out(reply), "s",
                              signal.sender);
  if (result >= 0) result = sd_bus_message_read(reply.get(), "s", &owner);
  if (result < 0 && std::string_view(error.name()) != SD_BUS_ERROR_NAME_HAS_NO_OWNER) return std::unexpected(result);
  match->owner_ = owner;

  result = sd_bus_match_signal(bus, base::out(match->signals_), signal.sender, signal.path, signal.interface,
                               signal.member, message_handler<&OwnerMatch::on_signal>, match.get());
  if (result < 0) return std::unexpected(result);
  return match;
}

int OwnerMatch::on_owner_changed(sd_bus_message* message) {
  const char *name, *former, *owner;
  if (!comes_from(message, daemon_name) || sd_bus_message_read(message, "sss", &name, &former, &owner) <= 0 ||
      name != name_)
    return 0;
  owner_ = owner;
  had_owner_ |= *former != '\0';
  if (had_owner_ && *owner && replaced_) replaced_();
  return 0;
}

int OwnerMatch::on_signal(sd_bus_message* message) {
  if (comes_from(message, owner_)) handler_(message);
  return 0;
}

}  // namespace sd_bus_support
