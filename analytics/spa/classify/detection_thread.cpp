#include "analytics/spa/classify/detection_thread.h"

#include <csignal>
#include <ctime>
#include <prbmtrcs.h>
#include <sys/epoll.h>
#include <sys/eventfd.h>
#include <syslog.h>

#include "analytics/common/failure.h"

namespace analytics::spa::classify {

std::unique_ptr<DetectionThread> DetectionThread::start(cls_dl_state& state, Windows& windows) try {
  std::unique_ptr<DetectionThread> self(new DetectionThread(state, windows));
  self->wake_ = base::FileDescriptor(eventfd(0, EFD_NONBLOCK | EFD_CLOEXEC));
  if (!self->wake_) {
    fail("eventfd fail");
    return nullptr;
  }
  self->epoll_ = base::FileDescriptor(epoll_create1(EPOLL_CLOEXEC));
  epoll_event input{EPOLLIN | EPOLLET, {.fd = self->wake_.get()}};
  if (!self->epoll_ || epoll_ctl(self->epoll_.get(), EPOLL_CTL_ADD, self->wake_.get(), &input) != 0) {
    fail("epoll ctl failed");
    return nullptr;
  }
  self->thread_ = std::thread(&DetectionThread::dl_thread_main, self.get());
  return self;
} catch (const std::system_error&) {
  fail("Unexpected return from pthread_create()");
  return nullptr;
}

DetectionThread::~DetectionThread() {
  if (!thread_.joinable()) return;
  stopping_ = true;
  wake();
  thread_.join();
}

void DetectionThread::wake() { eventfd_write(wake_.get(), 1); }

void DetectionThread::dl_thread_main() {
  sigset_t all;
  sigfillset(&all);
  pthread_sigmask(SIG_BLOCK, &all, nullptr);

  while ((wait() || fail("epoll_error, exiting")) && !stopping_) {
    const std::span<float> window = windows_.take();
    if (window.empty()) {
      syslog(LOG_WARNING, "no new buffer");
    } else if (state_.internal_speaker) {
      state_.holdoff = cls_dl_state::windows_after_speaker;
      clear_results();
    } else if (state_.holdoff > 0) {
      --state_.holdoff;
      clear_results();
    } else if (!classify(window)) {
      break;
    } else if (!state_.internal_speaker && state_.holdoff > 0) {
      --state_.holdoff;  // the speaker came and went during this window
    }
  }
  clear_results();  // or a class would stay detected for good
}

// However long the stream pauses.
bool DetectionThread::wait() {
  epoll_event event;
  while (epoll_wait(epoll_.get(), &event, 1, -1) < 0)
    if (errno != EINTR) return fail("epoll_wait returned -1");
  if (event.events & (EPOLLERR | EPOLLHUP)) return fail("epoll got error / hup");
  eventfd_t count;
  return eventfd_read(wake_.get(), &count) == 0 || fail("Error reading eventfd");
}

bool DetectionThread::classify(std::span<float> window) {
  earnet_samples samples{static_cast<int>(window.size()), window.data()};
  if (earnet_detector_run(state_.detector.get(), &samples) != 0) return fail("error running detector, exiting");
  const earnet_detections* scores = earnet_detector_get_all_detections(state_.detector.get());
  if (!scores) return fail("error getting detections, exiting.");

  const SoundClass* fit_class = nullptr;
  for (const SoundClass& sound : state_.classes)
    if (sound.name.starts_with("CoughingFit")) fit_class = &sound;

  for (SoundClass& sound : state_.classes) {
    const float score = scores->entries[sound.model_index].score;
    bool detected = score > sound.threshold;
    if (detected) prbmtrcs_enqueue_data_point(sound.metric.c_str(), score);
    if (detected && &sound == fit_class)
      detected = state_.coughs.completes_fit(std::time(nullptr), state_.number_of_coughs, state_.coughing_fit_duration);
    sound.thread_result = {score, detected};
  }
  return true;
}

void DetectionThread::clear_results() {
  for (SoundClass& sound : state_.classes) sound.thread_result = cls_result{};
}

}  // namespace analytics::spa::classify
