// Sounds that rose above the background and wait to be confirmed. Each is checked at up to four later moments against
// the short-term level summed since its start. Time is counted in blocks. Belongs to the follower; allocates nothing.
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <span>

namespace analytics::spa::aad {

// At `time` seconds after its start, a sound is confirmed when its excess has reached `factor`.
struct Trigger {
  float time, factor;
};

class Candidates {
 public:
  struct Confirmed {
    std::uint64_t start, last;  // where it began, and where it was checked before
  };

  explicit Candidates(float block_seconds) : block_seconds_(block_seconds) {}

  void set_triggers(std::span<const Trigger> triggers);  // the first four
  int first_trigger_blocks() const { return trigger_blocks_[0]; }
  void reset();

  // For each block, in this order. `norm` scales a level so that the threshold is 1; `level` is the threshold.
  // Nothing starts while 31 are pending.
  void start(std::uint64_t block, float norm, float level);
  std::optional<Confirmed> next_confirmed(std::uint64_t block);  // until there is none
  void add_level(std::uint64_t block, float short_term);

 private:
  struct Candidate {
    std::uint64_t start, last, deadline;
    double acc;  // the sum up to `last`
    float norm, level;
    std::size_t stage, segment;
  };
  // The running sum, split wherever a candidate began or was checked: so a block adds to one sum, not to 31.
  struct Segment {
    std::uint64_t start;
    double sum;
    int refs;
  };

  void schedule(Candidate candidate, std::uint64_t block);
  double sum_since(std::uint64_t block) const;
  std::size_t segment_before(std::size_t index) const { return (index - 1) % segments_.size(); }

  float block_seconds_;
  std::array<Trigger, 4> triggers_{};
  std::array<int, 4> trigger_blocks_{};
  std::size_t n_triggers_ = 0;
  std::array<Candidate, 31> due_{};  // by deadline
  std::size_t due_count_ = 0;
  std::array<Segment, 32> segments_{};
  std::size_t segment_cur_ = 1;
};

}  // namespace analytics::spa::aad
