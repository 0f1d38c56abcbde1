#include "platform/lib/postwire/link.h"

#include <csignal>
#include <cstdlib>
#include <poll.h>
#include <sys/eventfd.h>
#include <unistd.h>
#include <utility>

namespace {

using namespace std::chrono_literals;

constexpr int keep_alive = 60;  // seconds
constexpr auto retry_delay = 1s;

std::string address_path() {
  const char* const chosen = std::getenv("POSTWIRE_BROKER_FILE");
  return chosen ? chosen : "/etc/vereviz/postwire/broker";
}

}  // namespace

PostWire::PostWire(PostWireMessage on_message, void* user) : on_message_(on_message), message_user_(user) {
  static std::once_flag once;
  std::call_once(once, mosquitto_lib_init);
  client_ = mosquitto_new(nullptr, true, this);
  if (!client_) return;
  // Requests are then written by `exchange` only, and no callback runs before the request is noted.
  mosquitto_threaded_set(client_, true);
  mosquitto_connect_callback_set(client_, [](mosquitto* client, void* self, int refused) {
    auto& link = *static_cast<PostWire*>(self);
    if (refused) return;
    link.connected = true;
    for (const auto& [topic, qos] : link.subscriptions_) mosquitto_subscribe(client, nullptr, topic.c_str(), qos);
  });
  mosquitto_publish_callback_set(client_, [](mosquitto*, void* self, int id) {
    auto& publishing = static_cast<PostWire*>(self)->publishing_;
    if (const auto sent = publishing.extract(id)) sent.mapped()(POSTWIRE_OK);
  });
  mosquitto_message_callback_set(client_, [](mosquitto*, void* self, const mosquitto_message* m) {
    const auto& link = *static_cast<PostWire*>(self);
    if (link.on_message_) link.on_message_(m->topic, nullptr, m->payload, m->payloadlen, link.message_user_);
  });
}

PostWire::~PostWire() {
  if (thread_.joinable()) {
    stopping_ = true;
    leave([] {});
    thread_.join();
  }
  if (client_) mosquitto_destroy(client_);
}

bool PostWire::start() {
  if (!client_ || thread_.joinable()) return false;
  wake_ = base::FileDescriptor(::eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK));
  if (!wake_) return false;
  file_ = std::make_unique<postwire_library::AddressFile>(address_path());
  activated = file_->address().has_value();
  thread_ = std::thread([this] { run(); });
  return true;
}

void PostWire::leave(Work work) {
  {
    const std::lock_guard lock(mutex_);
    work_.push_back(std::move(work));
  }
  const std::uint64_t one = 1;
  (void)!::write(wake_.get(), &one, sizeof one);
}

void PostWire::publish(Publication publication) {
  leave([this, p = std::move(publication)] {
    if (!connected) return p.done(POSTWIRE_INACTIVE);
    int id = 0;
    const int size = static_cast<int>(p.payload.size());
    const int code = mosquitto_publish(client_, &id, p.topic.c_str(), size, p.payload.data(), p.qos, p.retain);
    if (code != MOSQ_ERR_SUCCESS) return p.done(POSTWIRE_FAILED);
    publishing_.emplace(id, p.done);
  });
}

void PostWire::subscribe(std::string topic, int qos) {
  leave([this, topic = std::move(topic), qos] {
    subscriptions_[topic] = qos;
    if (connected) mosquitto_subscribe(client_, nullptr, topic.c_str(), qos);
  });
}

void PostWire::unsubscribe(std::string topic) {
  leave([this, topic = std::move(topic)] {
    subscriptions_.erase(topic);
    if (connected) mosquitto_unsubscribe(client_, nullptr, topic.c_str());
  });
}

void PostWire::on_configuration_changed(PostWireConfigurationChanged callback, void* user) {
  leave([=, this] { configuration_changed_ = [=] { callback(user); }; });
}

void PostWire::on_status_changed(PostWireStatusChanged callback, void* user) {
  leave([=, this] {
    status_changed_ = [=](bool is_activated, bool is_connected) { callback(is_activated, is_connected, user); };
    reported_ = {};  // the new listener hears of a link that is up already
  });
}

void PostWire::run() {
  // The program's signals are its own, and a broker that goes away must not end it by SIGPIPE.
  sigset_t all;
  ::sigfillset(&all);
  ::pthread_sigmask(SIG_BLOCK, &all, nullptr);
  while (!stopping_) {
    work();
    report_status();
    if (mosquitto_socket(client_) < 0 && activated && std::chrono::steady_clock::now() >= next_attempt_) connect();
    exchange();
  }
  mosquitto_disconnect(client_);
  mosquitto_loop_write(client_, 1);
  disconnected();
  work();  // whoever waits for an answer gets one
}

void PostWire::work() {
  std::vector<Work> waiting;
  {
    const std::lock_guard lock(mutex_);
    waiting.swap(work_);
  }
  for (const Work& work : waiting) work();
}

void PostWire::connect() {
  next_attempt_ = std::chrono::steady_clock::now() + retry_delay;
  const auto& [host, port] = *file_->address();
  mosquitto_connect(client_, host.c_str(), port, keep_alive);
}

void PostWire::exchange() {
  const int socket = mosquitto_socket(client_);
  const short events = static_cast<short>(POLLIN | (mosquitto_want_write(client_) ? POLLOUT : 0));
  pollfd ready[] = {{wake_.get(), POLLIN, 0}, {file_->descriptor(), POLLIN, 0}, {socket, events, 0}};
  // Connected, the library wants to look after its pings now and then; not activated, only the file can change that.
  const auto patience = socket >= 0 ? std::chrono::milliseconds(keep_alive * 1000 / 4) : retry_delay;
  ::poll(ready, 3, socket < 0 && !activated ? -1 : static_cast<int>(std::chrono::milliseconds(patience).count()));

  std::uint64_t drained;
  if (ready[0].revents) (void)!::read(wake_.get(), &drained, sizeof drained);
  if (ready[1].revents) follow_configuration();
  if (socket < 0 || mosquitto_socket(client_) != socket) return;
  if (ready[2].revents & ~POLLOUT) mosquitto_loop_read(client_, 1);
  if (ready[2].revents & POLLOUT) mosquitto_loop_write(client_, 1);
  mosquitto_loop_misc(client_);
  if (mosquitto_socket(client_) < 0) disconnected();
}

void PostWire::follow_configuration() {
  if (!file_->refresh()) return;
  mosquitto_disconnect(client_);
  mosquitto_loop_write(client_, 1);
  disconnected();
  activated = file_->address().has_value();
  next_attempt_ = {};
  if (configuration_changed_) configuration_changed_();
}

void PostWire::disconnected() {
  connected = false;
  for (const auto& [id, done] : std::exchange(publishing_, {})) done(POSTWIRE_FAILED);
}

void PostWire::report_status() {
  const std::pair<bool, bool> status(activated, connected);
  if (!status_changed_ || status == reported_) return;
  reported_ = status;
  status_changed_(status.first, status.second);
}
