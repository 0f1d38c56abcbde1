// How long a player waits for a web-radio station, and for what.
#pragma once

#include <chrono>

namespace trackvault::player::station_waits {

using std::chrono::seconds;

// For an answer, before it is given up.
inline constexpr seconds connection{10};  // a name server that is down takes five of them
inline constexpr seconds playlist{10};    // to its end
inline constexpr seconds sound{30};       // a stream has no end, but a station that hangs must be left

// Before it is asked again. The first two are the longest of several waits, of 1, 2, 4 ... seconds.
inline constexpr seconds refused_login{4};  // where each user may listen once, a server sees late that one has left
inline constexpr seconds failure{60};       // no connection, or a stream that broke off
inline constexpr seconds unplayable{60};    // what it sends was never heard

// One that was heard for so long before it failed is asked again at once.
inline constexpr seconds heard_enough{1};
inline constexpr seconds heard_enough_before_underrun{60};

// For so much of its sound, before it is played.
inline constexpr seconds prefetch{3};
inline constexpr seconds speed_test{30};  // after an underrun; only the last of it is played

}  // namespace trackvault::player::station_waits
