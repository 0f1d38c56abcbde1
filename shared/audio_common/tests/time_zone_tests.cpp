#include <ctime>
#include <random>
#include <thread>

#include "audio_common/local_time.h"
#include "audio_common/time_zone.h"
#include "support.h"

namespace audio_common {
namespace {

// What the C library says, as the same text.
std::string expected(std::time_t time) {
  std::tm fields;
  ::localtime_r(&time, &fields);
  char text[40];
  std::strftime(text, sizeof text, "%Y-%m-%dT%H:%M:%S", &fields);
  return text;
}

void expect_the_same(const TimeZone& zone, const std::string& name, std::time_t from) {
  ::setenv("TZ", name.c_str(), 1);
  ::tzset();
  std::mt19937_64 random(1);
  // Times all over two centuries, and every half hour of one year.
  std::vector<std::time_t> times;
  for (int i = 0; i < 2000; ++i) times.push_back(from + std::int64_t(random() % 6'311'433'600));
  for (std::time_t t = 1'767'225'600; t < 1'767'225'600 + 366 * 86400; t += 1800) times.push_back(t);
  for (const std::time_t time : times) {
    const Clock::Wall wall{std::chrono::seconds(time)};
    const DateTime local = zone.local(wall);
    ASSERT_EQ(text(local), expected(time)) << name << " " << time;
    // Back again; of an hour that comes twice, the first one is meant.
    const Clock::Wall back = zone.utc(local);
    ASSERT_EQ(text(zone.local(back)), text(local)) << name << " " << time;
    ASSERT_LE(back, wall);
  }
  ::unsetenv("TZ");
}

TEST(TimeZone, AgreesWithTheCLibraryOnZoneFiles) {
  for (const std::string name :
       {"UTC", "Europe/Stockholm", "Europe/Dublin", "America/New_York", "America/St_Johns", "Australia/Lord_Howe",
        "Asia/Kathmandu", "Africa/Casablanca", "America/Nuuk", "Asia/Gaza", "Pacific/Apia", "Antarctica/Troll"}) {
    const std::string content = read_text("/usr/share/zoneinfo/" + name);
    ASSERT_FALSE(content.empty()) << "tzdata is missing";
    const auto zone = TimeZone::from_file(content);
    ASSERT_TRUE(zone) << zone.error();
    expect_the_same(*zone, name, -2'208'000'000);
  }
}

TEST(TimeZone, AgreesWithTheCLibraryOnRules) {
  for (const std::string text : {"UTC0", "EST5", "CET-1CEST,M3.5.0,M10.5.0/3", "<-03>3<-02>,M3.5.0/-2,M10.5.0/-1",
                                 "AEST-10AEDT,M10.1.0,M4.1.0/3", "IST-1GMT0,M10.5.0,M3.5.0/1", "AAA3:30BBB,J60/1,J300",
                                 "AAA-5:45BBB-6:15,59,299/4:30:15"}) {
    const auto rule = ZoneRule::parse(text);
    ASSERT_TRUE(rule) << rule.error();
    expect_the_same(TimeZone(*rule), text, 0);  // the C library applies no rule before 1970
  }
  for (const std::string text : {"", "A1", "CET", "CET-1CEST,", "CET-1CEST,M3.5.0", "CET-1CEST,M13.5.0,M10.5.0",
                                 "CET-1CEST,M3.5.0,M10.5.0/3x", "<CET-1", "CET-200", "CET-1CEST,J0,J1"})
    EXPECT_FALSE(ZoneRule::parse(text)) << text;
}

TEST(TimeZone, TakesASkippedTimeAsTheMomentOfTheChange) {
  const TimeZone zone(*ZoneRule::parse("CET-1CEST,M3.5.0,M10.5.0/3"));
  EXPECT_EQ(text(zone.local(zone.utc(*parse_date_time("2026-03-29T02:30:00")))), "2026-03-29T03:00:00");
}

TEST(LocalTime, ReadsTheRuleOfAFileNamedPosix) {
  const std::string zone_file = read_text("/usr/share/zoneinfo/America/New_York");
  const Clock::Wall summer{std::chrono::seconds(1'783'000'000)};  // 2026-07-02T13:46:40 UTC
  struct Case {
    std::string content, local;
  };
  const Case cases[] = {
      {"TZif2\nCET-1CEST,M3.5.0,M10.5.0/3\n", "2026-07-02T15:46:40"},
      {"TZif3\nEST5EDT\n", "2026-07-02T08:46:40"},                         // letters after the last digit are dropped
      {"TZif4\nEST5\n", "2026-07-02T13:46:40"},                            // unusable: UTC
      {zone_file.substr(0, zone_file.size() - 1), "2026-07-02T09:46:40"},  // no footer: its tables
  };
  const TemporaryDirectory directory;
  for (const Case& c : cases) {
    write_text(directory / "posix", c.content);
    ::unlink((directory / "localtime").c_str());
    ASSERT_EQ(::symlink("posix", (directory / "localtime").c_str()), 0);
    EXPECT_EQ(text(read_zone(directory / "localtime").zone.local(summer)), c.local);
  }
  EXPECT_EQ(read_zone(directory / "localtime").problem, "Failed to parse timezone file: Invalid end of tz file.");
  EXPECT_EQ(text(read_zone(directory / "missing").zone.local(summer)), "2026-07-02T13:46:40");
  EXPECT_EQ(read_zone(directory / "missing").problem, "Failed to check localtime symlink: No such file or directory");

  EXPECT_EQ(zone_footer("TZif1\nEST5\n").error(), "Unsupported tzfile version.");
  EXPECT_EQ(zone_footer("TZif2\nEST5").error(), "Invalid end of tz file.");
  EXPECT_EQ(zone_footer("TZif2EST5\n").error(), "Start of footer not found in tz file.");
  EXPECT_EQ(zone_footer("TZif2\nEST\n").error(), "Empty posix string in tz file.");
}

TEST(LocalTime, FollowsItsFile) {
  const TemporaryDirectory directory;
  const std::string path = directory / "localtime";
  write_text(path, read_text("/usr/share/zoneinfo/Asia/Tokyo"));
  ZoneFile file(path);
  const auto midnight = [&] { return text(file.zone().local({})); };
  {
    const base::NoFreeDescriptors for_now;
    EXPECT_EQ(midnight(), "1970-01-01T00:00:00");
  }
  EXPECT_EQ(midnight(), "1970-01-01T09:00:00");

  // The time of the change is that of the kernel's last tick.
  std::this_thread::sleep_for(std::chrono::milliseconds(20));
  const auto modified = std::filesystem::last_write_time(path);
  write_text(path, read_text("/usr/share/zoneinfo/Asia/Dubai"));
  std::filesystem::last_write_time(path, modified);
  EXPECT_EQ(midnight(), "1970-01-01T04:00:00");
}

}  // namespace
}  // namespace audio_common
