#include "audio_common/logging.h"
#include "support.h"

namespace audio_common {
namespace {

struct Case {
  const char* filter;  // null: not set
  bool journal;
  std::string out, err;
};

class LogFilter : public testing::TestWithParam<Case> {};

TEST_P(LogFilter, DecidesWhichLinesAreWritten) {
  const Case& c = GetParam();
  const Outcome outcome = in_child([&] {
    ::unsetenv("LOG_FILTER");
    ::unsetenv("RODOD_SYSTEMD");
    if (c.filter) ::setenv("LOG_FILTER", c.filter, 1);
    if (c.journal) ::setenv("RODOD_SYSTEMD", "", 1);
    init_logging({{"decoder", Level::off}, {"decoder::mp3", Level::error}, {"", Level::info}});
    log::error("decoder::core", "core {}", 1);
    log::error("decoder::mp3::x", "mp3");
    log::warn("trackvault::web::x", "timeout of web");
    log::info("trackvault", "info");
    log::debug("trackvault::web", "debug");
    log_text(Level::trace, "trackvault::web", "trace");
  });
  EXPECT_EQ(outcome.out, c.out);
  EXPECT_EQ(outcome.err, c.err);
}

INSTANTIATE_TEST_SUITE_P(
    , LogFilter,
    testing::Values(Case{nullptr, false, "<ERROR   > mp3\n<WARNING > timeout of web\n<INFO    > info\n", ""},
                    Case{nullptr, true, "<3> mp3\n<4> timeout of web\n<6> info\n", ""},
                    Case{"", false, "<ERROR   > core 1\n<ERROR   > mp3\n", ""},
                    Case{"off, trackvault::web", true, "<4> timeout of web\n<7> debug\n<7> trace\n", ""},
                    Case{"Info,trackvault::web=DEBUG,decoder=off", false,
                         "<WARNING > timeout of web\n<INFO    > info\n<DEBUG   > debug\n", ""},
                    Case{"warn/timeout", false, "<WARNING > timeout of web\n", ""},
                    Case{"trace/a/b", false, "<ERROR   > core 1\n<ERROR   > mp3\n",
                         "warning: invalid logging spec 'trace/a/b', ignoring it (too many '/'s)\n"},
                    Case{"off,a=loud,b=c=d,3", false, "",
                         "warning: invalid logging spec 'loud', ignoring it\nwarning: invalid logging spec 'b=c=d', "
                         "ignoring it\n"}));

TEST(Fatal, WritesOneLineAndEndsTheProcessAtOnce) {
  struct Unwound {
    ~Unwound() { std::puts("unwound"); }
  };
  for (const bool thrown : {false, true}) {
    const Outcome outcome = in_child([&] {
      ::unsetenv("RODOD_SYSTEMD");
      init_logging({});
      const Unwound unwound;
      if (!thrown) fatal("gone");
      try {
        throw std::runtime_error("gone");
      } catch (...) {  // the test framework would catch it
        std::terminate();
      }
    });
    const std::string said = outcome.err.substr(0, outcome.err.find("qemu: "));  // an emulator has the last word
    EXPECT_EQ(said, thrown ? "<CRITICAL> uncaught exception: gone\n" : "<CRITICAL> gone\n");
    EXPECT_EQ(outcome.out, "");
    EXPECT_TRUE(WIFSIGNALED(outcome.status) && WTERMSIG(outcome.status) == SIGABRT);
  }
}

}  // namespace
}  // namespace audio_common
