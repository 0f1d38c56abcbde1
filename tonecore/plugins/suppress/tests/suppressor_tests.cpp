#include <gmock/gmock.h>
#include <numeric>

#include "base/tests/allocation_counter.h"
#include "tonecore/plugins/suppress/suppressor.h"

namespace tonecore::suppress {
namespace {

using Samples = std::vector<float>;
using testing::Each;

const std::string single = "microphones 0\nreference 1";

struct Host {
  explicit Host(std::vector<std::string> blocks = {single}) : plugin(std::move(blocks)) {
    for (auto index = +port::spillover; index < port::count; ++index) plugin.connect_port(index, &controls[index]);
    plugin.activate();
  }
  void run(float* input, float* output, std::size_t frames) {
    plugin.connect_port(0, input);
    plugin.connect_port(port::first_output, output);
    plugin.run(frames);
  }
  Samples run_ones(std::size_t frames) {
    Samples ones(frames, 1), output(frames, -1);
    run(ones.data(), output.data(), frames);
    return output;
  }

  std::array<float, port::count> controls{};
  Suppressor plugin;
};

TEST(Suppressor, SpilloverDelaysBy64FramesForEveryBlockSizeInPlaceToo) {
  Samples ramp(1000), delayed(ramp.size());
  std::iota(ramp.begin(), ramp.end(), 1);
  std::iota(delayed.begin() + 64, delayed.end(), 1);
  for (std::size_t block = 1; block <= 300; ++block) {
    for (const bool in_place : {false, true}) {
      Host host;
      host.controls[port::spillover] = 1;
      Samples input = ramp, apart(ramp.size());
      Samples& output = in_place ? input : apart;
      for (std::size_t at = 0; at < ramp.size(); at += block) {
        host.run(&input[at], &output[at], std::min(block, ramp.size() - at));
      }
      ASSERT_TRUE(output == delayed) << block << (in_place ? " in place" : "");
    }
  }
}

TEST(Suppressor, WithoutSpilloverWholeBlocksAreNotDelayed) {
  Host host;
  EXPECT_THAT(host.run_ones(128), Each(1));
  EXPECT_EQ(std::ranges::count(host.run_ones(100), 0), 64) << "another size brings the delay";
  host.controls[port::spillover] = -1;
  EXPECT_EQ(std::ranges::count(host.run_ones(100), -1), 36) << "or leaves its rest alone";
}

TEST(Suppressor, NoOldSoundReturnsWhenTheBlocksChangeOrTheKitWasAway) {
  for (const float config : {0, 1}) {
    Host host({single, "nonsense"});
    host.run_ones(100);
    host.controls[port::active_config] = config;
    host.run_ones(128);
    host.controls[port::active_config] = 0;
    Samples silence(100), output(100, -1);
    host.run(silence.data(), output.data(), output.size());
    EXPECT_THAT(output, Each(0)) << config;
  }
}

TEST(Suppressor, AControlCountsWhileItIsActivatedAndAgainAfterTheKitsRestart) {
  Host host({single, single});
  host.controls[port::output_gain] = 0.5;
  EXPECT_THAT(host.run_ones(64), Each(1));
  host.controls[port::activate_output_gain] = 1;
  EXPECT_THAT(host.run_ones(64), Each(0.5));
  host.controls[port::active_config] = 1.9F;
  EXPECT_THAT(host.run_ones(64), Each(0.5));
}

TEST(Suppressor, IsSilentWhileTheKitHasFailedToStart) {
  Host host({"nonsense", single});
  host.controls[port::activate_output_gain] = host.controls[port::output_gain] = 1;
  for (const auto& [config, expected] : {std::pair{0.F, 0.F}, {1, 1}, {1e30F, 1}, {NAN, 1}, {0, 0}}) {
    host.controls[port::active_config] = config;
    EXPECT_THAT(host.run_ones(64), Each(expected)) << config;
  }
}

TEST(Suppressor, MovingControlsAllocateNothingAndTheKitKnowsEveryCode) {
  Host host({single, single});
  Samples samples(100, 0.1F);
  testing::internal::CaptureStderr();
  const std::size_t before = base::allocations();
  for (int step = 0; step < 50; ++step) {
    host.controls[port::spillover] = static_cast<float>(step % 3 - 1);
    std::fill(&host.controls[port::activate_noise_suppression], host.controls.end(), step % 4 / 4.F);
    host.run(samples.data(), samples.data(), samples.size());
  }
  EXPECT_EQ(base::allocations(), before);
  EXPECT_EQ(testing::internal::GetCapturedStderr(), "");
}

TEST(Descriptors, TheLaterInputsPassThroughAndOnly48KilohertzIsSuppressed) {
  const LADSPA_Descriptor &passthru = *ladspa_descriptor(0), &last = *ladspa_descriptor(4);
  EXPECT_EQ(ladspa_descriptor(5), nullptr);
  EXPECT_STREQ(last.PortNames[163], "Output EQ Band 23812 Hz");
  EXPECT_EQ(last.instantiate(&last, 44100), nullptr);

  float ports[]{1, 2, 3, 4, 0, 0, -1};
  LADSPA_Handle instance = passthru.instantiate(&passthru, 8000);
  for (std::size_t index = 0; index < std::size(ports); ++index) passthru.connect_port(instance, index, &ports[index]);
  passthru.run(instance, 1);
  EXPECT_EQ(ports[4], 0);
  ports[6] = 0;
  passthru.run(instance, 1);
  EXPECT_THAT(ports, testing::ElementsAre(1, 2, 3, 4, 3, 4, 0));
  passthru.cleanup(instance);
}

}  // namespace
}  // namespace tonecore::suppress
