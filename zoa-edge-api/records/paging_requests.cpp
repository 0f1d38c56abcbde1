#include "zoa-edge-api/records/paging_requests.h"

#include <fmt/format.h>

namespace zoa_edge_api {

std::expected<DeviceIdOrAuto, std::string> parse_device_id_or_auto(std::string_view text) {
  if (text == "auto") return DeviceIdOrAuto{};
  if (const auto id = audio_common::parse_uuid(text)) return DeviceIdOrAuto{*id};
  return std::unexpected(fmt::format("Invalid device id format: {}. Expected UUID or \"auto\"", text));
}

PagingSourceType PagingSourceCreateTypeProperties::type() const {
  return std::visit([](const auto& options) { return options.type; }, *this);
}

const CreateOptions& PagingSourceCreateTypeProperties::options() const {
  return std::visit([](const CreateOptions& options) -> const CreateOptions& { return options; }, *this);
}

std::optional<Uuid> PagingSourceCreateTypeProperties::device_id() const {
  switch (type()) {
    case PagingSourceType::ExternalRtp:
      return std::nullopt;
    case PagingSourceType::QuirnPaging:
    case PagingSourceType::SipPaging:
      return options().device_or_auto.id;
    default:
      return options().named_device;
  }
}

}  // namespace zoa_edge_api
