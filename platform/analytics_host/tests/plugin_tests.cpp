// The four plug-ins as a host meets them.
#include <cmath>
#include <spa/param/props.h>
#include <thread>

#include "analytics/spa/pods.h"
#include "base/tests/support.h"
#include "platform/analytics_host/tests/support.h"

namespace platform::analytics_host {
namespace {

using testing::HasSubstr;

TEST(Plugins, DescribeThemselves) {
  const struct {
    const char *kind, *name, *last_topic, *params, *events;
  } plugins[] = {
      {"level", "Level", "TriggerLevel", R"({"Channel":0,"AlarmLevel":-2147483648})",
       R"({"Alarm":{"SourceChannel":0,"triggered":false,"Report":false}})"},
      {"spl", "SoundPressureLevel", "BelowThresholdLower",
       R"({"Frequency":"A","Time":"slow","ThresholdUpper":85.0,"ThresholdLower":0.0})",
       R"({"SPL":{"SPL":0.0,"LEQ":0.0,"SEL":0.0,"L10":0.0,"L50":0.0,"L90":0.0,"Report":true},)"
       R"("AboveThresholdUpper":{"Detected":false,"Report":true},"BelowThresholdLower":{"Detected":false,"Report":true}})"},
      {"aad", "AdaptiveAudioDetection", "Detected", R"({"Threshold":10.0,"Responsiveness":"fast","IgnoreSound":0})",
       R"({"LevelData":{"Level":null,"EffectiveThreshold":null,"OffsetSPL":0.0,"Report":true},)"
       R"("Detected":{"Detected":false,"Report":true}})"},
      {"classification", "Classification", "SceneData",
       R"({"EnableTone2000":true,"EnableSceneData":false,"IndicateInternalSpeakerActive":false})",
       R"({"Tone2000":{"Detected":false,"Report":true},"SceneData":{"Report":false,"Class":"Tone2000","Confidence":"0.00"}})"},
  };
  for (const auto& [kind, name, last_topic, params, events] : plugins) {
    const auto plugin = Instance::load(kind, {{"classes", "[\"Tone2000\"]"}, {"preview", "true"}});
    ASSERT_TRUE(plugin) << kind;
    EXPECT_STREQ(plugin->name(), name);
    const spa_soundsense& interface = plugin->interface();
    EXPECT_STREQ(interface.events[interface.n_events - 1]->topics[1]->name, last_topic);
    EXPECT_EQ(text_of(plugin->params()), params);
    EXPECT_EQ(text_of(plugin->events()), events);
    void* other = nullptr;
    EXPECT_EQ(spa_handle_get_interface(&plugin->handle(), "Spa:Pointer:Interface:SoundSense:", &other), -ENOENT);

    alignas(8) char room[512];
    spa_pod_builder builder{room, sizeof room};
    spa_pod* property = nullptr;
    EXPECT_GE(plugin->methods().enum_props(plugin->object(), 0, &property, &builder), 2);
    const char* key = nullptr;
    spa_pod_get_string(&spa_pod_find_prop(property, nullptr, SPA_PROP_INFO_name)->value, &key);
    EXPECT_THAT(params, testing::StartsWith(std::string("{\"") + key + '"'));
  }
}

TEST(Plugins, WalkParametersUntilAValueTheyDoNotTake) {
  const auto level = started("level");
  EXPECT_EQ(set(*level, R"({"Unknown": 1, "Channel": 2, "Other": 1.5, "AlarmLevel": -20})"), 0);
  EXPECT_EQ(text_of(level->params()), R"({"Channel":2,"AlarmLevel":-2147483648})");
  EXPECT_EQ(set(*level, R"({"Other": "text", "AlarmLevel": -20})"), 0);  // a text is taken for the next key
  EXPECT_TRUE(item(*level, "Alarm", "Report"));
  const spa_pod_int no_struct{{4, SPA_TYPE_Int}, 1};
  EXPECT_EQ(level->methods().set_params(level->object(), &no_struct.pod), -1);
}

TEST(Level, TriggersOnAnyChannelsPeakAroundItsMean) {
  const auto level = started("level");
  int updates = 0;
  level->interface().host_data = &updates;
  level->interface().event_updated = [](spa_soundsense* self, uint32_t) {
    return ++*static_cast<int*>(self->host_data);
  };
  const auto triggers = [&](const char* params, std::vector<float> samples) {
    set(*level, params);
    level->process(samples);
    return item(*level, "Alarm", "triggered");
  };
  EXPECT_TRUE(triggers(R"({"AlarmLevel": -140})", std::vector(99, 0.5f)));
  EXPECT_FALSE(triggers(R"({"AlarmLevel": -130})", std::vector(99, 0.5f)));
  EXPECT_FALSE(triggers(R"({"AlarmLevel": -140})", {}));
  EXPECT_TRUE(triggers(R"({"AlarmLevel": 0})", {0, 0, 0, 0, 0, 0, 0, 1, -1}));
  EXPECT_EQ(updates, 4);
  for (const float damaged : {-3e38f, INFINITY, NAN}) {
    for (const int place : {0, 63, 98}) {
      std::vector<float> samples(99, 0.5f);
      samples[place] = damaged;
      EXPECT_FALSE(triggers(R"({"AlarmLevel": -130})", samples)) << damaged << " at " << place;
      samples[70] = 0.6f;
      EXPECT_TRUE(triggers(R"({"AlarmLevel": -21})", samples)) << damaged << " at " << place;
    }
  }

  float quiet[2]{}, loud[]{1, -1};
  spa_chunk chunk{.size = sizeof loud};
  spa_data blocks[]{{.maxsize = sizeof quiet, .data = quiet, .chunk = &chunk},
                    {.maxsize = sizeof loud, .data = loud, .chunk = &chunk}};
  spa_buffer buffer{.n_datas = 2, .datas = blocks};
  for (const auto& [format, result] :
       {std::pair(SPA_AUDIO_FORMAT_F32P, 0), std::pair(SPA_AUDIO_FORMAT_F32_LE, -EINVAL)}) {
    EXPECT_EQ(level->start({{format, 0, 48000, 2}}), result);
    level->process(&buffer);
    EXPECT_EQ(item(*level, "Alarm", "triggered"), result == 0);
  }
}

TEST(Spl, PublishesEveryTwentyFifthBlockAndTakesSettingsOnTheWay) {
  const auto meter = Instance::load("spl");
  ASSERT_EQ(meter->start(mono_format(48000), correction("[1e5 text 7]")), 0);
  Sound sound{.buffer_frames = 100};
  sound.play(*meter, 25599.0 / 48000, 100, M_SQRT2);
  EXPECT_EQ(item(*meter, "SPL", "SPL"), 0);
  sound.play(*meter, 1.0 / 48000, 100, M_SQRT2);
  EXPECT_GT(item(*meter, "SPL", "SPL"), 70);
  sound.play(*meter, 8, 100, M_SQRT2);
  EXPECT_NEAR(item(*meter, "SPL", "SPL"), 80.9, 0.1);
  EXPECT_FALSE(item(*meter, "AboveThresholdUpper", "Detected"));

  EXPECT_EQ(set(*meter, R"({"Frequency": "Z", "Time": "fast", "ThresholdUpper": 160.5, "ThresholdLower": 150})"), -1);
  sound.play(*meter, 2, 100, M_SQRT2);
  EXPECT_NEAR(item(*meter, "SPL", "SPL"), 100, 0.1);
  EXPECT_TRUE(item(*meter, "AboveThresholdUpper", "Detected"));
  EXPECT_FALSE(item(*meter, "BelowThresholdLower", "Detected"));
  EXPECT_THAT(logged_by([&] { meter->process(std::vector<float>(6145)); }), HasSubstr("Overrun"));
}

TEST(Spl, RefusesWhatItCannotMeasure) {
  std::string many = "[";
  for (int i = 0; i < 256; ++i) many += "0.5 ";
  const struct {
    unsigned rate;
    Items config;
    int result;
    const char* message;
  } cases[] = {
      {48000, correction(many + "]"), 0, "Initializing SPL plugin for internal"},
      {48000, correction(many + "1]"), -EINVAL, "Syntax error in filter.correction.fs48000.fir"},
      {48000, correction("[]"), -EINVAL, "Syntax error in filter.correction.fs48000.fir"},
      {44100, correction(), -EINVAL, "Unsupported sample rate: 44100, must be 48000"},
      {48000, {{"line", "{}"}}, -1, "SPL for internal is not currently supported"},
      {48000, {{"internal", "[]"}}, -EINVAL, "Syntax error in SPL correction filter definition"},
      {48000, {{"internal", "{}"}}, -EINVAL, "section missing"},
      {48000, {{"internal", "{filter.correction.fs48000.iir.bm: [1 2 3 4 5 6 7 8 9 10]}"}}, -EINVAL, "iir.bm"},
  };
  const auto meter = Instance::load("spl");
  for (const auto& row : cases)
    EXPECT_THAT(logged_by([&] { EXPECT_EQ(meter->start(mono_format(row.rate), row.config), row.result); }),
                HasSubstr(row.message));
}

// When "Detected" is true after the onset of a burst above a quiet tone; zeros when it never is.
std::pair<double, double> detection_of(double seconds, double decibels, const char* params = "{}") {
  const auto detector = started("aad");
  Sound sound;
  sound.play(*detector, 10, 1000, 0.001);
  set(*detector, params);
  std::pair<double, double> span;
  double offset = 0;
  const auto note = [&](double now) {
    if (item(*detector, "Detected", "Detected")) span = {span.first ? span.first : offset + now, offset + now};
  };
  sound.play(*detector, seconds, 1000, 0.001 * std::pow(10, decibels / 20), note);
  offset = seconds;
  sound.play(*detector, 5, 1000, 0.001, note);
  return span;
}

TEST(Aad, DetectsWhatStandsOutUnlessItIsToldToIgnoreIt) {
  const auto from_to = [](double from, double to) {
    return testing::Pair(testing::DoubleNear(from, 0.025), testing::DoubleNear(to, 0.025));
  };
  EXPECT_THAT(detection_of(5, 20), from_to(0, 0));
  EXPECT_THAT(detection_of(1, 30), from_to(0.60, 1.31));
  EXPECT_THAT(detection_of(0.1, 55), from_to(0.09, 0.28));
  EXPECT_THAT(detection_of(1, 30, R"({"SpeakerActive": true})"), from_to(0, 0));
  EXPECT_THAT(detection_of(1, 30, R"({"IgnoreSound": 7})"), from_to(0, 0));
  EXPECT_THAT(detection_of(1, 30, R"({"IgnoreSound": 0, "Threshold": 48.5})"), from_to(0.60, 1.31));
}

TEST(Aad, HearsNothingInSteadyNoiseOrSilence) {
  for (const double amplitude : {0.1, 0.0}) {
    const auto detector = started("aad");
    Sound{.buffer_frames = 1024}.play(
        *detector, 60, 0, amplitude, [&](double now) { ASSERT_FALSE(item(*detector, "Detected", "Detected")) << now; });
  }
}

TEST(Aad, ReportsItsLevelsAndTakesPresets) {
  const auto detector = Instance::load("aad");
  EXPECT_EQ(detector->start(mono_format(44100)), -1);
  ASSERT_EQ(detector->start(mono_format(48000), {{"internal", R"({"a": [1], "offset.spl": 94.5})"}}), 0);
  Sound{.buffer_frames = 300}.play(*detector, 20, 1000, 0.1);
  EXPECT_NEAR(item(*detector, "LevelData", "Level"), -20, 0.11);
  EXPECT_NEAR(item(*detector, "LevelData", "EffectiveThreshold"), -10, 0.5);
  EXPECT_EQ(item(*detector, "LevelData", "OffsetSPL"), 94.5);

  EXPECT_THAT(logged_by([&] { set(*detector, R"({"LongTerm": -1.0, "Responsiveness": "medium", "Threshold": 5})"); }),
              HasSubstr("'float_val >= 0.f' failed"));
  EXPECT_EQ(text_of(detector->params()), R"({"Threshold":5.0,"Responsiveness":"medium","IgnoreSound":0})");
  Sound().play(*detector, 20, 100, 0.1);  // that preset has no A-weighting
  EXPECT_NEAR(item(*detector, "LevelData", "Level"), -20, 0.3);
  set(*detector, R"({"Responsiveness": "unknown"})");
  EXPECT_THAT(text_of(detector->params()), HasSubstr("fast"));
}

TEST(Aad, ReadsAChunkThatWrapsAndSkipsABadOne) {
  const auto detector = started("aad");
  std::vector<float> ring(480);  // ten periods
  for (std::size_t i = 0; i < ring.size(); ++i) ring[i] = 0.1 * std::sin(2 * M_PI * i / 48);
  spa_chunk chunk{.size = 4 * 100, .stride = 4}, bad{.size = 400, .stride = 8};
  spa_data blocks[]{{SPA_DATA_MemPtr, 0, -1, 0, 4 * 480, ring.data(), &bad},
                    {SPA_DATA_MemPtr, 0, -1, 0, 4 * 480, ring.data(), &chunk}};
  spa_buffer buffer{.n_datas = 2, .datas = blocks};
  for (int i = 0; i < 1000; ++i, chunk.offset += chunk.size) detector->process(&buffer);
  EXPECT_NEAR(item(*detector, "LevelData", "Level"), -20, 0.11);
}

struct Classification : testing::Test {
  std::string detected() {
    std::string names;
    for (const char* name : {"Tone500", "Tone1000", "Tone2000", "Tone4000"})
      if (item(*plugin, name, "Detected")) names += name;
    return names;
  }

  // The detection thread sets the pace.
  bool comes_to(const std::string& names, double frequency, double amplitude = 0.1) {
    for (int windows = 0; windows < 2000; ++windows) {
      sound.play(*plugin, 0.256, frequency, amplitude);
      if (detected() == names) return true;
      std::this_thread::sleep_for(std::chrono::milliseconds(5));
    }
    return false;
  }

  std::unique_ptr<Instance> plugin = started("classification");
  Sound sound{16000};
};

TEST_F(Classification, NamesEachToneAtAnyLoudnessAndNothingElse) {
  for (const auto& [frequency, amplitude] : {std::pair(500, 1.0), {1000, 1e-5}, {2000, 0.1}, {4000, 0.1}})
    EXPECT_TRUE(comes_to("Tone" + std::to_string(frequency), frequency, amplitude));
  set(*plugin, R"({"EnableTone500": false, "EnableTone2000": false, "EnableSceneData": true})");
  EXPECT_THAT(text_of(plugin->events()),
              HasSubstr(R"({"Report":true,"Class":"Tone1000 Tone4000","Confidence":"0.00 )"));
  for (const auto& [frequency, amplitude] : {std::pair(0, 0.5), {0, 0}, {1500, 0.1}, {500, 0.1}}) {
    EXPECT_TRUE(comes_to("Tone1000", 1000));
    EXPECT_TRUE(comes_to("", frequency, amplitude));
  }
}

TEST_F(Classification, IsDeafWhileTheSpeakerPlaysAndFourWindowsLonger) {
  ASSERT_TRUE(comes_to("Tone1000", 1000));
  set(*plugin, R"({"IndicateInternalSpeakerActive": true})");
  ASSERT_TRUE(comes_to("", 1000));
  set(*plugin, R"({"IndicateInternalSpeakerActive": false})");
  const long frames = sound.frames;
  ASSERT_TRUE(comes_to("Tone1000", 1000));
  EXPECT_GE(sound.frames - frames, 4 * 4096);
}

TEST_F(Classification, GoesOnAfterAPauseAndClearsItsResultsAfterAFailure) {
  std::this_thread::sleep_for(std::chrono::milliseconds(2200));
  ASSERT_TRUE(comes_to("Tone1000", 1000));
  base::write_text(faults_folder() + "tivanRunJob", "");
  EXPECT_TRUE(comes_to("", 1000));
  std::filesystem::rename(faults_folder() + "tivanRunJob", faults_folder() + "tivanConnect");
  EXPECT_THAT(logged_by([&] { EXPECT_EQ(plugin->start(mono_format(16000)), -1); }),
              HasSubstr("Error starting detector."));
  std::filesystem::remove(faults_folder() + "tivanConnect");
  ASSERT_EQ(plugin->start(mono_format(16000)), 0);
  EXPECT_TRUE(comes_to("Tone1000", 1000));
}

TEST_F(Classification, RefusesClassesThatTheModelLacks) {
  const std::pair<std::string, const char*> cases[] = {
      {"[]", "classes is 0"},
      {"Tone500", "classes is 0"},
      {"[a b c d e]", "classes is 5"},
      {"[Tone500 tone1000]", "Class tone1000 does not exist in model."},
      {"[Tone500 " + std::string(54, 'x') + "]", "n_used_classes: 2, class names: 1"}};
  for (const auto& row : cases)
    EXPECT_THAT(logged_by([&] {
                  EXPECT_FALSE(Instance::load("classification", {{"classes", row.first}}));
                }),
                HasSubstr(row.second));
}

TEST_F(Classification, CountsCoughsOfAModelThatKnowsThem) {
  const std::string path = std::string(models_folder) + "audio_model_metadata.pb", original = base::read_text(path);
  // The name gets shorter, and a field that nobody knows takes up the room.
  base::write_text(path, std::string(original).replace(original.find("\7Tone500"), 8, "\5Cough\x78\1"));
  plugin = Instance::load("classification", {{"classes", "[CoughingFit]"}});
  base::write_text(path, original);
  ASSERT_EQ(plugin->start(mono_format(16000)), 0);
  set(*plugin, R"({"CoughingFitDuration": 31, "NumberOfCoughs": 0})");
  EXPECT_THAT(text_of(plugin->params()), HasSubstr(R"("CoughingFitDuration":30,"NumberOfCoughs":1})"));
  EXPECT_EQ(plugin->methods().enum_props(plugin->object(), 2, nullptr, nullptr), 3);
  EXPECT_EQ(plugin->methods().enum_props(plugin->object(), 3, nullptr, nullptr), -1);

  sound.play(*plugin, 0.3, 500, 0.1);  // one window; empty buffers then fetch its result
  for (int tries = 0; tries < 2000 && !item(*plugin, "CoughingFit", "Detected"); ++tries) {
    std::this_thread::sleep_for(std::chrono::milliseconds(5));
    plugin->process(std::span<const float>());
  }
  EXPECT_TRUE(item(*plugin, "CoughingFit", "Detected"));
}

}  // namespace
}  // namespace platform::analytics_host
