#include "http/budget.h"

#include "audio_common/logging.h"
#include "base/at_end.h"

namespace http {

using namespace std::chrono_literals;

namespace {

// Who is silent or takes nothing for this long is gone. Proxies in front keep idle connections for a minute, and a slow
// upload always moves.
constexpr auto longest_silence = 5min;
constexpr auto longest_silence_in_a_crowd = 5s;
// For who has memory that another waits for.
constexpr auto longest_silence_in_want = 500ms;
// Then those who read slowly have to go, too.
constexpr auto longest_want = 2s;
// At last also those who read at a phone's pace, which gets a large text in this time: a few could keep all others out.
constexpr auto longest_want_for_phones = 60s;
// Who has more behind that text lags too far for it: a dozen may, and still leave room for others.
constexpr std::size_t most_outdated = std::size_t{2} << 20;
// So does who has asked for more than this, as for each month of a busy year: two would leave no room.
constexpr std::size_t most_asked = most_held / 4;
// Who reads at once waits for less than this, even in the midst of a text.
constexpr auto moment = 100ms;

// Who has no more than this keeps nobody waiting, even if all had as much: an upload over HTTP/2, for one.
constexpr std::size_t fair_share = most_held / 2 / most_connections;

constexpr std::size_t size_of_entry = 100;  // beside the bytes: in a queue, and here

}  // namespace

Budget::Client::Client(Budget& budget) : budget(budget) {
  budget.clients_.push_back(this);
  budget.changed_.notify_all();
}

Budget::Client::~Client() {
  budget.clients_.remove(this);
  budget.changed_.notify_all();
}

Budget::Held::Held(Client& client, std::size_t size, const std::string* shared)
    : client_(&client), size_(size), shared_(shared) {
  Budget& budget = client.budget;
  client.held_ += size;
  budget.held_ += size_of_entry;
  if (!shared || budget.shared_[shared]++ == 0) budget.held_ += size;
  if (budget.is_used_up()) budget.end_who_are_behind(most_held, false);
}

Budget::Held& Budget::Held::operator=(Held&& other) noexcept {
  std::swap(client_, other.client_);
  std::swap(size_, other.size_);
  std::swap(shared_, other.shared_);
  return *this;
}

Budget::Held::~Held() {
  if (!client_) return;
  Budget& budget = client_->budget;
  client_->held_ -= size_;
  budget.held_ -= size_of_entry;
  const auto holders = budget.shared_.find(shared_);
  if (!shared_ || --holders->second == 0) {
    budget.held_ -= size_;
    if (shared_) budget.shared_.erase(holders);
  }
  if (budget.lacks_memory_) budget.room_.notify_all();
  budget.trim.note_use();
}

Budget::Budget(const audio_common::asio::any_io_executor& executor, Clock& clock, std::size_t http2_places)
    : trim(executor, clock),
      replies_on_pool(executor, most_replies_on_pool),
      clock_(clock),
      http2_places_(executor, http2_places),
      turns_(executor),
      crowd_(executor),
      changed_(executor),
      room_(executor) {}

Task<> Budget::wait_for_connection() {
  while (clients_.size() >= most_connections) {
    crowd_.notify_all();
    co_await changed_.wait();
  }
}

Task<> Budget::take_http2_place() {
  if (http2_places_.size() >= most_http2_requests) crowd_.notify_all();
  co_await http2_places_.send({});
}

Task<audio_common::Mutex::Guard> Budget::wait_for_memory() {
  auto turn = co_await turns_.lock();
  const base::AtEnd done([this] { lacks_memory_ = false; });
  const auto last = clock_.steady() + longest_want_for_phones;
  auto end = clock_.steady() + longest_want;
  while (holds_more_than(most_held / 2)) {
    lacks_memory_ = true;
    crowd_.notify_all();
    co_await clock_.wait_until(end, room_);
    if (clock_.steady() < end) continue;
    end_who_are_behind(most_held / 2, clock_.steady() < last);
    end = clock_.steady() + longest_want;
  }
  co_return turn;
}

Task<> Budget::end_silent_clients() {
  for (;;) {
    while (clients_.empty()) co_await changed_.wait();
    const bool is_crowded = clients_.size() >= most_connections || http2_places_.size() >= most_http2_requests;
    const Clock::Steady::duration usual = is_crowded ? longest_silence_in_a_crowd : longest_silence;
    const Clock::Steady::duration with_holders = lacks_memory_ ? longest_silence_in_want : usual;
    auto next_look = clock_.steady() + with_holders;
    for (Client* client : clients_) {
      const auto since = client->waiting_since();
      if (!since) continue;
      const auto end = *since + (client->held_ > fair_share ? with_holders : usual);
      if (end <= clock_.steady())
        client->close();
      else
        next_look = std::min(next_look, end);
    }
    co_await clock_.wait_until(next_look, crowd_);
  }
}

bool Budget::holds_more_than(std::size_t most) const {
  std::size_t leaving = 0;  // who has been disconnected gives back his at once, and may soon ask for the same again
  for (const Client* client : clients_)
    if (client->is_given_up_) leaving += client->held_;
  return held_ > most + leaving;
}

// Those first who have let most bytes wait for longest. Everybody counts as silent for a moment, since who reads fast
// has texts too, and who had no time to begin: a change may have many. Phones are spared for one text.
void Budget::end_who_are_behind(std::size_t most, bool spares_phones) {
  const auto behind = [&](const Client* client) {
    const auto since = client->waiting_since();
    if (client->is_given_up_ || !(since || client->drop_texts)) return 0.;
    const auto silence = since ? clock_.steady() - *since : Clock::Steady::duration();
    const bool reads_one_text = client->outdated <= most_outdated && client->asked <= most_asked;
    if (spares_phones && silence < moment && reads_one_text) return 0.;
    return client->held_ * std::chrono::duration<double>(std::max<Clock::Steady::duration>(silence, 1ms)).count();
  };
  while (holds_more_than(most)) {
    const auto furthest = std::ranges::max_element(clients_, {}, behind);
    if (furthest == clients_.end() || behind(*furthest) == 0) return;
    audio_common::log::warn("http::server", "A client is too slow for what it is sent. Closing the connection.");
    Client& client = **furthest;
    client.is_given_up_ = true;
    client.close();
    if (client.drop_texts) client.drop_texts();
  }
}

}  // namespace http
