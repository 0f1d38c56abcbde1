#include <gtest/gtest.h>

#include "audio_common/url.h"

namespace audio_common {
namespace {

std::string shown(const std::expected<Url, UrlFault>& url) {
  return url ? url->text() : std::string(name(url.error()));
}

TEST(Url, WritesTheStandardForm) {
  const std::pair<std::string_view, std::string_view> cases[] = {
      {"HTTP://Radio.Example:80", "http://radio.example/"},
      {"  https://a.example:8443/x/./y/%2E%2e/z?q='a b'#f`\n", "https://a.example:8443/x/z?q=%27a%20b%27#f%60"},
      {"http:\\\\a\\b", "http://a/b"},
      {"http:a", "http://a/"},
      {"http:///a", "http://a/"},
      {"http://us er:p@ss:w@a/", "http://us%20er:p%40ss%3Aw@a/"},
      {"http://user:@a", "http://user@a/"},
      {"http://@a", "http://a/"},
      {"http://a/\"<>`{}|^%zz\xC3\xA4", "http://a/%22%3C%3E%60%7B%7D|^%zz%C3%A4"},
      {"http://a/b/..", "http://a/"},
      {"http://a/../..//c/", "http://a//c/"},
      {"http://a?x?y", "http://a/?x?y"},
      {"http://%41.example", "http://a.example/"},
      {"http://b\xC3\xBC"
       "cher.example",
       "http://xn--bcher-kva.example/"},
      {"http://1.2.3", "http://1.2.0.3/"},
      {"http://0x7F.1", "http://127.0.0.1/"},
      {"http://4294967295", "http://255.255.255.255/"},
      {"http://[2001:DB8:0:0:1:0:0:1]:8000/", "http://[2001:db8::1:0:0:1]:8000/"},
      {"http://[::]", "http://[::]/"},
      {"http://[1::]", "http://[1::]/"},
      {"http://[::ffff:1.2.3.4]", "http://[::ffff:102:304]/"},
      {"http://[1:0:3:4:5:6:7:8]", "http://[1:0:3:4:5:6:7:8]/"},
      {"mailto:Radio A@x?s", "mailto:Radio A@x?s"},
      {"rtsp://Host:554/a", "rtsp://Host:554/a"},
      {"rtsp://h", "rtsp://h"},
      {"rtsp://h/a/..", "rtsp://h/"},
      {"x:/.//a", "x:/.//a"},
      {"file:///srv/../a b", "file:///a%20b"},
      {"file://localhost/a", "file:///a"},

      {"", "RelativeUrlWithoutBase"},
      {"radio.example", "RelativeUrlWithoutBase"},
      {"/relative", "RelativeUrlWithoutBase"},
      {"//a/b", "RelativeUrlWithoutBase"},
      {"1http://a", "RelativeUrlWithoutBase"},
      {"http://", "EmptyHost"},
      {"http:///", "EmptyHost"},
      {"http://user@/", "EmptyHost"},
      {"http://:80/", "EmptyHost"},
      {"http://a:65536", "InvalidPort"},
      {"http://a:8x", "InvalidPort"},
      {"http://a:b@c:d", "InvalidPort"},
      {"http://1.2.3.256", "InvalidIpv4Address"},
      {"http://1.2.3.4.5", "InvalidIpv4Address"},
      {"http://a.08", "InvalidIpv4Address"},
      {"http://[1::2::3]", "InvalidIpv6Address"},
      {"http://[::1", "InvalidIpv6Address"},
      {"http://[]", "InvalidIpv6Address"},
      {"http://a b/", "InvalidDomainCharacter"},
      {"http://a%00b/", "InvalidDomainCharacter"},
      {"http://a%25b/", "InvalidDomainCharacter"},
      {"http://xn--a-\xC3\xBC/", "IdnaError"},
      {"rtsp://a b/", "InvalidDomainCharacter"},
  };
  for (const auto& [given, expected] : cases) {
    const auto url = Url::parse(given);
    EXPECT_EQ(shown(url), expected) << given;
    if (url) {
      EXPECT_EQ(shown(Url::parse(url->text())), expected) << "the standard form stays as it is";
    }
  }
  EXPECT_EQ(json::read<Url>("\"a\"").error().text, "Failed to parse URL:\nRelativeUrlWithoutBase");
}

TEST(Url, TellsItsSchemeAndHidesItsCredentials) {
  const Url url = *Url::parse("https://us%20er:p%3Aw@[::1]:81/a%20b?c=d#e");
  EXPECT_EQ(url.scheme(), "https");
  EXPECT_EQ(url.text_without_credentials(), "https://[::1]:81/a%20b?c=d#e");
}

}  // namespace
}  // namespace audio_common
