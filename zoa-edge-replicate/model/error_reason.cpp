#include "zoa-edge-replicate/model/error_reason.h"

#include "jansson_support/jansson_support.h"

namespace zoa_edge_replicate::model {

namespace {

int code_of(ErrorReason kind) {
  switch (kind) {
    case ErrorReason::InvalidJSON:
      return 2101;
    case ErrorReason::InvalidMultipart:
      return 2107;
    case ErrorReason::NotLeaderDevice:
    case ErrorReason::InvalidStateTransaction:
    case ErrorReason::MixDeskHasOtherOwner:
      return 2108;
    default:
      return 1100;
  }
}

}  // namespace

std::string error_str(ErrorReason kind, const std::string& message) {
  using namespace jansson_support;
  return dump(object("error", object("code", code_of(kind), "message", message)).get(), JSON_INDENT(2));
}

}  // namespace zoa_edge_replicate::model
