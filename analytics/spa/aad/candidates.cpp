#include "analytics/spa/aad/candidates.h"

#include <algorithm>
#include <cmath>
#include <syslog.h>

namespace analytics::spa::aad {

void Candidates::set_triggers(std::span<const Trigger> triggers) {
  n_triggers_ = std::min(triggers.size(), triggers_.size());
  for (std::size_t i = 0; i < n_triggers_; ++i) {
    triggers_[i] = triggers[i];
    trigger_blocks_[i] = static_cast<int>(std::ceil(triggers[i].time / block_seconds_));
  }
}

void Candidates::reset() {
  due_count_ = 0;
  segments_ = {};
  segment_cur_ = 1;
  segments_[1].start = 1;
}

void Candidates::start(std::uint64_t block, float norm, float level) {
  if (due_count_ < due_.size()) schedule({.start = block, .norm = norm, .level = level}, block);
}

void Candidates::schedule(Candidate candidate, std::uint64_t block) {
  candidate.last = block;
  candidate.deadline = std::max(candidate.start + trigger_blocks_[candidate.stage], block + 1);
  candidate.segment = segment_cur_;
  ++segments_[segment_cur_].refs;

  const auto end = due_.begin() + due_count_++;
  const auto place = candidate.deadline <= due_[0].deadline
                         ? due_.begin()
                         : std::ranges::upper_bound(due_.begin(), end, candidate.deadline, {}, &Candidate::deadline);
  std::move_backward(place, end, end + 1);
  *place = candidate;
}

double Candidates::sum_since(std::uint64_t block) const {
  double sum = 0;
  for (auto i = segment_before(segment_cur_); i != segment_cur_ && segments_[i].start >= block; i = segment_before(i))
    sum += segments_[i].sum;
  return sum;
}

std::optional<Candidates::Confirmed> Candidates::next_confirmed(std::uint64_t block) {
  while (due_count_ > 0 && due_[0].deadline <= block) {
    Candidate candidate = due_[0];
    std::shift_left(due_.begin(), due_.begin() + due_count_--, 1);
    int& refs = segments_[candidate.segment].refs;
    refs = std::max(refs - 1, 0);

    const double sum = sum_since(candidate.last), age = static_cast<double>(block - candidate.start);
    const double allowance = candidate.level * (age + 1);
    const double excess = candidate.norm * (candidate.acc + sum) - allowance;
    const Trigger& trigger = triggers_[candidate.stage];
    if (static_cast<float>(block_seconds_ * excess) * trigger.time >
        trigger.factor * static_cast<float>(age * block_seconds_))
      return Confirmed{candidate.start, candidate.last};
    if (candidate.stage + 1 >= n_triggers_) continue;

    // The onset counts half.
    candidate.acc += candidate.stage == 0 ? sum / 2 + allowance / candidate.norm / 2 : sum;
    ++candidate.stage;
    schedule(candidate, block);
  }
  return {};
}

void Candidates::add_level(std::uint64_t block, float short_term) {
  Segment& open = segments_[segment_cur_];
  if (open.refs == 0) {
    segments_[segment_before(segment_cur_)].sum += short_term;
    return;
  }
  open.start = block;
  open.sum = short_term;
  segment_cur_ = (segment_cur_ + 1) % segments_.size();
  Segment& next = segments_[segment_cur_];
  if (next.refs > 0) syslog(LOG_ERR, "NO FREE PART TO START PARTIAL SUM");
  next.refs = 0;
  next.sum = 0;
}

}  // namespace analytics::spa::aad
