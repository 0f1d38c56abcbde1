#include "zoa-edge-api/api_clients/rpc/sip/sip_options.h"

#include <algorithm>
#include <array>
#include <charconv>

#include "audio_common/logging.h"

namespace zoa_edge_api::sip {

namespace {

namespace log = audio_common::log;

constexpr std::string_view target = "zoa_dezu_api::resource_impls::paging_source::sip";
constexpr std::array<std::string_view, 3> directions{"sendrecv", "recvonly", "sendonly"};

std::string print(SipAudioDirection direction) { return std::string(directions[std::to_underlying(direction)]); }
std::string print(std::integral auto value) { return fmt::to_string(value); }

Result<> unparsable(std::string_view name, std::string_view why) {
  log::error(target, "Attribute parsing failed: {}", why);
  return internal_error("Could not parse {} attribute value in SIP configuration", name);
}

Result<> parse(const Attribute& attribute, SipAudioDirection& direction) {
  const auto found = std::ranges::find(directions, attribute.value);
  if (found == directions.end()) {
    log::error(target, "Attribute tranformation failed: Could not convert AudioDirection attribute to enum");
    return internal_error("Could not convert AudioDirection attribute value in SIP configuration");
  }
  direction = static_cast<SipAudioDirection>(found - directions.begin());
  return {};
}

Result<> parse(const Attribute& attribute, bool& flag) {
  flag = attribute.value == "true";
  if (flag || attribute.value == "false") return {};
  return unparsable(attribute.name, "provided string was not `true` or `false`");
}

Result<> parse(const Attribute& attribute, std::unsigned_integral auto& number) {
  const char* const end = attribute.value.data() + attribute.value.size();
  const auto [stop, error] = std::from_chars(attribute.value.data(), end, number);
  if (error == std::errc() && stop == end) return {};
  return unparsable(attribute.name, error == std::errc::result_out_of_range ? "number too large" : "not a number");
}

struct AttributeOption {
  std::string_view name;
  int place_in_new_list;
  std::optional<std::string> (*value)(const SipAttributeOptions&);
  Result<> (*read)(const Attribute&, SipAttributeOptions&);
};

template <auto member>
constexpr AttributeOption option(std::string_view name, int place_in_new_list) {
  return {name, place_in_new_list,
          [](const SipAttributeOptions& options) {
            return options.*member ? std::optional(print(*(options.*member))) : std::nullopt;
          },
          [](const Attribute& attribute, SipAttributeOptions& options) {
            return parse(attribute, (options.*member).emplace());
          }};
}

// In the order in which they are appended to a list that is there.
constexpr std::array attribute_options{
    option<&SipAttributeOptions::max_call_duration>("MaxCallDuration", 1),
    option<&SipAttributeOptions::audio_direction>("AudioDirection", 0),
    option<&SipAttributeOptions::dtmf_payload_type>("TelephoneEventPayloadType", 2),
    option<&SipAttributeOptions::disable_contact_rewrite>("DisableContactRewrite", 5),
    option<&SipAttributeOptions::disable_via_rewrite>("DisableViaRewrite", 4),
    option<&SipAttributeOptions::disable_tcp_switch>("DisableTCPSwitch", 6),
    option<&SipAttributeOptions::registration_interval>("RegistrationInterval", 3),
};

const AttributeOption* option_of(const Attribute& attribute) {
  const auto found = std::ranges::find(attribute_options, attribute.name, &AttributeOption::name);
  return found == attribute_options.end() ? nullptr : &*found;
}

}  // namespace

void set_attribute(std::vector<Attribute>& attributes, std::string_view name, std::string value) {
  const auto found = std::ranges::find(attributes, name, &Attribute::name);
  if (found == attributes.end()) return attributes.push_back({std::string(name), std::move(value)});
  found->value = std::move(value);
}

void sip_options_to_attributes(SipConfiguration& configuration, const SipConfigurationUpdateProperties& options) {
  take_if_given(configuration.answering_timeout, options.incoming_call_timeout);
  take_if_given(configuration.sip_port, options.sip_port);
  take_if_given(configuration.sip_tls_port, options.sips_port);
  take_if_given(configuration.ice_enabled, options.ice_enabled);
  take_if_given(configuration.turn_enabled, options.turn_enabled);
  take_if_given(configuration.stun_enabled, options.stun_enabled);
  take_if_given(configuration.rtp_start_port, options.rtp_start_port);
  if (options.turn_servers) {
    configuration.turn_servers.clear();
    for (const TurnServer& turn : *options.turn_servers) {
      configuration.turn_servers.push_back({turn.server, turn.username, turn.password});
    }
  }
  if (options.stun_servers) {
    configuration.stun_servers.clear();
    for (const std::string& server : *options.stun_servers) configuration.stun_servers.push_back({server});
  }
  for (const AttributeOption& option : attribute_options) {
    if (auto value = option.value(options)) set_attribute(configuration.attributes, option.name, std::move(*value));
  }
}

void sip_options_to_new_attributes(SipConfiguration& configuration, const SipConfigurationUpdateProperties& options) {
  configuration.attributes.clear();
  sip_options_to_attributes(configuration, options);
  std::ranges::sort(configuration.attributes, {}, [](const Attribute& a) { return option_of(a)->place_in_new_list; });
}

Result<SipOptionsReadProperties> read_sip_options(const SipConfiguration& configuration) {
  SipOptionsReadProperties options{.sip_enabled = configuration.sip_enabled,
                                   .allow_incoming_calls = configuration.allow_incoming_calls,
                                   .outgoing_call_timeout = configuration.calling_timeout,
                                   .incoming_call_timeout = configuration.answering_timeout,
                                   .sip_port = configuration.sip_port,
                                   .sips_port = configuration.sip_tls_port,
                                   .rtp_start_port = configuration.rtp_start_port,
                                   .ice_enabled = configuration.ice_enabled,
                                   .turn_enabled = configuration.turn_enabled,
                                   .stun_enabled = configuration.stun_enabled};
  for (const SipApiTurnServer& turn : configuration.turn_servers) {
    options.turn_servers.push_back({{turn.server, turn.username}});
  }
  for (const StunServer& stun : configuration.stun_servers) options.stun_servers.push_back(stun.server);
  for (const Attribute& attribute : configuration.attributes) {
    const AttributeOption* const option = option_of(attribute);
    if (!option) continue;
    if (const auto read = option->read(attribute, options); !read) return passed_on(read);
  }
  return options;
}

}  // namespace zoa_edge_api::sip
