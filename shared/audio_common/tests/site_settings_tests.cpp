#include "audio_common/site_settings.h"
#include "audio_common/tests/manual_clock.h"
#include "support.h"

namespace audio_common {
namespace {

using namespace std::chrono_literals;

constexpr const char* content = R"({"siteId":"6F2BA2AE-EA61-5198-B324-1AC5092B91C5","mqttBrokerHost":"h",
  "mqttBrokerPort":1883,"isLeader":true,"other":[1]})";

class SiteSettingsTest : public testing::Test {
 protected:
  bool ended_after(std::chrono::seconds time) {
    clock_.advance(time);
    // A real file event needs a moment to arrive.
    io_.restart();
    io_.run_for(50ms);
    io_.poll();  // closing a watch can take longer than that
    return tasks_.empty();
  }

  const TemporaryDirectory directory_;
  const std::string path_ = directory_ / "settings.json";
  asio::io_context io_;
  ManualClock clock_{io_.get_executor(), {}};
  SiteSettingsFile file_{path_, "test", clock_};
  Tasks tasks_{io_.get_executor()};
};

TEST_F(SiteSettingsTest, WaitsForAReadableFile) {
  std::optional<SiteSettings> settings;
  tasks_.spawn(
      [](auto& file, auto& settings) -> Task<> { settings = co_await file.wait_until_readable(); }(file_, settings));
  EXPECT_FALSE(ended_after(0s));
  write_text(path_, R"({"siteId":"x"})");
  EXPECT_FALSE(ended_after(1s));
  write_text(path_, content);
  EXPECT_TRUE(ended_after(1s));
  EXPECT_EQ(text(settings.value().site_id), "6f2ba2ae-ea61-5198-b324-1ac5092b91c5");
  EXPECT_TRUE(settings->is_leader && !settings->mqtt_psk);
}

TEST_F(SiteSettingsTest, NoticesTheDeletionAndNothingElse) {
  write_text(path_, content);
  tasks_.spawn(file_.wait_until_deleted());
  EXPECT_FALSE(ended_after(0s));
  write_text(path_, "changed");
  write_text(directory_ / "other", "");
  std::filesystem::remove(directory_ / "other");
  std::filesystem::rename(path_, directory_ / "moved");
  std::filesystem::rename(directory_ / "moved", path_);
  EXPECT_FALSE(ended_after(5s));
  std::filesystem::remove(path_);
  EXPECT_TRUE(ended_after(0s));
}

TEST_F(SiteSettingsTest, NoticesADeletionBeforeTheWatch) {
  tasks_.spawn(file_.wait_until_deleted());
  EXPECT_TRUE(ended_after(0s));
}

TEST_F(SiteSettingsTest, StopsWhileItWaits) {
  write_text(path_, content);
  tasks_.spawn(file_.wait_until_deleted());
  EXPECT_FALSE(ended_after(0s));
  run(io_, tasks_.stop());
}

}  // namespace
}  // namespace audio_common
