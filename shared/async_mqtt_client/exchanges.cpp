#include "async_mqtt_client/exchanges.h"

#include <algorithm>

#include "async_mqtt_client/outcome.h"
#include "audio_common/logging.h"
#include "base/text.h"

namespace async_mqtt_client {

namespace {

namespace log = audio_common::log;

// Of the 65535 packet identifiers some stay free for the renewal of subscriptions.
constexpr std::size_t most_requests = 65000;
constexpr unsigned char refused = 0x80;  // SUBACK's return code

constexpr std::size_t most_remembered = 1000;

std::size_t content_of(const Publish& message) {
  const std::hash<std::string_view> hash;
  return hash(message.topic) * 31 + hash(message.payload);
}

std::expected<void, std::string> check_message(std::string_view topic, std::string_view payload) {
  if (auto valid = check_topic(topic); !valid) return valid;
  return check_size(4 + topic.size() + payload.size());
}

std::expected<void, std::string> check_filters(const std::vector<TopicFilter>& filters) {
  if (filters.empty()) return std::unexpected("no topic filter");
  std::size_t size = 2;
  for (const TopicFilter& filter : filters) {
    if (auto valid = check_filter(filter.filter); !valid) return valid;
    size += 3 + filter.filter.size();
  }
  return check_size(size);
}

}  // namespace

Request Exchanges::publish(std::string_view topic, std::string_view payload, Qos qos, bool retain, Offline offline) {
  static constexpr PacketType first_reply[] = {PacketType::publish, PacketType::puback, PacketType::pubrec};
  const auto valid = check_message(topic, payload);
  if (!valid) log::error("async_mqtt_client", "Failed to publish on topic {}: {}", base::quoted(topic), valid.error());
  const PacketId id = next_free_id();
  return submit(valid, {.id = id,
                        .awaited = first_reply[static_cast<unsigned>(qos)],
                        .packet = valid ? publish_packet(topic, payload, qos, retain, id) : "",
                        .offline = offline});
}

Request Exchanges::subscribe(const std::vector<TopicFilter>& filters, Offline offline) {
  const PacketId id = next_free_id();
  return submit(check_filters(filters), {.id = id,
                                         .awaited = PacketType::suback,
                                         .packet = subscribe_packet(id, filters),
                                         .offline = offline,
                                         .filters = filters});
}

Request Exchanges::unsubscribe(const std::vector<std::string>& names, Offline offline) {
  std::vector<TopicFilter> filters;
  for (const std::string& name : names) filters.push_back({name});
  const PacketId id = next_free_id();
  return submit(check_filters(filters), {.id = id,
                                         .awaited = PacketType::unsuback,
                                         .packet = unsubscribe_packet(id, names),
                                         .offline = offline,
                                         .filters = filters});
}

PacketId Exchanges::next_free_id() {
  PacketId id;
  do {
    id = next_id_;
    next_id_ = id == 65535 ? 1 : id + 1;
  } while (places_.contains(id));
  return id;
}

Request Exchanges::submit(std::expected<void, std::string> valid, Exchange exchange) {
  auto outcome = std::make_shared<Request::Outcome>();
  Request request(outcome);
  if (valid && ended_) valid = std::unexpected(*ended_);
  if (valid && outgoing_.size() >= most_requests) {
    valid = std::unexpected("too many requests in flight");
    log::error("async_mqtt_client", "Too many requests in flight. One was dropped.");
  }
  if (valid && !outbox_ && exchange.offline == Offline::fail) valid = std::unexpected("no connection");
  if (!valid) {
    outcome->set(std::move(valid));
    return request;
  }
  exchange.outcome = std::move(outcome);
  const Place place = outgoing_.insert(outgoing_.end(), std::move(exchange));
  places_.emplace(place->id, place);
  if (outbox_) start(*place);
  return request;
}

void Exchanges::start(Exchange& exchange) {
  if (exchange.awaited == PacketType::pubrec || exchange.awaited == PacketType::pubcomp) {
    if (exactly_once_ >= most_exactly_once_) return waiting_.push_back(exchange.id);
    ++exactly_once_;
  }
  send(exchange);
}

void Exchanges::start_waiting() {
  if (waiting_.empty() || exactly_once_ >= most_exactly_once_) return;
  Exchange& next = *places_.at(waiting_.front());
  waiting_.pop_front();
  start(next);
}

void Exchanges::send(Exchange& exchange) {
  exchange.sent = true;
  if (exchange.awaited == PacketType::pubcomp) return outbox_->add(reply_packet(PacketType::pubrel, exchange.id));
  outbox_->add(exchange.packet);
  exchange.end = outbox_->added();
  unwritten_.push_back({exchange.id, exchange.end});
}

void Exchanges::written(std::uint64_t count) {
  while (!unwritten_.empty() && unwritten_.front().end <= count) {
    const Unwritten packet = unwritten_.front();
    unwritten_.pop_front();
    const auto found = places_.find(packet.id);
    // The reply may have been faster than the word that all bytes are out.
    if (found == places_.end() || found->second->end != packet.end) continue;
    Exchange& exchange = *found->second;
    if (exchange.awaited == PacketType::publish) {
      finish(found->second, {});
      continue;
    }
    exchange.written = true;
    if (exchange.filters.empty()) mark_as_repeated(exchange.packet);
  }
}

void Exchanges::resume(Outbox& outbox, bool session_present) {
  outbox_ = &outbox;
  for (const Delivered& message : std::exchange(unreleased_, {})) remember(message);
  if (!session_present) {
    remembered_.clear();  // the broker numbers afresh
    // It had taken these messages over, but can't have passed them on for certain: they begin again.
    for (Exchange& exchange : outgoing_) {
      if (exchange.awaited == PacketType::pubcomp) exchange.awaited = PacketType::pubrec;
    }
    renew_subscriptions();
  }
  // PUBREC isn't repeated: a restarted broker that has not sent the message again yet would release it at once, and
  // the message, when it comes, would count as a new one. The broker repeats what it needs an answer to.
  for (Exchange& exchange : outgoing_) start(exchange);
}

void Exchanges::renew_subscriptions() {
  if (subscribed_.empty()) return;
  const PacketId id = next_free_id();
  std::vector<TopicFilter> filters;
  for (const auto& [filter, qos] : subscribed_) filters.push_back({filter, qos});
  // Granted anew, they come back; until then this exchange remembers them.
  subscribed_.clear();
  outgoing_.push_front({.id = id,
                        .awaited = PacketType::suback,
                        .packet = subscribe_packet(id, filters),
                        .offline = Offline::keep,
                        .filters = filters});
  places_.emplace(id, outgoing_.begin());
}

void Exchanges::interrupt(std::string_view reason) {
  outbox_ = nullptr;
  unwritten_.clear();
  waiting_.clear();
  exactly_once_ = 0;
  for (Place place = outgoing_.begin(); place != outgoing_.end();) {
    const Place exchange = place++;
    exchange->sent = false;
    if (exchange->offline == Offline::fail && !exchange->written)
      finish(exchange, std::unexpected(std::string(reason)));
  }
}

void Exchanges::end(std::string_view reason) {
  outbox_ = nullptr;
  ended_ = reason;
  while (!outgoing_.empty()) finish(outgoing_.begin(), std::unexpected(std::string(reason)));
}

void Exchanges::finish(Place place, std::expected<void, std::string> result) {
  if (place->outcome) place->outcome->set(std::move(result));
  places_.erase(place->id);
  outgoing_.erase(place);
}

void Exchanges::acknowledged(PacketType type, const Acknowledgement& acknowledgement) {
  const auto found = places_.find(acknowledgement.id);
  if (found == places_.end() || !found->second->sent || found->second->awaited != type) return;
  const Place place = found->second;
  place->written = true;
  if (type == PacketType::pubrec) {
    place->awaited = PacketType::pubcomp;
    return send(*place);
  }
  if (type == PacketType::unsuback) {
    for (const TopicFilter& filter : place->filters) subscribed_.erase(filter.filter);
  }
  finish(place, type == PacketType::suback ? granted(*place, acknowledgement.return_codes)
                                           : std::expected<void, std::string>());
  if (type == PacketType::pubcomp) {
    --exactly_once_;
    start_waiting();
  }
}

std::expected<void, std::string> Exchanges::granted(const Exchange& exchange, std::string_view return_codes) {
  std::string failed;
  for (std::size_t i = 0; i < exchange.filters.size(); ++i) {
    const auto& [filter, qos] = exchange.filters[i];
    if (i < return_codes.size() && static_cast<unsigned char>(return_codes[i]) != refused) {
      subscribed_[filter] = qos;
      continue;
    }
    failed += failed.empty() ? "broker refused subscription to " : ", ";
    failed += filter;
  }
  if (failed.empty()) return {};
  if (!exchange.outcome) log::error("async_mqtt_client", "Failed to renew subscriptions: {}", failed);
  return std::unexpected(failed);
}

bool Exchanges::is_delivered(const Publish& message) const {
  if (message.qos != Qos::exactly_once) return false;
  if (std::ranges::find(unreleased_, message.id, &Delivered::id) != unreleased_.end()) return true;
  if (!message.repeated) return false;
  const auto same = [&, content = content_of(message)](const Delivered& d) {
    return d.id == message.id && d.content == content;
  };
  return std::ranges::any_of(remembered_, same);
}

void Exchanges::accept(const Publish& message) {
  if (message.qos == Qos::at_most_once) return;
  if (message.qos == Qos::at_least_once) return outbox_->add(reply_packet(PacketType::puback, message.id));
  if (std::ranges::find(unreleased_, message.id, &Delivered::id) == unreleased_.end()) {
    unreleased_.push_back({message.id, content_of(message)});
  }
  outbox_->add(reply_packet(PacketType::pubrec, message.id));
}

void Exchanges::released(PacketId id) {
  outbox_->add(reply_packet(PacketType::pubcomp, id));
  const auto entry = std::ranges::find(unreleased_, id, &Delivered::id);
  if (entry != unreleased_.end()) {
    remember(*entry);
    unreleased_.erase(entry);
  } else if (std::ranges::find(remembered_, id, &Delivered::id) == remembered_.end()) {
    log::error("async_mqtt_client::incoming_state_machine",
               "received input about unknown packet PUBREL with packet identifier {}", id);
  }
}

void Exchanges::remember(Delivered message) {
  remembered_.push_back(message);
  if (remembered_.size() > most_remembered) remembered_.pop_front();
}

}  // namespace async_mqtt_client
