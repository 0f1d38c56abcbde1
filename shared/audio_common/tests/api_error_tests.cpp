#include <gtest/gtest.h>

#include "audio_common/api_error.h"
#include "audio_common/rejection.h"

namespace audio_common {
namespace {

struct Settings {
  std::uint32_t port;
};
constexpr auto describe(json::As<Settings>) {
  return json::record("Settings", json::closed, json::member("port", &Settings::port));
}

TEST(ApiError, ClassifiesWhatTheJsonReaderSays) {
  struct Case {
    std::string_view body, kind, reason;
    int json_rpc_code;
  };
  const Case cases[] = {
      {R"({"port" 1})", "InvalidJson", "InvalidSyntax", -32700},
      {R"({"port":)", "InvalidJson", "EarlyEndOfInput", -32700},
      {R"({"port":"unknown field"})", "InvalidParameters", "InvalidType", -32602},
      {R"({"missing field":1})", "InvalidParameters", "UnknownField", -32602},
      {"{}", "InvalidParameters", "MissingField", -32602},
      {R"({"port":-1})", "InvalidParameters", "Other", -32602},
  };
  for (const Case& c : cases) {
    const ApiError error = parse_error(json::read<Settings>(c.body).error());
    EXPECT_EQ(*json::value(error.domain).string(), c.kind) << c.body;
    EXPECT_EQ(error.reason, c.reason) << c.body;
    EXPECT_EQ(codes(error.domain).json_rpc_code, c.json_rpc_code);
    EXPECT_EQ(codes(error.domain).http_status, 400u);
  }
}

TEST(ApiError, HasTwoBodies) {
  const ApiError error = resource_id_not_found_error("a", "players");
  const std::string entry =
      R"({"domain":"ResourceIdNotFound","message":"The resource a of type players does not exist in the database.",)"
      R"("nonexistingId":"a","reason":"ExistingIdRequired","resource":"players"})";
  EXPECT_EQ(http_error_body(error), R"({"code":404,"errors":[)" + entry + "]}");
  EXPECT_EQ(json::compact(json_rpc_error(error)),
            R"({"code":-32602,"errors":[)" + entry + R"(],"message":"Invalid params"})");
  EXPECT_EQ(
      json::compact(json_rpc_error({ApiErrorKind::InvalidState, "R", "m", {}})),
      R"({"code":409,"errors":[{"domain":"InvalidState","message":"m","reason":"R"}],"message":"Invalid state"})");
  EXPECT_EQ(debug_text(not_subscribed_error()),
            "GoogleJsonSuberror { domain: InvalidParameters, reason: \"NotSubscribed\", "
            "message: \"You do not have an existing subscription.\", extra: {} }");
  EXPECT_EQ(integer_out_of_range_error("minutes", 4294967295, 0, 10).message,
            "Out of range minutes. Value 4294967295 is not in interval [0, 10]");
}

TEST(Rejection, TheMostTellingOneIsAnswered) {
  EXPECT_TRUE(goes_before(405, 404));
  EXPECT_FALSE(goes_before(404, 405));
  EXPECT_TRUE(goes_before(400, 405));
  EXPECT_TRUE(goes_before(415, 400));
  EXPECT_FALSE(goes_before(400, 400));
  EXPECT_EQ((Rejection{Rejection::Kind::missing_header, "accept"}.body()), "Missing request header \"accept\"");
  EXPECT_EQ((Rejection{Rejection::Kind::unhandled, "x"}.status()), 500u);
}

}  // namespace
}  // namespace audio_common
