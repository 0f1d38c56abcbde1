#include "audio_common/time_zone.h"

#include <algorithm>
#include <charconv>
#include <limits>

#include "base/text.h"

namespace audio_common {

namespace {

constexpr std::int64_t day = 86400;

std::int64_t days_since_epoch(int year, int month, int day_of_month) {
  using namespace std::chrono;
  return local_days(std::chrono::year(year) / month / day_of_month).time_since_epoch().count();
}

// Seconds since 1970 of the change's moment, read as if the clock showed UTC.
std::int64_t moment(const ZoneRule::Change& change, int year) {
  using Kind = ZoneRule::Change::Kind;
  const std::int64_t new_year = days_since_epoch(year, 1, 1);
  if (change.kind == Kind::day_of_year) return (new_year + change.day) * day + change.seconds;
  if (change.kind == Kind::julian) {  // 1 to 365: February 29 is never counted
    const bool after_leap_day = change.day >= 60 && std::chrono::year(year).is_leap();
    return (new_year + change.day - 1 + after_leap_day) * day + change.seconds;
  }
  const std::int64_t first = days_since_epoch(year, change.month, 1);
  const std::int64_t next_month = change.month == 12 ? first + 31 : days_since_epoch(year, change.month + 1, 1);
  const int first_weekday = int(((first + 4) % 7 + 7) % 7);  // 1970-01-01 was a Thursday
  std::int64_t found = first + (change.day - first_weekday + 7) % 7 + (change.week - 1) * 7;
  if (found >= next_month) found -= 7;  // week 5 is the last one
  return found * day + change.seconds;
}

class RuleReader {
 public:
  explicit RuleReader(std::string_view text) : rest_(text) {}

  bool at_end() const { return rest_.empty(); }
  bool next_is(char c) const { return rest_.starts_with(c); }
  bool skip(char c) {
    if (!next_is(c)) return false;
    rest_.remove_prefix(1);
    return true;
  }
  // "CET" or "<+0330>"
  bool name() {
    std::size_t length = 0;
    if (skip('<')) {
      length = rest_.find('>');
      if (length == rest_.npos) return false;
      rest_.remove_prefix(length + 1);
    } else {
      while (length < rest_.size() && base::is_letter(rest_[length])) ++length;
      rest_.remove_prefix(length);
    }
    return length >= 3;
  }
  std::optional<int> number(int least, int most) {
    int value = 0;
    if (rest_.empty() || rest_[0] < '0' || rest_[0] > '9') return std::nullopt;
    const auto [stop, error] = std::from_chars(rest_.data(), rest_.data() + rest_.size(), value);
    if (error != std::errc() || value < least || value > most) return std::nullopt;
    rest_.remove_prefix(stop - rest_.data());
    return value;
  }
  // "-1", "3:30", "+167:59:59"
  std::optional<int> time() {
    const int sign = skip('-') ? -1 : 1;
    if (sign > 0) skip('+');
    const auto hours = number(0, 167);
    if (!hours) return std::nullopt;
    int seconds = *hours * 3600;
    for (int unit = 60; unit >= 1 && skip(':'); unit /= 60) {
      const auto value = number(0, 59);
      if (!value) return std::nullopt;
      seconds += *value * unit;
    }
    return sign * seconds;
  }
  // "M3.5.0/3", "J60", "59"
  std::optional<ZoneRule::Change> change() {
    using Kind = ZoneRule::Change::Kind;
    ZoneRule::Change change;
    std::optional<int> month = 1, week = 1, day;
    if (skip('M')) {
      month = number(1, 12);
      if (!month || !skip('.')) return std::nullopt;
      week = number(1, 5);
      if (!week || !skip('.')) return std::nullopt;
      day = number(0, 6);
    } else if (skip('J')) {
      change.kind = Kind::julian;
      day = number(1, 365);
    } else {
      change.kind = Kind::day_of_year;
      day = number(0, 365);
    }
    if (!day) return std::nullopt;
    change.month = *month, change.week = *week, change.day = *day;
    if (!skip('/')) return change;
    const auto seconds = time();
    if (!seconds) return std::nullopt;
    change.seconds = *seconds;
    return change;
  }

 private:
  std::string_view rest_;
};

// Big-endian numbers of a zone file; past its end it gives zeros and remembers that.
class ByteReader {
 public:
  explicit ByteReader(std::string_view bytes) : rest_(bytes) {}

  std::uint64_t number(std::size_t size) {
    std::uint64_t value = 0;
    for (const char byte : take(size)) value = value << 8 | std::uint8_t(byte);
    return value;
  }
  std::string_view take(std::uint64_t size) {
    if (size > rest_.size()) {
      failed_ = true;
      rest_ = {};
      return {};
    }
    const auto taken = rest_.substr(0, size);
    rest_.remove_prefix(size);
    return taken;
  }
  std::string_view rest() const { return rest_; }
  bool failed() const { return failed_; }

 private:
  std::string_view rest_;
  bool failed_ = false;
};

struct Header {
  char version;
  std::uint64_t utc_marks, standard_marks, leap_seconds, transitions, types, name_bytes;

  std::uint64_t body_size(std::size_t time_size) const {
    return transitions * (time_size + 1) + types * 6 + name_bytes + leap_seconds * (time_size + 4) + standard_marks +
           utc_marks;
  }
};

std::optional<Header> read_header(ByteReader& in) {
  if (in.take(4) != "TZif") return std::nullopt;
  Header header;
  header.version = char(in.number(1));
  in.take(15);
  for (auto* count : {&header.utc_marks, &header.standard_marks, &header.leap_seconds, &header.transitions,
                      &header.types, &header.name_bytes})
    *count = in.number(4);
  if (in.failed() || header.types == 0 || header.types > 256) return std::nullopt;
  return header;
}

}  // namespace

std::expected<ZoneRule, std::string> ZoneRule::parse(std::string_view text) {
  const auto fault = [&] { return std::unexpected("Invalid time zone rule: " + std::string(text)); };
  RuleReader in(text);
  ZoneRule rule;
  if (!in.name()) return fault();
  const auto west = in.time();  // the rule counts westwards
  if (!west) return fault();
  rule.standard_offset = rule.summer_offset = -*west;
  if (in.at_end()) return rule;

  if (!in.name()) return fault();
  rule.summer_offset = rule.standard_offset + 3600;
  if (!in.at_end() && !in.next_is(',')) {
    const auto summer_west = in.time();
    if (!summer_west) return fault();
    rule.summer_offset = -*summer_west;
  }
  if (in.at_end()) in = RuleReader(",M3.2.0,M11.1.0");  // what a rule without dates has always meant
  if (!in.skip(',')) return fault();
  rule.summer_begins = in.change();
  if (!rule.summer_begins || !in.skip(',')) return fault();
  rule.summer_ends = in.change();
  if (!rule.summer_ends || !in.at_end()) return fault();
  return rule;
}

int ZoneRule::offset_at(std::int64_t utc) const {
  if (!summer_begins) return standard_offset;
  const std::int64_t local = utc + standard_offset;
  const std::int64_t local_day = local >= 0 ? local / day : (local - day + 1) / day;
  const int year = int(Date(std::chrono::local_days(std::chrono::days(local_day))).civil().year());
  const std::int64_t begin = moment(*summer_begins, year) - standard_offset;
  const std::int64_t end = moment(*summer_ends, year) - summer_offset;
  const bool summer = begin < end ? utc >= begin && utc < end : utc >= begin || utc < end;
  return summer ? summer_offset : standard_offset;
}

std::expected<TimeZone, std::string> TimeZone::from_file(std::string_view content) {
  const auto fault = [] { return std::unexpected(std::string("Invalid time zone file.")); };
  ByteReader in(content);
  auto header = read_header(in);
  if (!header) return fault();
  std::size_t time_size = 4;
  if (header->version >= '2') {  // the same again with 64-bit times
    in.take(header->body_size(time_size));
    header = read_header(in);
    if (!header) return fault();
    time_size = 8;
  }
  ByteReader body(in.take(header->body_size(time_size)));
  if (in.failed()) return fault();
  ByteReader times(body.take(header->transitions * time_size));
  const std::string_view types = body.take(header->transitions);
  std::vector<int> offsets(header->types);
  for (int& offset : offsets) {
    offset = std::int32_t(body.number(4));
    body.take(2);
    if (std::abs(std::int64_t(offset)) > 7 * day) return fault();
  }

  std::vector<Transition> transitions{{std::numeric_limits<std::int64_t>::min(), offsets[0]}};
  for (const char type : types) {
    const std::uint64_t raw = times.number(time_size);
    const std::int64_t utc = time_size == 8 ? std::int64_t(raw) : std::int32_t(raw);
    if (std::uint8_t(type) >= offsets.size() || utc < transitions.back().utc) return fault();
    transitions.push_back({utc, offsets[std::uint8_t(type)]});
  }
  TimeZone zone;
  std::string_view footer = in.rest();
  if (time_size == 8 && footer.size() > 2 && footer.front() == '\n' && footer.back() == '\n')
    if (const auto rule = ZoneRule::parse(footer.substr(1, footer.size() - 2))) zone.rule_ = *rule;
  zone.transitions_ = std::make_shared<const std::vector<Transition>>(std::move(transitions));
  return zone;
}

int TimeZone::offset_at(std::int64_t utc) const {
  if (!transitions_) return rule_ ? rule_->offset_at(utc) : 0;
  const auto after = std::ranges::upper_bound(*transitions_, utc, {}, &Transition::utc);
  if (after == transitions_->end() && rule_) return rule_->offset_at(utc);
  return (after - 1)->offset;
}

DateTime TimeZone::local(Clock::Wall time) const {
  const auto utc = std::chrono::floor<std::chrono::seconds>(time);
  const int offset = offset_at(utc.time_since_epoch().count());
  return DateTime() + utc.time_since_epoch() + std::chrono::seconds(offset) + (time - utc);
}

Clock::Wall TimeZone::utc(const DateTime& time) const {
  // What the machine's clock can hold ends in the years 1677 and 2262.
  constexpr std::int64_t most = std::numeric_limits<std::int64_t>::max() / 1'000'000'000 - 10 * day;
  const std::int64_t local =
      std::clamp<std::int64_t>(time.date.day.time_since_epoch().count() * day + time.time.seconds, -most, most);

  const int before = offset_at(local - day), after = offset_at(local + day);
  std::int64_t utc = local - before;
  if (offset_at(utc) != before) {
    utc = local - after;
    if (offset_at(utc) != after) {
      // Skipped: the clocks are put forward between the two candidates.
      std::int64_t low = utc, high = local - before;
      while (high - low > 1) {
        const std::int64_t middle = low + (high - low) / 2;
        (offset_at(middle) == before ? low : high) = middle;
      }
      return Clock::Wall(std::chrono::seconds(high));
    }
  }
  return Clock::Wall(std::chrono::seconds(utc) + std::chrono::nanoseconds(time.time.nanoseconds));
}

}  // namespace audio_common
