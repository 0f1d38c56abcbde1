#include "castwarden/model/configuration.h"

#include <algorithm>
#include <utility>

#include "glib_support/log.h"

namespace castwarden {

using glib_support::log_error, glib_support::log_warning;

namespace {

constexpr const char* no_internal_sources = "Not allowed to add internal sources";

bool is_sip(const SourceConfig& source) { return source.internal() && source.id.starts_with(sip_family.name); }

auto* first(auto& sources, auto wanted) {
  const auto found = std::ranges::find_if(sources, wanted);
  return found == sources.end() ? nullptr : &*found;
}

}  // namespace

SourceConfig* Configuration::find_exactly(std::string_view id) {
  return first(sources, [&](const SourceConfig& source) { return source.id == id; });
}

const SourceConfig* Configuration::find_source(std::string_view id) const {
  if (const auto* exact = first(sources, [&](const SourceConfig& source) { return source.id == id; })) return exact;
  return first(sources, [&](const SourceConfig& source) { return source.public_id() == id; });
}

const SourceConfig* Configuration::first_of(const Family& family) const {
  return first(sources, [&](const SourceConfig& source) { return source.id.starts_with(family.name); });
}

std::vector<const SourceConfig*> Configuration::by_prio() const {
  std::vector<const SourceConfig*> ranked;
  for (const SourceConfig& source : sources) ranked.push_back(&source);
  std::ranges::stable_sort(ranked, {}, &SourceConfig::prio);
  return ranked;
}

bool Configuration::validate() const {
  if (sources.size() > most_sources) {
    log_error("Invalid configuration: Too many sources");
    return false;
  }
  return std::ranges::all_of(sources, [](const SourceConfig& source) {
    const Checked<> valid = validate_source(source);
    if (!valid) log_error("Invalid source '{}': {}", source.id, valid.error().message);
    return valid.has_value();
  });
}

void Configuration::put_in_order() {
  for (SourceConfig& source : sources)
    if (source.id.empty() || find_exactly(source.id) != &source) source.id = new_id();
  int prio = 0;
  for (const SourceConfig* const source : by_prio())
    if (source->prio != 0) find_exactly(source->id)->prio = ++prio;  // a missing one is for the validation to name
}

std::string Configuration::new_id() {
  for (gint64 now = g_get_real_time();; ++now) {
    std::string id = fmt::format("Source-{}-{}", now / G_USEC_PER_SEC, now % G_USEC_PER_SEC);
    if (!find_exactly(id)) return id;
  }
}

void Configuration::shift_prios(int from, int by) {
  for (SourceConfig& source : sources)
    if (source.prio >= from) source.prio += by;
  // A source that is appended comes behind SIP's, also while that one is away.
  const bool appends = by > 0 && from > int(sources.size());
  if (sip_prio >= from && !appends) sip_prio += by;
}

Checked<> Configuration::check_duplicates(const SourceConfig& candidate) const {
  for (const SourceConfig& other : sources) {
    if (other.id == candidate.id) continue;
    if (other.label == candidate.label) return refuse("Duplicate source - Label");
    if (other.ip_address == candidate.ip_address && other.port == candidate.port)
      return refuse("Duplicate source - IP address & port");
    if (std::abs(other.port - candidate.port) <= 1)
      return refuse(
          "Port is already used. Please note that, due to RTCP, all sources use both the specified port and port +1.");
  }
  return {};
}

Checked<SourceConfig> Configuration::add_source(SourceConfig candidate) {
  const int last = sources.size() + 1;
  if (candidate.prio < 1 || candidate.prio > last) candidate.prio = last;
  if (last > most_sources) return refuse("Maximum number of sources reached");
  if (candidate.internal()) return refuse(no_internal_sources);
  Checked<> checked = validate_source(candidate);
  candidate.id = new_id();  // before the comparison, which passes over a source of the same id
  if (checked) checked = check_duplicates(candidate);
  if (!checked) return std::unexpected(checked.error());
  shift_prios(candidate.prio, +1);
  return sources.emplace_back(std::move(candidate));
}

void Configuration::erase(const SourceConfig& source) {
  if (is_sip(source)) sip_prio = source.prio;
  shift_prios(source.prio + 1, -1);
  sources.erase(sources.begin() + (&source - sources.data()));
}

Checked<> Configuration::remove_source(std::string_view id) {
  const SourceConfig* const source = find_exactly(id);
  if (!source) return refuse(Refusal::NoSuchSource);
  if (source->internal()) return refuse("Internal sources can't be removed");
  erase(*source);
  return {};
}

Checked<> Configuration::replace(SourceConfig& source, SourceConfig changed) {
  const Checked<> checked = check_duplicates(changed);
  if (checked) source = std::move(changed);
  return checked;
}

Checked<> Configuration::set_label(SourceConfig& source, std::string label) {
  if (const Checked<> checked = check_label(label); !checked) return checked;
  SourceConfig changed = source;
  changed.label = std::move(label);
  return replace(source, std::move(changed));
}

Checked<> Configuration::set_ip_address(SourceConfig& source, std::string address) {
  if (const Checked<> checked = check_ip_address(source, address); !checked) return checked;
  SourceConfig changed = source;
  changed.ip_address = std::move(address);
  return replace(source, std::move(changed));
}

Checked<> Configuration::set_port(SourceConfig& source, std::int64_t port) {
  if (const Checked<> checked = check_port(source, port); !checked) return checked;
  SourceConfig changed = source;
  changed.port = port;
  return replace(source, std::move(changed));
}

Checked<> Configuration::set_prio(SourceConfig& source, std::int64_t prio) {
  if (const Checked<> checked = check_prio(prio); !checked) return checked;
  shift_prios(source.prio + 1, -1);
  shift_prios(prio, +1);
  source.prio = std::min<int>(prio, sources.size());
  return {};
}

Checked<> Configuration::set_srtp_key(SourceConfig& source, std::string key) {
  const Checked<> checked = check_srtp_key(key);
  if (checked) source.srtp_key = std::move(key);
  return checked;
}

Checked<> Configuration::set_type(SourceConfig& source, SourceType type) {
  if (type == SourceType::Internal) return refuse(no_internal_sources);
  source.type = type;
  return {};
}

Checked<> Configuration::set_latency_profile(SourceConfig& source, LatencyProfile profile) {
  source.latency_profile = profile;
  return {};
}

void Configuration::add_internal_source(const std::string& id, const Family& family) {
  if (sources.size() >= most_sources) return log_warning("Failed to add source: Too many sources, ignore");
  if (id.size() > longest_id) return log_warning("Failed to add source: Source ID too long");
  int prio = sources.size() + 1;
  // A stream may be announced before the end of the one that it replaces.
  if (const SourceConfig* const other = first_of(family))
    prio = other->prio + 1;
  else if (family.name == sip_family.name && sip_prio != 0)
    prio = std::min(prio, std::exchange(sip_prio, 0));
  shift_prios(prio, +1);
  sources.push_back({.type = SourceType::Internal,
                     .id = id,
                     .port = family.port,
                     .latency_profile = LatencyProfile::Low,
                     .prio = prio});
}

void Configuration::sync_internal_sources(std::span<const std::string> stream_ids) {
  if (stream_ids.empty()) return;
  const auto without_stream = [&](const Family& family) {
    return first(sources, [&](const SourceConfig& source) {
      return source.internal() && source.id.starts_with(family.name) && std::ranges::count(stream_ids, source.id) == 0;
    });
  };
  for (const std::string& id : stream_ids) {
    for (const Family& family : families) {
      if (!id.starts_with(family.name) || find_exactly(id)) continue;
      // The service numbers a family's streams anew at times. The source of one that has gone then goes on with the
      // next.
      if (SourceConfig* const left = without_stream(family))
        left->id = id;
      else
        add_internal_source(id, family);
    }
  }
  const auto lets_go = [&](const Family& family) {
    return family.name == sip_family.name ||
           std::ranges::any_of(stream_ids, [&](const std::string& id) { return id.starts_with(family.name); });
  };
  for (const Family& family : families)
    while (const SourceConfig* const left = lets_go(family) ? without_stream(family) : nullptr) erase(*left);
}

void Configuration::remove_sip_source(std::string_view stream_id) {
  const SourceConfig* const source = find_exactly(stream_id);
  if (source && is_sip(*source)) erase(*source);
}

}  // namespace castwarden
