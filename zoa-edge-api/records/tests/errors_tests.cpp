#include <gtest/gtest.h>

#include "json/json.h"
#include "zoa-edge-api/records/errors.h"

namespace zoa_edge_api {
namespace {

TEST(Errors, AnOperationalErrorHoldsItselfAndItsCauses) {
  using Kind = OperationalApiErrorKind;
  const ResponseError error = OperationalApiError{Kind::MethodNotAllowed, "No.", {{Kind::InvalidPayload, "Why."}}};
  EXPECT_EQ(error.body(), R"({
  "code": 405,
  "message": "No.",
  "errors": [
    {
      "reason": "MethodNotAllowed",
      "message": "No.",
      "errors": [
        {
          "reason": "InvalidPayload",
          "message": "Why.",
          "errors": []
        }
      ]
    }
  ]
})");
}

TEST(Errors, ACallsErrorIsAnsweredWithItsKindAndText) {
  const CallServiceError late{ErrorKind::TimeOut, "late"}, broken{ErrorKind::InternalError, "broken"};
  const std::tuple<CallServiceError, unsigned, std::string> cases[] = {
      {late, 408, R"({"code":"TimeOut","message":"late"})"},
      {{ErrorKind::DatabaseEntryNotFound, "t"},
       404,
       R"({"code":"DatabaseEntryNotFound","message":"Entry not found: t"})"},
      {{ErrorKind::ProxyCgiError, "a\xff"}, 500, "{\"code\":\"ProxyCgiError\",\"message\":\"a\uFFFD\"}"},
      {{ErrorKind::SubsequentError, "", {late, broken}},
       500,
       R"({"errors":[{"code":"InternalError","message":"broken"}],"origin":{"code":"TimeOut","message":"late"}})"},
  };
  for (const auto& [error, status, body] : cases) {
    EXPECT_EQ(ResponseError(error).status(), status);
    EXPECT_EQ(json::compact(json::read<json::Value>(ResponseError(error).body()).value()), body);
  }
}

}  // namespace
}  // namespace zoa_edge_api
