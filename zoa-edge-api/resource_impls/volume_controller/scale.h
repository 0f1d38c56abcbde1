// Between a class setting's gain in dB and a controller's volume in percent. 0 to 100 percent span -60 dB to the
// maximum, which is 0 dB for all but music; a maximum above that counts as 0 dB. Free of state.
#pragma once

namespace zoa_edge_api::volume_controller {

inline constexpr float full_volume = 100;

// A gain between the maximum and 0 dB gives more than 100.
float volume_of_gain(float gain, float maximum = 0);
// As a music controller is read: under a maximum above 0 dB it shows 0.
float music_volume_of_gain(float gain, float maximum);
// Volume 0 is -96 dB.
float gain_of_volume(float volume, float maximum = 0);

}  // namespace zoa_edge_api::volume_controller
