// All that the daemon keeps between runs, and the ways to change its list. A plain value that knows no bus and no file.
// Ids are unique, and the prios are exactly 1 to the number of sources. A refused change changes nothing.
#pragma once

#include <span>
#include <vector>

#include "castwarden/model/source.h"

namespace castwarden {

// The device's own sounds: a send stream whose id begins with the name is an Internal source on that local port.
struct Family {
  std::string_view name;
  int port;
};
inline constexpr Family sip_family{"SIP", 5000};
inline constexpr Family families[]{sip_family, {"QUIRNAudio", 5002}, {"QUIRNMediaClip", 5004}, {"QUIRNSiren", 5006}};

struct Configuration {
  bool enabled = false;
  std::optional<MulticastCodec> audio_codec;  // only kept and served
  std::optional<ClockType> clock_type;
  std::vector<SourceConfig> sources;  // in the file's order; new ones come last
  int sip_prio = 0;                   // that SIP's source had, and takes again when it comes back; 0: none yet

  SourceConfig* find_exactly(std::string_view id);
  // By its exact id, else an Internal source by its public id.
  const SourceConfig* find_source(std::string_view id) const;
  const SourceConfig* first_of(const Family& family) const;
  std::vector<const SourceConfig*> by_prio() const;

  // Logs what is wrong.
  bool validate() const;
  // Gives a list that somebody wrote by hand the ids and prios that it must have.
  void put_in_order();

  // The stored source, with its new id.
  Checked<SourceConfig> add_source(SourceConfig candidate);
  Checked<> remove_source(std::string_view id);

  // `source` is one of this list.
  Checked<> set_label(SourceConfig& source, std::string label);
  Checked<> set_ip_address(SourceConfig& source, std::string address);
  Checked<> set_port(SourceConfig& source, std::int64_t port);
  Checked<> set_prio(SourceConfig& source, std::int64_t prio);
  Checked<> set_srtp_key(SourceConfig& source, std::string key);
  Checked<> set_type(SourceConfig& source, SourceType type);
  Checked<> set_latency_profile(SourceConfig& source, LatencyProfile profile);

  // Each of the routing service's send streams that has a family has an Internal source then. Those that streams
  // left behind go when their family has another stream; SIP's always goes.
  void sync_internal_sources(std::span<const std::string> stream_ids);
  // That stream's, unless it has gone on with another.
  void remove_sip_source(std::string_view stream_id);

 private:
  Checked<> check_duplicates(const SourceConfig& candidate) const;
  Checked<> replace(SourceConfig& source, SourceConfig changed);
  void add_internal_source(const std::string& id, const Family& family);
  void erase(const SourceConfig& source);
  void shift_prios(int from, int by);
  std::string new_id();
};

}  // namespace castwarden
