#include "audio_common/rejection.h"

#include <string_view>

#include "base/text.h"

namespace audio_common {

namespace {

struct Answer {
  unsigned status;
  std::string_view text;
  enum class Detail { none, plain, in_quotes } detail = Detail::none;
};
constexpr Answer answers[] = {
    {404, ""},
    {405, "HTTP method not allowed"},
    {400, "Invalid request header ", Answer::Detail::in_quotes},
    {400, "Missing request header ", Answer::Detail::in_quotes},
    {400, "Missing request cookie ", Answer::Detail::in_quotes},
    {400, "Invalid query string"},
    {411, "A content-length header is required"},
    {413, "The request payload is too large"},
    {415, "The request's content-type is not supported"},
    {500, "file open error"},
    {403, "file perimission error"},
    {400, "Request body read error: ", Answer::Detail::plain},
    {400, "Request body deserialize error: ", Answer::Detail::plain},
    {403, "CORS request forbidden: ", Answer::Detail::plain},
    {400, "Connection header did not include 'upgrade'"},
    {500, "Missing request extension"},
    {500, "Request body consumed multiple times"},
    {500, "Unhandled rejection: ", Answer::Detail::plain},
};

}  // namespace

unsigned Rejection::status() const { return answers[int(kind)].status; }

std::string Rejection::body() const {
  const Answer& answer = answers[int(kind)];
  std::string body(answer.text);
  if (answer.detail == Answer::Detail::plain) body += detail;
  if (answer.detail == Answer::Detail::in_quotes) body += base::quoted(detail);
  return body;
}

bool goes_before(unsigned second_status, unsigned first_status) {
  for (const unsigned says_little : {404u, 405u}) {
    if (first_status == says_little) return second_status != says_little;
    if (second_status == says_little) return false;
  }
  return second_status > first_status;
}

}  // namespace audio_common
