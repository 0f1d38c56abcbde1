#include "dovedez/client/firmware_image.h"
#include "line.h"

namespace dovedez::client::loader {
namespace {

namespace loader_proto = protocol::loader_proto;
using namespace std::string_literals;

// The header at 8, the flash at 0x1000, and the check value 0x04030201 at the very beginning.
std::string image_of(std::size_t size) {
  std::string image = "\x01\x02\x03\x04....\x3C\x06\x39\xE9\x3B\xA1\x4A\xF2\xB3\xA2\xFE\x26\x89\x5B\x84\xB7";
  image += "1.2.3" + std::string(27, '\0') + "9BA\0\0\0\0\0"s + "\0\x10\0\0....\0\x10\0\0"s;
  image.resize(size, 'x');
  return image;
}

TEST(FirmwareImage, IsRefusedWhenItCannotBeWritten) {
  EXPECT_EQ(check_image(image_of(76)).value().crc, 0x04030201);
  const auto with = [](std::size_t place, std::string bytes) {
    return image_of(100).replace(place, bytes.size(), bytes);
  };
  EXPECT_TRUE(check_image(with(72, "\x60")));  // the check value in the last word
  for (const std::string& image : {""s, image_of(72), with(8, "?"), with(24, std::string(32, 'v')), with(24, "\xFF"),
                                   with(56, "12345678"), with(72, "\x61"), with(73, "\x0F")})
    EXPECT_EQ(check_image(image).error().text(), "no valid firmware header found in firmware binary");
  EXPECT_EQ(check_image(image_of(102)).error().text(), "Can't handle firmwares that does not end on 32-bits. Rest: 6");
}

class LoaderTest : public LineTest {
 protected:
  static constexpr auto timeout = 1s;

  std::string sent() {
    std::string text;
    for (const auto& request : requests<loader_proto::Envelope>())
      text += fmt::format("{}{} ", LoaderCommand_Name(request.cmd()), request.identifier());
    return text;
  }

  void answer(std::uint32_t identifier, loader_proto::Status status = loader_proto::Ok, std::uint32_t crc = 0) {
    loader_proto::Envelope envelope;
    loader_proto::Response& response = *envelope.mutable_response();
    response.set_identifier(identifier);
    response.set_status(status);
    if (crc) response.mutable_firmware_info()->set_crc(crc);
    write_frame(envelope.SerializeAsString());
  }

  const LoaderLink loader_{runtime_, {*link_}, timeout};
  const std::string image_ = image_of(260);
};

TEST_F(LoaderTest, CutsTheImageIntoRows) {
  const auto& upload = begin(upload_firmware(loader_, image_));
  answer(1);
  answer(2);
  const auto rows = requests<loader_proto::Envelope>();
  ASSERT_EQ(rows.size(), 2);
  EXPECT_EQ(rows[0].row().data_size(), 32);
  EXPECT_EQ(rows[0].row().data(0), 0x2E2E2E2E04030201);
  EXPECT_EQ(rows[1].row().address(), 256);
  EXPECT_THAT(rows[1].row().data(), testing::ElementsAre(0x78787878));
  EXPECT_EQ(upload.value().value().rows_given_up, 0);
}

TEST_F(LoaderTest, LateAnswersShiftNothing) {
  answer(1);  // from before
  const auto& upload = begin(upload_firmware(loader_, image_));
  for (std::uint32_t row = 1; row <= 2; ++row) {
    pass(timeout);
    answer(row);
    if (row == 1) answer(row);
  }
  EXPECT_TRUE(upload.value());
  const auto& verified = begin(verify_firmware(loader_, image_));
  answer(2);
  answer(0, loader_proto::Ok, 0x04030201);
  EXPECT_EQ(verified.value().value(), true);
  EXPECT_EQ(sent(), "WriteRow1 Retransmit1 WriteRow2 Retransmit2 VerifyApp0 ");
}

TEST_F(LoaderTest, SendsARowAgainThatNeverArrived) {
  const auto& upload = begin(upload_firmware(loader_, image_));
  answer(1);
  write_broken_frame();
  answer(1);
  answer(2, loader_proto::FirmwareWriteError);
  EXPECT_EQ(sent(), "WriteRow1 WriteRow2 Retransmit2 WriteRow2 ");
  EXPECT_EQ(upload.value().error().text(), "loader responded with error FirmwareWriteError");
}

TEST_F(LoaderTest, GoesOnAfterSixWrongIdentifiers) {
  const auto& upload = begin(upload_firmware(loader_, image_));
  for (int send = 0; send < 6; ++send) answer(9);
  answer(2);
  EXPECT_EQ(upload.value().value().rows_given_up, 1);
}

TEST_F(LoaderTest, TellsAWrongApplicationFromAFailure) {
  using enum loader_proto::Status;
  const std::tuple<loader_proto::Status, std::uint32_t, bool> cases[] = {{Ok, 0, true},
                                                                         {Ok, 5, true},
                                                                         {FirmwareVerifyError, 0, true},
                                                                         {FirmwareNotFoundError, 0, true},
                                                                         {UnknownError, 0, false}};
  for (const auto& [status, crc, is_verdict] : cases) {
    const auto& verified = begin(verify_firmware(loader_, image_));
    answer(0, status, crc);
    EXPECT_EQ(verified.value().has_value(), is_verdict) << status;
    EXPECT_FALSE(verified->value_or(false));
  }
}

TEST_F(LoaderTest, ASecondVerdictIsNoAnswerToAnErase) {
  const auto& erased = begin(erase_step(loader_));
  answer(0, loader_proto::Ok, 5);
  answer(0, loader_proto::FirmwareNotFoundError);
  EXPECT_FALSE(erased);
  answer(0, loader_proto::FirmwareEraseError);
  EXPECT_EQ(erased.value().error().text(), "loader responded with error FirmwareEraseError");

  // One that is always refused like this must not look unplugged.
  const auto& refused = begin(erase_step(loader_));
  for (int attempt = 0; attempt < 6; ++attempt, pass(timeout + 2s)) answer(0, loader_proto::FirmwareVerifyError);
  EXPECT_TRUE(refused.value().error().as<LoaderResponse>());
}

TEST_F(LoaderTest, WaitsLongerForAnEraseAndResetsOnlyOnce) {
  const auto& erased = begin(erase_step(loader_));
  pass(timeout + 2s - 1ms);
  answer(0);
  EXPECT_TRUE(erased.value());
  const auto& unanswered = begin(reset_accessory(loader_));
  pass(timeout);
  EXPECT_TRUE(unanswered.value().error().as<NoResponse>());
  EXPECT_EQ(sent(), "EraseApp0 Reset0 ");
}

}  // namespace
}  // namespace dovedez::client::loader
