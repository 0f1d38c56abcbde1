// The thread that runs the detector on each window and writes the classes' results. The control thread starts it and,
// by destroying it, stops it; the state and the windows must outlive it.
#pragma once

#include <thread>

#include "analytics/spa/classify/detector_state.h"
#include "analytics/spa/classify/windows.h"
#include "base/file_descriptor.h"

namespace analytics::spa::classify {

class DetectionThread {
 public:
  // Null after a log line.
  static std::unique_ptr<DetectionThread> start(cls_dl_state& state, Windows& windows);
  ~DetectionThread();

  // Any thread: there is a new window.
  void wake();

 private:
  DetectionThread(cls_dl_state& state, Windows& windows) : state_(state), windows_(windows) {}

  void dl_thread_main();
  bool wait();
  bool classify(std::span<float> window);
  void clear_results();

  cls_dl_state& state_;
  Windows& windows_;
  base::FileDescriptor wake_, epoll_;
  std::atomic<bool> stopping_ = false;
  std::thread thread_;
};

}  // namespace analytics::spa::classify
