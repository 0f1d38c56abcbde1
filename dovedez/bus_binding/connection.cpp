#include "dovedez/bus_binding/connection.h"

#include <cstring>
#include <fcntl.h>
#include <poll.h>

#include "sd_bus_support/long_names.h"
#include "sd_bus_support/system_bus.h"

namespace dovedez::bus_binding {

namespace {

using sd_bus_support::message_handler;
using sd_bus_support::Slot;

constexpr std::string_view no_connection = "Could not connect to the bus";

struct CallUnderWay {
  Wakeup answered;
  Message reply;
  Slot slot;

  int on_reply(sd_bus_message* message) {
    reply.reset(sd_bus_message_ref(message));
    answered.notify_one();
    return 1;
  }
};

}  // namespace

Error Error::of(int result) {
  sd_bus_support::ErrorOut error;
  sd_bus_error_set_errno(error, result);
  return {error.name(), error.message()};
}

Connection& Connection::open(Runtime& runtime, bool session_bus) {
  sd_bus_support::Bus bus;
  const int result = session_bus ? sd_bus_open_user(base::out(bus)) : sd_bus_support::open_system_bus(base::out(bus));
  if (result < 0) stop(no_connection, std::strerror(-result));
  return runtime.make<Connection>(runtime, std::move(bus));
}

Connection::Connection(Runtime& runtime, sd_bus_support::Bus bus)
    : runtime_(runtime), bus_(std::move(bus)), socket_(runtime.executor()), timer_(runtime.executor()) {
  // Waits for the daemon's greeting.
  if (const int result = sd_bus_get_unique_name(get(), &unique_name_); result < 0)
    stop(no_connection, std::strerror(-result));
  const int duplicate = ::fcntl(sd_bus_get_fd(get()), F_DUPFD_CLOEXEC, 0);
  if (duplicate < 0) stop(no_connection, std::strerror(errno));
  socket_.assign(duplicate);
  if (const int result = sd_bus_support::refuse_long_names(get()); result < 0)
    stop("Could not filter calls", std::strerror(-result));
  await_work();
}

void Connection::request_name(const char* name) {
  const int result = sd_bus_request_name(get(), name, SD_BUS_NAME_REPLACE_EXISTING);
  if (result < 0)
    stop(fmt::format("Could not take the name {}", name), result == -EEXIST ? "it is taken" : std::strerror(-result));
  serving_ = true;
  await_work();
}

Result<> Connection::sent(int result) {
  await_work();
  if (result < 0) return std::unexpected(Error::of(result));
  return {};
}

Task<Result<Message>> Connection::send_call(int built, Message message, const char* reply_signature) {
  CallUnderWay call{Wakeup(runtime_.executor())};
  const int result = built < 0 ? built
                               : sd_bus_call_async(get(), base::out(call.slot), message.get(),
                                                   message_handler<&CallUnderWay::on_reply>, &call, 0);
  if (const Result<> gone = sent(result); !gone) co_return std::unexpected(gone.error());
  while (!call.reply) co_await call.answered.wait();

  if (const sd_bus_error* const error = sd_bus_message_get_error(call.reply.get()))
    co_return failure(error->name, error->message ? error->message : "");
  if (reply_signature && sd_bus_message_has_signature(call.reply.get(), reply_signature) <= 0)
    co_return failure(SD_BUS_ERROR_INVALID_SIGNATURE,
                      fmt::format("the reply is \"{}\", not \"{}\"",
                                  sd_bus_message_get_signature(call.reply.get(), true), reply_signature));
  co_return std::move(call.reply);
}

Result<> Connection::subscribe(const sd_bus_support::Signal& signal, sd_bus_support::OwnerMatch::Handler handler) {
  auto match = sd_bus_support::OwnerMatch::add(get(), signal, std::move(handler));
  if (!match) return sent(match.error());
  runtime_.keep(std::move(*match));
  return sent(0);
}

struct Connection::OwnerWatch {
  std::function<void(const char* name, bool owned)> handler;
  Slot slot;

  int on_change(sd_bus_message* message) {
    // sd-bus doesn't check the sender of a signal that is addressed to this process.
    const char* const sender = sd_bus_message_get_sender(message);
    const char *name, *former, *owner;
    if (sender && std::string_view(sender) == bus_daemon.name &&
        sd_bus_message_read(message, "sss", &name, &former, &owner) > 0)
      handler(name, *owner);
    return 0;
  }
};

Result<> Connection::on_new_owner(const char* name, std::function<void()> handler) {
  return watch_owners(fmt::format("arg0='{}'", name), [handler = std::move(handler)](const char*, bool owned) {
    if (owned) handler();
  });
}

Result<> Connection::on_departure(std::function<void(const char* name)> handler) {
  return watch_owners("arg2=''", [handler = std::move(handler)](const char* name, bool) { handler(name); });
}

Result<> Connection::watch_owners(const std::string& which, std::function<void(const char* name, bool owned)> handler) {
  auto& watch = runtime_.make<OwnerWatch>(std::move(handler));
  const std::string rule =
      fmt::format("type='signal',sender='{}',path='{}',interface='{}',member='{}',{}", bus_daemon.name, bus_daemon.path,
                  bus_daemon.interface, "NameOwnerChanged", which);
  return sent(
      sd_bus_add_match(get(), base::out(watch.slot), rule.c_str(), message_handler<&OwnerWatch::on_change>, &watch));
}

// One message at a time, so that a busy bus leaves room for the serial line.
void Connection::process() {
  const int result = sd_bus_process(get(), nullptr);
  if (result > 0) return asio::post(runtime_.executor(), [this] { process(); });
  if (result == 0) return await_work();
  if (serving_) stop("Lost the connection to the bus", std::strerror(-result));
  lost_ = true;
}

void Connection::await_work() {
  const int events = sd_bus_get_events(get());
  std::uint64_t usec;
  if (lost_ || events < 0 || sd_bus_get_timeout(get(), &usec) < 0) return;
  if (events & POLLIN) await_descriptor(socket_.wait_read, reading_);
  if (events & POLLOUT) await_descriptor(socket_.wait_write, writing_);

  if (std::exchange(timer_usec_, usec) == usec) return;
  timer_.cancel();
  if (usec == UINT64_MAX) return;
  timer_.expires_at(Clock::Steady(std::chrono::microseconds(usec)));
  timer_.async_wait([this](const boost::system::error_code& cancelled) {
    if (cancelled) return;
    timer_usec_ = UINT64_MAX;
    process();
  });
}

void Connection::await_descriptor(asio::posix::descriptor_base::wait_type what, bool& waiting) {
  if (std::exchange(waiting, true)) return;
  socket_.async_wait(what, [this, &waiting](const boost::system::error_code& error) {
    if (error == asio::error::operation_aborted) return;
    waiting = false;
    process();
  });
}

}  // namespace dovedez::bus_binding
