#include "http/multipart.h"
#include "support.h"

namespace http::tests {

namespace {

// The parts as "name=content" in brackets, then the error if there is one.
std::string parts(const std::string& text, std::size_t step) {
  std::string result;
  TextBody body(text, step);
  Loop loop;
  const auto read = [&]() -> Task<> {
    MultipartReader reader(body, "XX");
    for (;;) {
      const auto part = co_await reader.next_part();
      if (!part) {
        result += part.error();
        co_return;
      }
      if (!*part) co_return;
      result += "[" + header_parameter((*part)->find("content-disposition").value_or(""), "name").value_or("?") + "=";
      for (;;) {
        const auto piece = co_await reader.read();
        if (!piece) {
          result += "] " + piece.error();
          co_return;
        }
        if (piece->empty()) break;
        result += *piece;
      }
      result += "]";
    }
  };
  loop.run(read());
  return result;
}

}  // namespace

TEST(Multipart, FindsThePartsHoweverTheBodyIsCut) {
  const std::string content = "a\r\n--X\r\n\r\n--XY--\r\n-";
  const std::string text =
      "preamble\r\n--XX  \r\nContent-Disposition: form-data; name=\"one\"\r\nX: y\r\n\r\n" + content +
      "\r\n--XX\r\ncontent-disposition:form-data; name=two\r\n\r\n\r\n--XX\r\n\r\nbare\r\n--XX--\r\nepilogue";
  for (std::size_t step = 1; step <= text.size(); ++step)
    ASSERT_EQ(parts(text, step), "[one=" + content + "][two=][?=bare]") << step;
}

TEST(Multipart, TellsWhatIsWrong) {
  const std::pair<std::string, std::string> cases[] = {
      {"--XX--", ""},
      {"", "incomplete multipart stream"},
      {"--XX\r\n\r\nhalf a fi", "[?=half] incomplete multipart stream"},
      {"--XX\r\nno colon\r\n\r\n--XX--", "invalid header in a part"},
      {"--XXY\r\n\r\n--XX--", "invalid text behind a boundary"},
      {"--XX\r\na: " + std::string(50'000, 'x'), "a part's header is too long"},
  };
  for (const auto& [text, wanted] : cases) EXPECT_EQ(parts(text, 100), wanted) << text.substr(0, 40);
}

}  // namespace http::tests
