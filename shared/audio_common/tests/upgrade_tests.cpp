#include "audio_common/upgrade.h"
#include "support.h"

namespace audio_common {
namespace {

using Step = std::expected<void, std::string>;

Step wrap(json::Value& document) {
  document = json::Object{{"content", document}};
  return {};
}
Step add_flag(json::Value& document) {
  if (!document.find("content")) return std::unexpected("no content");
  document.object()->set("flag", true);
  return {};
}
constexpr UpgradeStep steps[] = {wrap, add_flag};

class Upgrade : public testing::Test {
 protected:
  // The error's text, or what the file then holds.
  std::string upgrade(const std::string& before) {
    write_text(path_, before);
    const auto done = upgrade_file({.path = path_,
                                    .steps = steps,
                                    .log_target = "upgrade",
                                    .log_text = "Upgrading v",
                                    .check = [](const json::Value& document) -> Step {
                                      if (document.find("bad")) return std::unexpected("bad");
                                      return {};
                                    }});
    if (done) return read_text(path_);
    EXPECT_EQ(read_text(path_), before);
    return done.error().text;
  }

  const TemporaryDirectory directory_;
  const std::string path_ = directory_ / "db.json";
};

TEST_F(Upgrade, TakesEveryStepFromTheVersionFound) {
  EXPECT_EQ(upgrade(R"({"a": 1})"), R"({"content":{"a":1},"flag":true,"version":3})");
  EXPECT_EQ(upgrade(R"({"version": 2, "content": null})"), R"({"content":null,"flag":true,"version":3})");
  EXPECT_EQ(upgrade(R"({"version": 3.0, "b": 1})"), R"({"content":{"b":1,"version":3.0},"flag":true,"version":3})");
  EXPECT_EQ(upgrade(R"({"version": 3,  "b": 1})"), R"({"version": 3,  "b": 1})") << "current: untouched";
}

TEST_F(Upgrade, LeavesTheFileAfterAnyError) {
  EXPECT_EQ(upgrade(R"({"version":4})"), "Downgrade from version 4 is not supported.");
  EXPECT_EQ(upgrade(R"({"version":-1})"), "Downgrade from version 18446744073709551615 is not supported.");
  EXPECT_EQ(upgrade(R"({"version":2})"), "no content");
  EXPECT_EQ(upgrade(R"({"version":2,"content":0,"bad":0})"), "bad");
  EXPECT_NE(upgrade(R"({"version":2)").find("at line 1"), std::string::npos);
  EXPECT_TRUE(upgrade_file({.path = directory_ / "none", .steps = steps}));
  EXPECT_FALSE(std::filesystem::exists(directory_ / "none"));
}

}  // namespace
}  // namespace audio_common
