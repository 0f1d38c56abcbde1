#include "exaudio.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <optional>
#include <speex/speex_echo.h>
#include <speex/speex_preprocess.h>
#include <sstream>
#include <vector>

#include "base/owned.h"

namespace {

constexpr int sample_rate = 48000;
constexpr int longest_tail = 1000;  // ms
constexpr float full_scale = 32768;

using Block = std::array<float, EXAUDIO_FRAMES>;
using WholeBlock = std::array<spx_int16_t, EXAUDIO_FRAMES>;

struct Layout {
  std::vector<std::vector<int>> microphones;  // for each output
  std::vector<int> reference;
  int tail = 100;
};

std::optional<Layout> read_layout(std::string_view text) {
  Layout layout;
  std::istringstream lines{std::string(text)};
  for (std::string line, key; std::getline(lines, line);) {
    std::istringstream words(line.substr(0, line.find('#')));
    if (!(words >> key)) continue;
    std::vector<int> numbers;
    for (int number; words >> number;) numbers.push_back(number);
    if (!words.eof() || numbers.empty()) return std::nullopt;

    const auto [least, most] = std::ranges::minmax(numbers);
    const bool inputs = least >= 0 && most < EXAUDIO_INPUTS;
    if (key == "microphones" && inputs) {
      layout.microphones.push_back(numbers);
    } else if (key == "reference" && inputs) {
      layout.reference = numbers;
    } else if (key == "tail" && numbers.size() == 1 && least > 0 && most <= longest_tail) {
      layout.tail = most;
    } else {
      return std::nullopt;
    }
  }
  if (layout.microphones.empty() || layout.microphones.size() > EXAUDIO_OUTPUTS) return std::nullopt;
  return layout;
}

// Of those inputs that are in use.
Block mean(const exaudio_process_state& state, const std::vector<int>& inputs) {
  Block sum{};
  const auto used = static_cast<float>(std::ranges::count_if(inputs, [&](int input) { return state.inputs[input]; }));
  for (const int input : inputs) {
    if (!state.inputs[input]) continue;
    for (std::size_t i = 0; i < sum.size(); ++i) sum[i] += state.inputs[input][i] / used;
  }
  return sum;
}

WholeBlock whole_numbers(const Block& block) {
  WholeBlock whole;
  std::ranges::transform(block, whole.begin(), [](float sample) {
    return std::isnan(sample) ? 0 : std::lrint(std::clamp(sample * full_scale, -full_scale, full_scale - 1));
  });
  return whole;
}

// The parameters that are accepted without effect: block and group, first index, count.
struct Group {
  std::uint32_t first, count;
};
constexpr Group without_effect[]{{0x06040001, 1}, {0x06020000, 7}, {0x06030000, 7}, {0x0f010000, 128}};
constexpr std::uint32_t enable_noise_suppression = 0x01010000, enable_echo_suppression = 0x01010001,
                        output_gain = 0x01020000;

}  // namespace

struct exaudio_kit {
  struct Channel {
    base::Owned<SpeexEchoState, speex_echo_state_destroy> echo;
    base::Owned<SpeexPreprocessState, speex_preprocess_state_destroy> noise;
  };

  explicit exaudio_kit(Layout given) : layout(std::move(given)), channels(layout.microphones.size()) {
    for (Channel& channel : channels) {
      channel.echo.reset(speex_echo_state_init(EXAUDIO_FRAMES, layout.tail * sample_rate / 1000));
      int rate = sample_rate;
      speex_echo_ctl(channel.echo.get(), SPEEX_ECHO_SET_SAMPLING_RATE, &rate);
      channel.noise.reset(speex_preprocess_state_init(EXAUDIO_FRAMES, sample_rate));
    }
  }

  void suppress(Channel& channel, Block& block, const Block& reference) const {
    WholeBlock whole = whole_numbers(block);
    if (suppresses_echo) {
      const WholeBlock heard = whole;
      speex_echo_cancellation(channel.echo.get(), heard.data(), whole_numbers(reference).data(), whole.data());
    }
    if (suppresses_noise) speex_preprocess_run(channel.noise.get(), whole.data());
    std::ranges::transform(whole, block.begin(), [](spx_int16_t sample) { return sample / full_scale; });
  }

  Layout layout;
  std::vector<Channel> channels;
  bool suppresses_noise = false, suppresses_echo = false;
  float gain = 1;
};

int exaudio_process_init(exaudio_process_state* state, const void* parameters, size_t size) try {
  if (!state || !parameters) return EXAUDIO_FAILED;
  state->kit = nullptr;
  auto layout = read_layout({static_cast<const char*>(parameters), size});
  if (!layout) return EXAUDIO_FAILED;
  state->kit = new exaudio_kit(std::move(*layout));
  return EXAUDIO_OK;
} catch (const std::exception&) {
  return EXAUDIO_FAILED;
}

void exaudio_process_exit(exaudio_process_state* state) {
  delete state->kit;
  state->kit = nullptr;
}

int exaudio_process_set_param(exaudio_process_state* state, uint32_t code, float value) {
  if (!state->kit || !std::isfinite(value)) return EXAUDIO_FAILED;
  if (code == enable_noise_suppression) {
    state->kit->suppresses_noise = value > 0;
  } else if (code == enable_echo_suppression) {
    state->kit->suppresses_echo = value > 0;
  } else if (code == output_gain) {
    state->kit->gain = value;
  } else if (std::ranges::none_of(without_effect, [&](Group group) { return code - group.first < group.count; })) {
    return EXAUDIO_INVALID_INDEX;
  }
  return EXAUDIO_OK;
}

void exaudio_process_proc(exaudio_process_state* state) {
  exaudio_kit& kit = *state->kit;
  std::array<Block, EXAUDIO_OUTPUTS> results{};  // no output is written before all inputs are read
  const Block reference = mean(*state, kit.layout.reference);
  for (std::size_t output = 0; output < kit.channels.size(); ++output) {
    results[output] = mean(*state, kit.layout.microphones[output]);
    if (kit.suppresses_echo || kit.suppresses_noise) kit.suppress(kit.channels[output], results[output], reference);
  }
  for (std::size_t output = 0; output < results.size(); ++output) {
    if (!state->outputs[output]) continue;
    std::ranges::transform(results[output], state->outputs[output], [&](float sample) { return sample * kit.gain; });
  }
}
