#include <audio_model_metadata.pb-c.h>
#include <cmath>
#include <gmock/gmock.h>
#include <syslog.h>

#include "base/owned.h"
#include "base/tests/support.h"

// In the place of the built-in model, so that each test can have its own.
#define inference_model_bin built_in_bytes
#define inference_model_bin_len built_in_length
#include "analytics/earnet/earnet.h"
#undef inference_model_bin
#undef inference_model_bin_len
extern "C" {
char inference_model_bin[256];
int inference_model_bin_len;
}

namespace {

using testing::ElementsAre;
using testing::FloatNear;
using testing::HasSubstr;

// Sixteen samples at 16 Hz give the shares of 1 to 3 Hz and of 5 to 7 Hz; the classes name the outputs in reverse.
struct Detector : testing::Test {
  Detector() {
    openlog("", LOG_PERROR, LOG_USER);
    setenv("TIVAN_FAULTS", folder.path().c_str(), true);
    build_in("tivan-model floats 2 2  8 0 -4  0 8 -4");
    base::write_text(folder / "bands", "tivan-model bands 16 2 16  1 3  5 7");
    input = {input.base, 16, 16, 1};
    samples.n_shapes = two.n_shapes = scores.n_shapes = 2;
    samples.shapes = samples_shape;
    two.shapes = two_shape;
    scores.shapes = scores_shape;
    scores.format = AUDIO_MODEL_METADATA__DATA_FORMAT__FLOAT32;
    spectrogram = {spectrogram.base, &samples, 1, outputs};
    high = {high.base, 1, const_cast<char*>("High")};
    low = {low.base, 0, const_cast<char*>("Low")};
    model = {model.base, &two, &scores, 2, classes};
    metadata.settings = &input;
    metadata.classification_model = &model;
    metadata.preprocessing_case = AUDIO_MODEL_METADATA__METADATA__PREPROCESSING_SPECTROGRAM_MODEL;
    metadata.spectrogram_model = &spectrogram;
  }

  static void build_in(std::string_view text) { inference_model_bin_len = text.copy(inference_model_bin, 256); }

  std::string packed() const {
    std::string bytes(audio_model_metadata__metadata__get_packed_size(&metadata), '\0');
    audio_model_metadata__metadata__pack(&metadata, reinterpret_cast<uint8_t*>(bytes.data()));
    return bytes;
  }

  // Gives what was logged.
  std::string create(const std::string& bytes) {
    base::write_text(folder / "metadata", bytes);
    detector.reset();
    testing::internal::CaptureStderr();
    settings.reset(earnet_detector_create_settings((folder / "metadata").c_str()));
    const std::string path = folder / "bands";
    const earnet_detector_create_info info{path.c_str(), nullptr, chip, settings.get()};
    detector.reset(earnet_detector_create(&info));
    return testing::internal::GetCapturedStderr();
  }

  // Nothing when the run fails.
  std::vector<float> scores_of(double frequency, int count = 16) {
    std::vector<float> tone, found;
    for (int i = 0; i < count; ++i) tone.push_back(0.001 * std::cos(2 * M_PI * frequency * i / 16));
    earnet_samples window{count, tone.data()};
    if (earnet_detector_run(detector.get(), &window) != 0) return {};
    const earnet_detections* all = earnet_detector_get_all_detections(detector.get());
    for (int i = 0; i < all->count; ++i) found.push_back(all->entries[i].score);
    return found;
  }

  base::TemporaryDirectory folder;
  const char* chip = "i.MX8MM";
  int32_t samples_shape[2]{1, 16}, two_shape[2]{1, 2}, scores_shape[2]{1, 2};
  AudioModelMetadata__InputSettings input = AUDIO_MODEL_METADATA__INPUT_SETTINGS__INIT;
  AudioModelMetadata__Tensor samples = AUDIO_MODEL_METADATA__TENSOR__INIT, two = samples, scores = samples,
                             *outputs[1]{&two};
  AudioModelMetadata__SpectrogramModel spectrogram = AUDIO_MODEL_METADATA__SPECTROGRAM_MODEL__INIT;
  AudioModelMetadata__ObjectClass high = AUDIO_MODEL_METADATA__OBJECT_CLASS__INIT, low = high, *classes[2]{&high, &low};
  AudioModelMetadata__ClassificationModel model = AUDIO_MODEL_METADATA__CLASSIFICATION_MODEL__INIT;
  AudioModelMetadata__Metadata metadata = AUDIO_MODEL_METADATA__METADATA__INIT;
  base::Owned<earnet_detector_settings, earnet_detector_delete_settings> settings;
  base::Owned<earnet_detector, earnet_detector_delete> detector;
};

const auto yes = FloatNear(0.982, 0.003), no = FloatNear(0.018, 0.003);

TEST_F(Detector, ScoresItsClassesOnEveryChip) {
  base::write_text(folder / "google-edge-tpu-tflite", "");
  for (const char* name :
       {"i.MX8MM", "Ambarella CV25", "Dizo Nubrel-9", "Dizo Nubrel-8", "Dizo Nubrel-7", "Mediatek MT8139"}) {
    chip = name;
    ASSERT_EQ(create(packed()), "") << chip;
    EXPECT_FALSE(earnet_detector_get_all_detections(detector.get()));
    EXPECT_THAT(scores_of(2), ElementsAre(no, yes)) << chip;
    EXPECT_THAT(scores_of(6), ElementsAre(yes, no)) << chip;
  }
  EXPECT_STREQ(settings->classes[0].name, "High");
  EXPECT_EQ(settings->classes[0].threshold, -10);
}

TEST_F(Detector, TakesBytesAndDoesWithoutASpectrogram) {
  build_in("tivan-model bytes 2 2  0 0 -4  4000 0 0");
  metadata.preprocessing_case = AUDIO_MODEL_METADATA__METADATA__PREPROCESSING__NOT_SET;
  scores.format = AUDIO_MODEL_METADATA__DATA_FORMAT__UINT8;
  input.number_of_samples = 2;
  ASSERT_EQ(create(packed()), "");
  EXPECT_THAT(scores_of(0, 2), ElementsAre(yes, no));  // not normalised, or the first would be 1
}

TEST_F(Detector, AFailedRunKeepsTheLastScoresAndTheDetector) {
  create(packed());
  scores_of(2);
  EXPECT_TRUE(scores_of(6, 15).empty());
  base::write_text(folder / "tivanRunJob", "");
  EXPECT_TRUE(scores_of(6).empty());
  EXPECT_THAT(earnet_detector_get_all_detections(detector.get())->entries[1].score, yes);
  std::filesystem::remove(folder / "tivanRunJob");
  EXPECT_THAT(scores_of(6), ElementsAre(yes, no));
}

TEST_F(Detector, IsRefusedWithAReason) {
  const std::pair<const char*, void (*)(Detector&)> cases[] = {
      {"built without a model", [](Detector&) { build_in(""); }},
      {"Error loading model", [](Detector&) { build_in("\x1c\1\1\1TFL3"); }},
      {"Add support for chip Z80", [](Detector& d) { d.chip = "Z80"; }},
      {"lacks settings", [](Detector& d) { d.metadata.settings = nullptr; }},
      {"lacks a needed message", [](Detector& d) { d.spectrogram.n_outputs = 0; }},
      {"lacks a needed message", [](Detector& d) { d.model.class_predictions = nullptr; }},
      {"class_index 2", [](Detector& d) { d.high.class_index = 2; }},
      {"class_index -1", [](Detector& d) { d.low.class_index = -1; }},
      {"17 samples", [](Detector&) { setenv("EARNET_OVERRIDE_INPUT_SIZE", "17", true); }},
      {"Mismatch between preproc input", [](Detector& d) { d.samples_shape[1] = 32; }},
      {"Mismatch between inference output", [](Detector& d) { d.scores_shape[1] = 3; }},
      {"3 scores", [](Detector& d) { d.scores_shape[1] = 3, d.chip = "Dizo Nubrel-9"; }},
      {"stride 0", [](Detector&) { build_in("tivan-model bytes 2 2  8 0 -4  0 8 -4"); }},
      {"Error connecting", [](Detector& d) { base::write_text(d.folder / "tivanConnect", ""); }},
      {"Failed to get fd", [](Detector& d) { base::write_text(d.folder / "tivanGetTensorFd", ""); }},
      {"Failed to allocate output", [](Detector& d) { base::write_text(d.folder / "tivanAllocModelOutputs", ""); }},
  };
  for (const auto& [reason, spoil] : cases) {
    struct : Detector {
      void TestBody() override {}
    } fresh;
    spoil(fresh);
    EXPECT_THAT(fresh.create(fresh.packed()), HasSubstr(reason));
    EXPECT_FALSE(fresh.detector) << reason;
    unsetenv("EARNET_OVERRIDE_INPUT_SIZE");
  }
}

// For the sanitizers.
TEST_F(Detector, SurvivesAnyDamagedByteOfItsMetadata) {
  chip = "Dizo Nubrel-9";  // whose output shape is not compared
  const std::string sound = packed();
  for (size_t at = 0; at < sound.size(); ++at) {
    for (const int value : {0, 3, 0x7f, 0xff}) {
      std::string damaged = sound;
      damaged[at] = static_cast<char>(value);
      create(damaged);
      if (detector) scores_of(2, settings->input_size);
    }
  }
}

}  // namespace
