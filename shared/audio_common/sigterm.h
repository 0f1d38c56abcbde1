// The signal set with which a service waits for SIGTERM, once in its life.
#pragma once

#include <boost/asio/signal_set.hpp>
#include <csignal>

namespace audio_common {

// When it goes the service is ending, and a further SIGTERM is ignored. Asio's own would let that one end the process
// in the middle of its last work.
class SigtermSet : public boost::asio::signal_set {
 public:
  using boost::asio::signal_set::signal_set;

  ~SigtermSet() {
    boost::system::error_code ignored;
    clear(ignored);
    std::signal(SIGTERM, SIG_IGN);
  }
};

}  // namespace audio_common
