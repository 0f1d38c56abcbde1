// The two kinds of model that the stand-in computes. A file is words and numbers, separated by white space:
//
//   tivan-model bands SAMPLES BANDS RATE     then each band's lowest and highest frequency. Gives each band's share of
//                                            the energy of the samples, whose number is a power of two; 0 in silence.
//   tivan-model floats|bytes INPUTS OUTPUTS  then each output's weights and its bias: one dense layer with a logistic
//                                            output, from 0 to 1 or from 0 to 255.
//
// Input and output have the shape 1 x n; inputs are floats.
#pragma once

#include <optional>
#include <span>
#include <string>
#include <vector>

namespace platform::tivan {

class Model {
 public:
  static std::optional<Model> parse(const std::string& text);

  std::size_t inputs() const { return inputs_; }
  std::size_t outputs() const { return outputs_; }
  std::size_t output_element_size() const { return kind_ == Kind::bytes ? 1 : sizeof(float); }

  // The output tensor's bytes.
  std::string run(std::span<const float> input) const;

 private:
  enum class Kind { bands, floats, bytes };

  std::vector<float> band_shares(std::span<const float> samples) const;
  std::vector<float> dense_layer(std::span<const float> input) const;

  Kind kind_ = Kind::bands;
  std::size_t inputs_ = 0, outputs_ = 0;
  std::vector<float> numbers_;  // all after the two sizes
};

}  // namespace platform::tivan
