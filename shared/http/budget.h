// What the clients of one server may take together. A device has a gigabyte or less for everything, and each bound
// alone says nothing about their product: so all that services have in common stand here, with what they cost at worst.
// Together they keep a service from growing by 200 MB, whatever its clients send, ask or leave unread. A service that
// knows its bodies may take less, and what one connection may do within HTTP/2 stands in http2_session.cpp.
//
// Owned by the server, outlives its connections; loop thread.
#pragma once

#include <functional>
#include <list>
#include <map>
#include <optional>

#include "http/heap.h"

namespace http {

using audio_common::Task;

// Each connection has a head, as text and in fields, and one piece of what is sent or taken: 50 MB.
inline constexpr std::size_t most_connections = 300;
inline constexpr std::size_t head_limit = std::size_t{32} << 10;
inline constexpr std::ptrdiff_t most_fields = 200;
inline constexpr std::size_t piece_size = std::size_t{64} << 10;

// WebSockets stay for days, and must leave room for others. Each may have a queue of small messages: 13 MB. Those of
// a client with so many unread texts wait.
inline constexpr std::size_t most_websockets = 100;
inline constexpr std::size_t most_waiting_messages = 32;
inline constexpr std::size_t small_message = std::size_t{4} << 10;
inline constexpr std::size_t most_unread_texts = 100;

// Of those over HTTP/2 so many are answered at a time, each with a piece at either end: 26 MB. systemd lets a service
// open 1024 files: each connection may need two and each of these requests one, and the service must still be able to
// save.
inline constexpr std::size_t most_http2_requests = 200;
// A reply that is made on the pool has a copy of the state until then; of 10,000 tracks: 60 MB.
inline constexpr std::size_t most_replies_on_pool = 50;

// What is larger than a piece, and what waits to be answered or read: bodies that are held whole, replies, texts for
// WebSockets, the heads of further requests over HTTP/2. No new one is let in while half of it is used.
inline constexpr std::size_t most_held = std::size_t{64} << 20;
// A configuration of 30,000 schedules has 10 MB, the content of a store with 10,000 tracks 7.
inline constexpr std::size_t whole_body_limit = std::size_t{12} << 20;
// The values of a JSON text take about five times as much, but small ones up to 25 times: that configuration has
// 500,000.
inline constexpr std::size_t json_growth = 5;
inline constexpr std::ptrdiff_t most_json_values = 1'000'000;

class Budget {
 public:
  using Clock = audio_common::Clock;

  // One connection.
  class Client {
   public:
    explicit Client(Budget& budget);
    Client(const Client&) = delete;
    virtual ~Client();

    // Since when the client owes the next bytes or takes none; empty while the server has to act.
    virtual std::optional<Clock::Steady> waiting_since() const = 0;
    virtual void close() = 0;
    virtual void finish() = 0;  // ends at once when no request is being answered, else behind its reply

    Budget& budget;
    std::function<void()> drop_texts;  // a WebSocket's, which can't wait for room: gives back their memory at once
    // Bytes of its texts behind the one that is being read: what it has asked for, and what it is told besides.
    std::size_t asked = 0, outdated = 0;

   private:
    friend Budget;
    std::size_t held_ = 0;
    bool is_given_up_ = false;
  };

  // So many bytes are held for a client, until this ends. A text that several clients get counts once.
  class Held {
   public:
    Held() = default;
    // Where it is too much for all together, the client that is furthest behind is disconnected: maybe this one.
    Held(Client& client, std::size_t size, const std::string* shared = nullptr);
    Held(Held&& other) noexcept { *this = std::move(other); }
    Held& operator=(Held&& other) noexcept;
    ~Held();
    explicit operator bool() const { return client_; }

   private:
    Client* client_ = nullptr;
    std::size_t size_ = 0;
    const std::string* shared_ = nullptr;
  };

  Budget(const audio_common::asio::any_io_executor& executor, Clock& clock,
         std::size_t http2_places = most_http2_requests);

  const std::list<Client*>& clients() const { return clients_; }
  HeapTrim trim;
  std::size_t websockets = 0;
  audio_common::Channel<std::monostate> replies_on_pool;  // each takes a place
  bool is_used_up() const { return held_ > most_held; }

  // Each waits its turn. While somebody does, the silent have to go sooner.
  Task<> wait_for_connection();
  Task<audio_common::Mutex::Guard> wait_for_memory();  // kept until that is held
  Task<> take_http2_place();
  void leave_http2_place() { http2_places_.try_receive(); }

  Task<> end_silent_clients();  // runs as long as the server

 private:
  bool holds_more_than(std::size_t most) const;
  void end_who_are_behind(std::size_t most, bool spares_phones);

  Clock& clock_;
  std::list<Client*> clients_;
  audio_common::Channel<std::monostate> http2_places_;
  std::size_t held_ = 0;
  std::map<const std::string*, std::size_t> shared_;  // for how many clients

  audio_common::Mutex turns_;  // of those who wait for memory
  bool lacks_memory_ = false;
  audio_common::Wakeup crowd_;    // when one begins to wait
  audio_common::Wakeup changed_;  // when one comes or goes
  audio_common::Wakeup room_;     // when one gives back what another waits for
};

}  // namespace http
