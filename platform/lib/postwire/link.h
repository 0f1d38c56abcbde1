// One client of the library: a thread of its own that alone touches the connection. Calls from outside leave it
// something to do; callbacks run on it.
#pragma once

#include <atomic>
#include <chrono>
#include <functional>
#include <map>
#include <mosquitto.h>
#include <mutex>
#include <string>
#include <thread>
#include <vector>

#include "platform/lib/postwire/address_file.h"
#include "platform/lib/postwire/postwire.h"

struct PostWire {
 public:
  struct Publication {
    std::string topic;
    std::string payload;
    int qos;
    bool retain;
    std::function<void(int)> done;  // with a result code
  };

  PostWire(PostWireMessage on_message, void* user);
  ~PostWire();

  bool start();
  void publish(Publication publication);
  void subscribe(std::string topic, int qos);
  void unsubscribe(std::string topic);
  void on_configuration_changed(PostWireConfigurationChanged callback, void* user);
  void on_status_changed(PostWireStatusChanged callback, void* user);

  std::atomic<bool> activated = false, connected = false;

 private:
  using Work = std::function<void()>;

  void leave(Work work);
  void run();
  void work();
  void follow_configuration();
  void connect();
  void exchange();  // waits for something to happen, and handles it
  void report_status();
  void disconnected();

  const PostWireMessage on_message_;
  void* const message_user_;
  std::function<void()> configuration_changed_;
  std::function<void(bool, bool)> status_changed_;
  std::pair<bool, bool> reported_;

  std::mutex mutex_;  // guards work_
  std::vector<Work> work_;
  std::atomic<bool> stopping_ = false;
  base::FileDescriptor wake_;
  std::thread thread_;

  // The thread's own.
  std::unique_ptr<postwire_library::AddressFile> file_;
  mosquitto* client_ = nullptr;
  std::chrono::steady_clock::time_point next_attempt_;
  std::map<std::string, int> subscriptions_;  // renewed with every connection
  std::map<int, std::function<void(int)>> publishing_;
};
