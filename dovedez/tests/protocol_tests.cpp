#include <fmt/format.h>
#include <gmock/gmock.h>
#include <random>

#include "dovedez/protocol/messages.h"

namespace dovedez::protocol {
namespace {

using namespace std::string_literals;
using Kind = FrameError::Kind;

std::string framed(std::string_view payload) {
  std::string frame;
  encode_frame(payload, frame);
  return frame;
}

std::string scrambled(std::string bytes) {
  for (char& byte : bytes) byte ^= line_constant;
  return bytes;
}

TEST(Frame, HasTheKnownCheckValuesAndLayout) {
  EXPECT_EQ(crc8("123456789"), 0x94);
  EXPECT_EQ(crc32("123456789"), 0xCBF43926);
  EXPECT_EQ(scrambled(framed("")), "\0\x02\xFF\0"s);
  // Two delimiters, the codes and the check value. A full group at the end has no code behind it.
  for (const auto& [payload, frame] : {std::pair{31, 35}, {32, 39}, {250, 257}, {251, 259}})
    EXPECT_EQ(framed(std::string(payload, 'x')).size(), frame) << payload;
}

TEST(Frame, EveryLengthComesBackThoughItArrivesInPiecesBetweenNoise) {
  std::minstd_rand random;
  std::string received;
  for (std::size_t size = 0; size < 1100; ++size) {
    std::string payload(size / 2, 0);
    for (char& byte : payload) byte = size % 2 ? char(random() % 255 + 1) : char(random() % 3);
    const std::string bytes = "noise~~" + framed(payload);
    const std::size_t cut = random() % bytes.size();
    received += bytes.substr(0, cut);
    ASSERT_EQ(next_frame(received), std::nullopt);
    received += bytes.substr(cut);
    ASSERT_EQ(decode_frame(next_frame(received).value()).value(), payload);
    ASSERT_EQ(received, "");
  }
}

TEST(Frame, SaysHowItIsBroken) {
  const std::string cobs = "received data that could not be decoded using cobs";
  const std::pair<std::string, std::string> cases[] = {
      {"", cobs},
      {"\x01\0"s, cobs},
      {"\x05\x01\x02\0"s, cobs},
      {"\x02\x0A", "received invalid crc (expected 0xff, actual 0x0a)"},
      {std::string(34, '\x01'),
       fmt::format("received invalid crc (expected {:#010x}, actual 0x00000000)", crc32(std::string(29, '\0')))},
  };
  for (const auto& [stuffed, text] : cases) EXPECT_EQ(decode_frame(scrambled(stuffed)).error().text(), text);
}

TEST(Frame, AStuckLineDoesNotGrowTheBuffer) {
  std::string received = "~";
  for (int piece = 0; piece < 200; ++piece) {
    received.append(1000, 'x');
    ASSERT_EQ(next_frame(received), std::nullopt);
    ASSERT_LE(received.size(), longest_frame + 1);
  }
  received += framed("next");
  EXPECT_EQ(decode_frame(next_frame(received).value()).value(), "next");
}

TEST(Messages, HaveTheAccessorysBytes) {
  client_proto::Request leds;
  leds.set_cmd(client_proto::SetLeds);
  leds.set_led_field(1);
  EXPECT_EQ(payload_of(leds), "\x12\x04\x08\x04\x20\x01");
  loader_proto::Request row;
  row.set_cmd(loader_proto::WriteRow);
  row.set_identifier(1);
  row.mutable_row()->add_data(1);
  EXPECT_EQ(payload_of(row), "\x12\x0A\x08\x24\x18\x01\x8A\x02\x03\x12\x01\x01");
}

TEST(Messages, EachSideTakesItsOwnDirection) {
  const std::string request = framed("\x12\x02\x08\x05"), unnamed_status = framed("\x0A\x02\x08\x63");
  std::string received = request + framed("") + framed("\x0A\x05\x12\x03\x1A\x01\xFF") + unnamed_status;
  EXPECT_EQ(next_message<client_proto::Response>(received)->error().kind, Kind::Protobuf);  // no UTF-8
  EXPECT_THAT(rendered(next_message<client_proto::Response>(received)->value()),
              testing::StartsWith("Response { status: 99, debug: None, identifier: 0, volup: [],"));

  received = unnamed_status + framed("") + request;
  EXPECT_EQ(next_message<client_proto::Request>(received)->value().cmd(), client_proto::Poll);
  EXPECT_EQ(next_message<client_proto::Request>(received)->value().cmd(), client_proto::ReadDeviceInfo);
}

}  // namespace
}  // namespace dovedez::protocol
