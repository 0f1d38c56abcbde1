#include "dovedez/zidid/zidid.h"

#include <cstring>
#include <pwd.h>
#include <unistd.h>
#include <zuzuveva2.h>

#include "base/text.h"
#include "json/utf8.h"

namespace dovedez::zidid {

namespace {

using Kind = ZididError::Kind;

constexpr bus_binding::PeerMethod get_connection_unix_user{bus_binding::bus_daemon, "GetConnectionUnixUser", "s", "u"};
constexpr std::size_t largest_user_entry = 1 << 20;

bool library_in_use = false;

std::string_view message_of(const dorur2_error& error) {
  const std::string_view text(error.message, ::strnlen(error.message, sizeof error.message));
  return json::is_utf8(text) ? text : "unknown";
}

std::optional<std::string> user_name(uid_t id) {
  const long suggested = ::sysconf(_SC_GETPW_R_SIZE_MAX);
  std::string texts(suggested > 0 ? suggested : 16384, '\0');
  for (;;) {
    passwd entry, *found = nullptr;
    const int error = ::getpwuid_r(id, &entry, texts.data(), texts.size(), &found);
    if (found) return found->pw_name;
    if (error != ERANGE || texts.size() >= largest_user_entry) return std::nullopt;
    texts.resize(std::min(2 * texts.size(), largest_user_entry));
  }
}

std::expected<void, ZididError> check_user(uid_t id, const std::string& action) {
  const auto name = user_name(id);
  if (!name) return std::unexpected(ZididError{Kind::UnknownUser});
  dorur2_error error{};
  if (dorur2_check_username(name->c_str(), action.c_str(), &error)) return {};
  if (error.code == DORUR2_UNKNOWN_USER || error.code == DORUR2_NOT_ALLOWED)
    return std::unexpected(ZididError{Kind::NotAuthorized});
  return std::unexpected(ZididError{Kind::LibraryError, fmt::format("LibraryError {{ code: {}, msg: {} }}", error.code,
                                                                    base::quoted(message_of(error)))});
}

}  // namespace

Zidid::Zidid(bus_binding::Connection& connection) : connection_(connection) {
  if (std::exchange(library_in_use, true)) stop("zidid is initialized already");
  dorur2_error error{};
  if (!dorur2_init(&error)) stop(fmt::format("dorur2_init failed with code {}: '{}'", error.code, message_of(error)));
}

Zidid::~Zidid() {
  dorur2_release();
  library_in_use = false;
}

Task<std::expected<void, ZididError>> Zidid::check_sender(const char* sender, std::string action) {
  const auto reply = co_await connection_.call(get_connection_unix_user, sender);
  std::uint32_t user;
  if (reply && sd_bus_message_read(reply->get(), "u", &user) > 0) co_return check_user(user, action);
  const bus_binding::Error error = reply ? bus_binding::Error::of(-EBADMSG) : reply.error();
  co_return std::unexpected(ZididError{Kind::BusError, fmt::format("BusError({})", error.text())});
}

Task<bus_binding::Result<>> Zidid::authorize(const char* sender, std::string action, std::string_view log_target) {
  if (sender) {
    const auto checked = co_await check_sender(sender, std::move(action));
    if (checked) co_return bus_binding::Result<>();
    if (checked.error().kind == Kind::BusError || checked.error().kind == Kind::LibraryError)
      log::error(log_target, "Error encountered when authorizing dbus sender: {}", checked.error().debug_text);
  } else {
    log::warn(log_target, "Cannot authorize dbus call without a unique sender name");
  }
  co_return bus_binding::failure(SD_BUS_ERROR_ACCESS_DENIED, "sender not authorized to perform action");
}

bus_binding::Guard Zidid::guard(const char* interface, std::string_view log_target) {
  return [this, interface, log_target](const char* sender, const char* member) {
    return authorize(sender, fmt::format("{}.{}", interface, member), log_target);
  };
}

Zidid& init(bus_binding::Connection& connection) { return connection.runtime().make<Zidid>(connection); }

}  // namespace dovedez::zidid
