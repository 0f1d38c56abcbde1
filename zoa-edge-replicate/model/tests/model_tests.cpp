#include <gtest/gtest.h>
#include <utility>

#include "zoa-edge-replicate/model/member_address.h"
#include "zoa-edge-replicate/model/multipart_parser.h"
#include "zoa-edge-replicate/model/request_head.h"

namespace zoa_edge_replicate::model {
namespace {

using State = MultipartParser::State;

std::pair<State, std::string> parse(std::string_view body, std::size_t chunk_size) {
  MultipartParser parser("--edge");
  std::string content;
  for (std::size_t at = 0; at < body.size(); at += chunk_size) {
    parser.add_chunk(body.substr(at, chunk_size));
    if (parser.state() == State::ReadyForHeaders) parser.parse_till_file_start();
    if (parser.state() != State::InFile) continue;
    content += parser.get_file_data_chunk();
    if (parser.state() != State::Error) parser.discard_used_file_data_chunk();
  }
  return {parser.state(), content};
}

const std::string head = "--edge\r\nContent-Disposition: form-data; name=\"file\"; filename=\"a\"\r\n\r\n";
const std::string end = "\r\n--edge--\r\n";

TEST(MultipartParser, PiecesAreTheContentHoweverTheBodyIsCut) {
  std::string near_misses;
  while (near_misses.size() < 25000) near_misses += std::string("\r\r\n-\r\n--edg\0--edge--\r\n--", 24);
  for (const std::string& content : {std::string(), std::string("ten bytes\r"), near_misses}) {
    for (const std::size_t chunk_size : {1, 2, 7, 11, 8192, 100000}) {
      EXPECT_EQ(parse(head + content + end + "epilogue", chunk_size), std::pair(State::Complete, content))
          << chunk_size;
    }
  }
}

TEST(MultipartParser, RefusesAllButOneFileField) {
  const std::string bodies[] = {
      head + "a\r\n" + head + "b" + end,
      head + std::string(20000, 'a') + "\r\n" + head + "b" + end,
      "--edge\r\nContent-Disposition: form-data; name=\"data\"\r\n\r\na" + end,
      "--edge\r\nContent-Disposition: form-data\r\n\r\na" + end,
      "--edge\r\nContent-Disposition: attachment; name=\"file\"\r\n\r\na" + end,
      "--edge\r\nContent-Type: application/tar\r\n\r\na" + end,
      "preamble\r\n" + head + "a" + end,
      "--edge\r\nLong: " + std::string(20000, 'a') + "\r\n" + head.substr(8) + "a" + end,
  };
  for (const std::string& body : bodies) {
    for (const std::size_t chunk_size : {1, 8192}) {
      EXPECT_EQ(parse(body, chunk_size).first, State::Error) << body.substr(0, 80);
    }
  }
}

TEST(MultipartParser, ReadsAnyDispositionOfAFormsField) {
  const std::pair<std::string, State> dispositions[] = {
      {"form-data; name=\"file\"; filename", State::Complete},  // no value
      {"form-data;\r\n name=file;\r\n\tfilename*=UTF-8''a", State::Complete},
      {"form-data; name", State::Error},
      {"form-data", State::Error},
      {"attachment; name=\"file\"", State::Error},
      {"", State::Error},
  };
  for (const auto& [disposition, state] : dispositions) {
    const std::string body = "--edge\r\nA: b\r\ncontent-disposition: " + disposition + "\r\n\r\na" + end;
    EXPECT_EQ(parse(body, body.size()).first, state) << disposition;
  }
}

TEST(RequestHead, KeepsWhatTheServiceUses) {
  const auto admitted = [](std::string head) { return admit_request_head(head + "\r\n\r\n").value_or("refused"); };
  EXPECT_EQ(
      admitted("PUT /restore/start?a=b HTTP/1.1\r\nHost: device\r\nRange: bytes=5-60000\r\nexpect: 100-Continue\r\n"
               "X-Forwarded-For: 10.0.0.5, 10.0.0.9\r\nCONTENT-LENGTH:  9000000000 \r\nCookie: \xff"),
      "PUT /restore/start?a=b HTTP/1.1\r\nHost: localhost\r\nExpect: 100-Continue\r\n"
      "X-Forwarded-For: 10.0.0.5, 10.0.0.9\r\nContent-Length: 9000000000\r\n\r\n");
  EXPECT_EQ(admitted("BREW / HTTP/1.0"), "OTHER / HTTP/1.0\r\nHost: localhost\r\n\r\n");

  for (const char* head : {"", "GET", "GET /status", "GET /status HTTP/2.0", "GET  /status HTTP/1.1",
                           "GET /\t HTTP/1.1", "GET new-scheme://device/status HTTP/1.1", "GET /\xff HTTP/1.1"}) {
    EXPECT_EQ(admitted(head), "refused") << head;
  }
  for (const char* headers :
       {"Content-Length: 1\r\nContent-Length: 1", "Content-Length: 1\r\nTransfer-Encoding: chunked",
        "Transfer-Encoding: chunked\r\nTransfer-Encoding: chunked", "Transfer-Encoding: gzip, chunked",
        "Content-Length: -1", "Content-Length: +1", "Content-Length: 1, 1", "Content-Length:",
        "Content-Length: 99999999999999999999", "Expect: more", "X-Forwarded-For: a\nContent-Length: 1"}) {
    EXPECT_EQ(admitted(std::string("POST / HTTP/1.1\r\n") + headers), "refused") << headers;
  }
}

TEST(MemberAddress, IsAHostAndAPortAndNoMore) {
  for (const char* address : {"10.0.0.5", "10.0.0.5:8443", "speaker-2.local", "[fd00::5]", "[fd00::5]:443"}) {
    EXPECT_EQ(url_authority(address), address);
  }
  EXPECT_EQ(url_authority("fd00::5"), "[fd00::5]");
  for (const char* address : {"", "-x", "--help", "a/b", "user@host", "host?x", "host#", "a b", "host:", "host:0",
                              "host:65536", "host:80:80", "[host]", "host\n", "%41"}) {
    EXPECT_EQ(url_authority(address), std::nullopt) << address;
  }
}

}  // namespace
}  // namespace zoa_edge_replicate::model
