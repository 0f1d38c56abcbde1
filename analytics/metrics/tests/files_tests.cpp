#include <csignal>
#include <dlfcn.h>
#include <gmock/gmock.h>
#include <sys/resource.h>
#include <thread>

#include "analytics/metrics/serializer.h"
#include "base/owned.h"
#include "base/tests/support.h"

namespace analytics::metrics {
namespace {

using testing::HasSubstr;

struct Files : testing::Test {
  Files() {
    std::filesystem::create_directory(folder);
    app_out_dir_path = folder.data();
    ofile_prefix = prefix.data();
  }
  ~Files() override { app_out_dir_path = ofile_prefix = nullptr; }

  std::set<std::string> names() const {
    std::set<std::string> found;
    for (const auto& entry : std::filesystem::directory_iterator(folder)) found.insert(entry.path().filename());
    return found;
  }

  // Its output, and then its exit status unless that is 0.
  std::string report(const std::string& options) const {
    // No in_child: an emulator's child may hang when it opens a file, if the library's thread was opening one too.
    const std::string command = REPORT " 2> /dev/null -d " + top.path() + ' ' + options + " || echo $?";
    const base::Owned<FILE, pclose> output(popen(command.c_str(), "r"));
    std::string text;
    for (int letter; (letter = std::fgetc(output.get())) != EOF;) text += static_cast<char>(letter);
    return text;
  }

  static std::string text_of(std::initializer_list<std::pair<const char*, double>> points, long utc, long elapsed) {
    BucketTable table;
    for (const auto& [name, value] : points) {
      metric_point point{.hash = 7, .value = value};  // all in one chain
      std::strcpy(point.name, name);
      table.add(point);
    }
    Serializer serializer(utc, elapsed);
    std::string text;
    for (char chunk[8]; const size_t filled = serializer.probemetrics_serialize_buckets(chunk);)
      text.append(chunk, filled);
    return text;
  }

  static writeout write_out(std::string_view text, int retries) {
    writeout file;
    create_writeout(&file, retries, 1700000000, 0);
    for (std::string_view chunk; true;) {
      if (std::exchange(file.wants_data, false)) text.remove_prefix((chunk = text.substr(0, 8)).size());
      if (tick_writeout(&file, chunk.data(), chunk.size(), false)) break;
    }
    EXPECT_EQ(file.temporary_fd, -1);
    destroy_writeout(&file);
    return file;
  }

  base::TemporaryDirectory top;
  std::string folder = top / "app/", prefix = "1-02-03";
};

TEST_F(Files, TheTextIsFixed) {
  EXPECT_EQ(text_of({{"a", 1}, {"b\"\\", -2}, {"a", 4}}, 1000, 60), R"({ "version":"0.1",
"utc_write":"1000","elapsed_sec":"60",
"buckets":[
{"name":"a","type":"cmmmfp","count":"2","min":"1.000000","max":"4.000000","mean":"2.500000","rnrm":"2.121320","dcksum":"e116fa0f"},
{"name":"b\"\\","type":"cmmmfp","count":"1","min":"-2.000000","max":"-2.000000","mean":"-2.000000","rnrm":"0.000000","dcksum":"e116fa34"}]
}
)");
  const minmaxmean_fp_bucket empty{};
  EXPECT_EQ(minmaxmean_fp_bucket_discrete_checksum(&empty), 0xe116fa28);
}

TEST_F(Files, AWriteoutLeavesOneWholeReadableFile) {
  EXPECT_EQ(write_out("twenty-one characters", 9).flags, WRITEOUT_SUCCESS);
  ASSERT_THAT(names(), testing::ElementsAre(testing::MatchesRegex("1-02-03_1700000000_.{6}\\.json")));
  EXPECT_EQ(base::read_text(folder + *names().begin()), "twenty-one characters");
  EXPECT_EQ(std::filesystem::status(folder + *names().begin()).permissions(), std::filesystem::perms(0644));
}

TEST_F(Files, WithoutRoomNoFinalNameAppears) {
  EXPECT_EQ(write_out("text", 0).flags, WRITEOUT_ABORTED);
  EXPECT_TRUE(names().empty());
  const auto outcome = base::in_child([] {
    std::signal(SIGXFSZ, SIG_IGN);
    const rlimit room{12, 12};
    setrlimit(RLIMIT_FSIZE, &room);
    _exit(write_out("twenty-one characters", 9).flags);
  });
  EXPECT_EQ(WEXITSTATUS(outcome.status), WRITEOUT_FAILURE | WRITEOUT_ABORTED);
  EXPECT_THAT(names(), testing::ElementsAre(testing::EndsWith(".json.tmp")));
}

TEST_F(Files, OnlyOldMetricsFilesExpire) {
  const std::set<std::string> kept{"p_100_x.json", "p_99_x.txt", "p_99.json", "p_x99_x.json"};
  for (const std::string& name : kept) base::write_text(folder + name, "");
  for (const char* name : {"p_99_x.json", "q_1_x.json.tmp"}) base::write_text(folder + name, "");
  scan_appdir(100);
  EXPECT_EQ(names(), kept);
}

TEST_F(Files, TheReportMergesWhatOverlapsItsWindow) {
  base::write_text(folder + "1.json", text_of({{"a", 1}, {"x.\"", 5}}, 1000, 100));
  base::write_text(folder + "2.json", text_of({{"a", 2}, {"a", 6}, {"x.2", 7}}, 2800, 1800));
  base::write_text(folder + "touches.json", text_of({{"a", 100}}, 3100, 100));
  const std::pair<const char*, const char*> cases[] = {
      {"-u 950 -v 3000 -a app -h -y -z -m '^x' -c -m a -n -x -e -c -m none -n -c -y",
       R"({"hours":"0.528","utc_min":["900"],"utc_max":["2800"],"apps":["app"],"metrics":{)"
       R"("a":{"min":["1.000000"],"max":["6.000000"],"mean":["3.000000"],"count":"3"},)"
       R"("none":{"utc_min":[],"min":[],"count":"0"},"x.\"":{"count":"1"},"x.2":{"count":"1"}}})"
       "\n"},
      {"-u '\"1000\"' --pretty -a app -a b -m a -c -h",
       "{\n  \"apps\" : [\"app\", \"b\"],\n  \"metrics\" : {\n    \"a\" : {\"hours\": \"0.528\", \"count\": \"3\"}\n  "
       "}\n}\n"},
      {"-u 0 -y operand", "{\"utc_min\":[]}\n"},
      {"-c", "global context has no --count\n1\n"},
      {"-m a -u 1", "only global context can set utc interval1\n"},
      {"-m '('", "1\n"},
  };
  for (const auto& [options, expected] : cases) EXPECT_EQ(report(options), expected) << options;
}

TEST_F(Files, ADamagedFileCostsOnlyItself) {
  const std::string sound = text_of({{"a", 1}, {"a", 3}}, 1000, 100);
  const auto edited = [&](std::string_view from, const char* to) {
    return std::string(sound).replace(sound.find(from), from.size(), to);
  };
  base::write_text(folder + "sound.json", sound);
  base::write_text(folder + "count.json", edited("\"2\"", "\"9\""));
  base::write_text(folder + "max.json", edited("3.0", "9.0"));
  base::write_text(folder + "mean.json", edited("2.000000", "nan"));
  base::write_text(folder + "version.json", edited("0.1", "0.2"));
  for (size_t length = 0; length < sound.find("dcksum") + 12; ++length)
    base::write_text(folder + std::to_string(length) + ".json", sound.substr(0, length));
  std::filesystem::create_directory(folder + "folder.json");
  EXPECT_THAT(report("-u 0 -a app -m a -c -x"),
              testing::AllOf(HasSubstr("checksum error in bucket a"), HasSubstr("norm error in bucket a"),
                             HasSubstr("incompatible version"),
                             testing::EndsWith("{\"max\":[\"3.000000\"],\"count\":\"2\"}}}\n")));
}

TEST_F(Files, RoundingInTheFileCostsNoBucket) {
  base::write_text(folder + "1.json",
                   text_of({{"a", 1000.0000304}, {"a", 1000.0000308}, {"a", 1000.0000308}}, 1000, 100));
  base::write_text(folder + "2.json", text_of({{"a", 1000.00003051}, {"a", 1000}}, 1000, 100));
  EXPECT_THAT(report("-u 0 -a app -m a -c"), HasSubstr("\"count\":\"5\""));
}

TEST_F(Files, FilesGoOnlyAfterTheReportIsOut) {
  base::write_text(folder + "used.json", text_of({}, 1000, 100));
  base::write_text(folder + "later.json", text_of({}, 9000, 100));
  EXPECT_EQ(report("-u 0 -a app --remove-files > /dev/full"), "1\n");
  EXPECT_EQ(names().size(), 2);
  report("-u 0 -a app --remove-files");
  EXPECT_THAT(names(), testing::ElementsAre("later.json"));
}

TEST_F(Files, AMillionPointsOfEightThreadsAreCountedExactly) {
  const auto state_of = [](void* library) {
    return reinterpret_cast<int (*)()>(dlsym(library, "probemetrics_init"))();
  };
  void* library = dlopen(LIBRARY, RTLD_NOW);
  ASSERT_TRUE(library) << dlerror();
  EXPECT_EQ(state_of(library), EINPROGRESS);
  dlclose(library);

  setenv("METRICS_OUT_DIR", top.path().c_str(), true);
  setenv("PROBEMETRICS_WRITE_SEC", "1", true);
  library = dlopen(LIBRARY, RTLD_NOW);
  unsetenv("METRICS_OUT_DIR");
  ASSERT_EQ(state_of(library), 0);
  const auto record =
      reinterpret_cast<decltype(&prbmtrcs_enqueue_data_point)>(dlsym(library, "prbmtrcs_enqueue_data_point"));
  std::vector<std::jthread> threads;
  for (int thread = 0; thread < 8; ++thread)
    threads.emplace_back([&] {
      for (int i = 0; i < 125'000; ++i) record(("fifteen.chars" + std::to_string(i % 100)).c_str(), i);
      record("fifteen.chars100", 0);
    });
  threads.clear();

  std::string text;
  const auto complete_names = [&] {
    text = report("-a prbmtrcs_tests -m '.*' -c");
    int count = 0;
    for (size_t at = 0; (at = text.find("{\"count\":\"10000\"}", at + 1)) != text.npos;) ++count;
    return count;
  };
  for (int tries = 0; tries < 200 && complete_names() < 100; ++tries)
    std::this_thread::sleep_for(std::chrono::milliseconds(300));
  dlclose(library);
  EXPECT_EQ(complete_names(), 100) << text;
  EXPECT_THAT(text, testing::Not(HasSubstr("chars100")));
}

}  // namespace
}  // namespace analytics::metrics
