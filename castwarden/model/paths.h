// Both files come with the installation; the daemon never makes them.
#pragma once

namespace castwarden {

inline constexpr const char* configuration_path = "/etc/vereviz/castwarden/CastWardenConfig.json";
inline constexpr const char* audit_log_path = "/etc/vereviz/castwarden/AuditLog.json";

}  // namespace castwarden
