#include "http/route.h"
#include "http/tests/staying_caller.h"
#include "http/uri.h"
#include "support.h"

namespace http::tests {

namespace {

using audio_common::ApiError;
using audio_common::ApiErrorKind;

Handler names(std::string name) {
  return [name](Request& request) -> Task<Reply> {
    std::string text = name;
    for (const auto parameter : request.parameters) text.append(" ").append(parameter);
    co_return json_response(text);
  };
}

Handler refuses(Refusal refusal) {
  return [refusal](Request&) -> Task<Reply> { co_return std::unexpected(refusal); };
}

ApiError error(std::string message, ApiErrorKind kind) { return {kind, "Reason", std::move(message), {}}; }

struct Case {
  std::string method, path;
  unsigned status;
  std::string text;  // part of the body
};

void check(const std::vector<Route>& routes, const std::vector<Case>& cases) {
  Loop loop;
  for (const Case& c : cases) {
    TextBody body("");
    Request request{.method = c.method, .path = c.path, .body = body, .caller = staying_caller};
    const auto ask = [&]() -> Task<> {
      const Response response = co_await answer(routes, request);
      EXPECT_EQ(response.status, c.status) << c.method << " " << c.path;
      const auto& text = std::get<std::string>(response.body);
      if (c.text.empty())
        EXPECT_EQ(text, "") << c.method << " " << c.path;
      else
        EXPECT_NE(text.find(c.text), std::string::npos) << c.method << " " << c.path << ": " << text;
    };
    loop.run(ask());
  }
}

}  // namespace

TEST(Routes, ThePathDecidesFirst) {
  const std::vector<Route> routes = {
      {"GET", "configuration/**", names("get")},
      {"PUT", "configuration/**", names("put")},
      {"GET", "compute/schedules/{}/date/{}/events", names("events")},
      {"POST", "center/v1", names("center")},
  };
  check(routes, {
                    {"GET", "/configuration", 200, "get "},
                    {"GET", "/configuration/", 200, "get "},
                    {"GET", "/configuration//x/", 200, "get /x/"},
                    {"PUT", "/configuration/a/b", 200, "put a/b"},
                    {"GET", "configuration", 404, ""},
                    {"GET", "/configurations", 404, ""},
                    {"GET", "/Configuration", 404, ""},
                    {"POST", "/configuration", 405, "HTTP method not allowed"},
                    {"GET", "/compute/schedules/s1,s2/date/today/events/", 200, "events s1,s2 today"},
                    {"GET", "/compute/schedules/a%2Fb/date/today/events", 200, "events a%2Fb today"},
                    {"GET", "/compute/schedules//date/today/events", 404, ""},
                    {"GET", "/compute/schedules/s/date/today/events/more", 404, ""},
                    {"GET", "/compute/schedules/s/date/today/events//", 404, ""},
                    {"GET", "/center/v1", 405, "HTTP method not allowed"},
                });
}

TEST(Routes, AMethodThatIsCheckedFirstIsNamedForEveryPath) {
  check({{"PUT", "streams", names("put"), First::method}},
        {{"GET", "/elsewhere", 405, "HTTP method not allowed"}, {"PUT", "/elsewhere", 404, ""}});
}

TEST(Routes, TheErrorThatTellsMostIsAnswered) {
  const std::vector<Route> routes = {
      {"GET", "ws/**", refuses({Rejection::Kind::missing_header, "upgrade"})},
      {"GET", "**", refuses(Refusal::general(error("no such type", ApiErrorKind::InvalidResourcePath)))},
      {"GET", "secret", refuses(Rejection::Kind::file_permission)},
      {"GET", "tracks/{}", refuses(error("no such track", ApiErrorKind::ResourceIdNotFound))},
      {"POST", "execute", refuses({Rejection::Kind::body_deserialize, "EOF"})},
      {"POST", "execute", refuses(Rejection::Kind::unsupported_media_type)},
  };
  check(routes, {
                    {"GET", "/tracks/1", 404, "no such track"},
                    {"GET", "/elsewhere", 404, "no such type"},
                    {"GET", "/ws", 404, "no such type"},
                    {"GET", "/secret", 403, "file perimission error"},
                    {"POST", "/execute", 415, "The request's content-type is not supported"},
                    {"POST", "/elsewhere", 405, "HTTP method not allowed"},
                });
}

TEST(Body, IsReadWholeOnceAndUnderItsCap) {
  Loop loop;
  const auto read = [&]() -> Task<> {
    const std::string text(300'000, 'x');
    TextBody body(text, 777);
    const auto whole = co_await body.read_all(text.size());
    EXPECT_EQ(whole.value(), text);
    const auto again = co_await body.read_all();
    EXPECT_EQ(status(again.error()), 500);
    TextBody larger(text, 777);
    const auto refused = co_await larger.read_all(text.size() - 1);
    EXPECT_EQ(status(refused.error()), 413);
  };
  loop.run(read());
}

TEST(Body, JsonNeedsItsMediaTypeOrNone) {
  const std::pair<std::string, unsigned> cases[] = {
      {"", 200},           {"application/json", 200},
      {"text/plain", 415}, {"Application/JSON; charset=utf-8", 200},
      {"json", 415},       {"application/merge-patch+json", 415},
  };
  Loop loop;
  for (const auto& [type, wanted] : cases) {
    TextBody body("{}");
    Request request{.method = "PUT", .path = "/", .body = body, .caller = staying_caller};
    if (!type.empty()) request.headers.add("Content-Type", type);
    const auto read = [&]() -> Task<> {
      const auto text = co_await read_json_text(request);
      EXPECT_EQ(text ? 200 : status(text.error()), wanted) << type;
    };
    loop.run(read());
  }
}

TEST(Headers, ParametersAsBrowsersSendThem) {
  const std::string value = R"(form-data; name="a;b"; FileName="say \"hi\" C:\music\x.mp3"; filename*=UTF-8''a%20b)";
  EXPECT_EQ(header_parameter(value, "name"), "a;b");
  EXPECT_EQ(header_parameter(value, "filename"), R"(say "hi" C:\music\x.mp3)");
  EXPECT_EQ(header_parameter(value, "filename*"), "UTF-8''a%20b");
  EXPECT_EQ(header_parameter(value, "form-data"), std::nullopt);
  EXPECT_EQ(header_parameter("form-data", "name"), std::nullopt);
}

TEST(Uri, EncodesAllButLettersAndDigits) { EXPECT_EQ(percent_encode("my söng.mp3"), "my%20s%C3%B6ng%2Emp3"); }

}  // namespace http::tests
