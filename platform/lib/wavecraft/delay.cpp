#include <algorithm>
#include <memory>
#include <vector>

#include "wavecraft.h"

struct wc_delay {
  std::vector<float> ring;
  std::size_t oldest = 0;
};

wc_delay* wc_delay_new(size_t length, float fill) {
  std::unique_ptr<wc_delay> delay(new (std::nothrow) wc_delay);
  return wc_delay_update(delay.get(), length, fill) ? delay.release() : nullptr;
}

bool wc_delay_update(wc_delay* delay, size_t length, float fill) try {
  if (!delay) return false;
  if (length == delay->ring.size()) return true;
  delay->ring.assign(length, fill);
  delay->oldest = 0;
  return true;
} catch (const std::exception&) {
  return false;
}

bool wc_delay_process(wc_delay* delay, const float* input, float* output, size_t count) {
  if (!delay || !input || !output) return false;
  auto& [ring, oldest] = *delay;
  if (ring.empty()) {
    if (input != output) std::copy_n(input, count, output);
    return true;
  }
  for (std::size_t done = 0; done < count;) {
    const std::size_t part = std::min(count - done, ring.size() - oldest);
    float* stored = ring.data() + oldest;
    if (input == output) {
      std::swap_ranges(stored, stored + part, output + done);
    } else {
      std::copy_n(stored, part, output + done);
      std::copy_n(input + done, part, stored);
    }
    done += part;
    oldest = oldest + part == ring.size() ? 0 : oldest + part;
  }
  return true;
}

void wc_delay_free(wc_delay* delay) { delete delay; }
