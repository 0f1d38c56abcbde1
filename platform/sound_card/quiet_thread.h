// A thread of the card inside somebody else's program, whose signals are for its own threads.
#pragma once

#include <signal.h>
#include <thread>

namespace platform::sound_card {

template <class Function>
std::thread quiet_thread(Function function) {
  sigset_t all, old;
  sigfillset(&all);
  pthread_sigmask(SIG_SETMASK, &all, &old);
  std::thread thread(std::move(function));
  pthread_sigmask(SIG_SETMASK, &old, nullptr);
  return thread;
}

}  // namespace platform::sound_card
