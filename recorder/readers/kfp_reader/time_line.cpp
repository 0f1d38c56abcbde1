#include "recorder/readers/kfp_reader/time_line.h"

#include <cstdlib>

namespace recorder::kfp {

constexpr std::int64_t longest_step = 5'000'000;  // far more than a packet lasts

bool TimeLine::place(AVPacket& packet) {
  const auto is_near = [](std::int64_t step) { return std::abs(step) <= longest_step; };
  const bool goes_on = packet.duration > 0 && is_near(packet.duration);
  if (!goes_on && !end_) return false;

  // A packet may well be far from the last one, as after a loss. Then the next one goes on from there.
  const bool is_wrong = !goes_on && !is_near(packet.pts - *end_);
  if (is_wrong) {
    packet.pos += *end_ - packet.pts;
    packet.pts = packet.dts = *end_;
  }
  if (is_wrong || !is_near(packet.duration)) packet.duration = usual_duration_;
  if (goes_on) usual_duration_ = packet.duration;
  end_ = packet.pts + packet.duration;
  return true;
}

}  // namespace recorder::kfp
