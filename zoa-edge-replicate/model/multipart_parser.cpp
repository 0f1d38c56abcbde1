#include "zoa-edge-replicate/model/multipart_parser.h"

#include <libsoup/soup.h>
#include <utility>

#include "base/text.h"
#include "glib_support/handles.h"
#include "glib_support/log.h"

namespace zoa_edge_replicate::model {

using namespace glib_support;

namespace {

constexpr std::size_t room_for_part_headers = 10000;
constexpr std::string_view line_end = "\r\n";
constexpr std::string_view headers_end = "\r\n\r\n";
constexpr std::string_view field_name = "file";

// The value of that header among those of a part, which end with an empty line. A line that begins with white space
// belongs to the one before.
std::string_view find_disposition(std::string_view headers) {
  constexpr std::string_view name = "\r\ncontent-disposition:";
  const std::size_t begin = base::lower_case(headers).find(name);
  if (begin == headers.npos) return {};
  std::size_t end = headers.find(line_end, begin + name.size());
  while (headers[end + 2] == ' ' || headers[end + 2] == '\t') end = headers.find(line_end, end + 2);
  return headers.substr(begin + name.size(), end - begin - name.size());
}

}  // namespace

MultipartParser::MultipartParser(std::string_view boundary_line)
    : delimiter_(std::string(line_end).append(boundary_line)), closing_delimiter_(delimiter_ + "--") {
  buffer_.reserve(2 * room_for_part_headers);
}

void MultipartParser::add_chunk(std::string_view chunk) {
  if (state_ == State::Complete || state_ == State::Error) return;
  buffer_.append(chunk);
  if (state_ != State::Collecting) return;
  if (held().size() >= room_for_part_headers || held().contains(closing_delimiter_)) state_ = State::ReadyForHeaders;
}

bool MultipartParser::parse_till_file_start() {
  if (state_ != State::ReadyForHeaders) {
    log_warning("Initial parsing in wrong state.");
    return false;
  }
  state_ = read_part_headers() ? State::InFile : State::Error;
  return state_ == State::InFile;
}

bool MultipartParser::read_part_headers() {
  const std::size_t end = held().find(headers_end);
  if (!held().starts_with(std::string_view(delimiter_).substr(line_end.size())) || end == std::string_view::npos) {
    log_warning("Invalid content no end of part header.");
    return false;
  }
  std::string_view disposition = find_disposition(take(end + headers_end.size()));
  if (disposition.empty()) {
    log_warning("Failed to get content-disposition.");
    return false;
  }
  if (const auto type = base::trimmed(base::take_until(';', disposition)); type != "form-data") {
    log_warning("Invalid content-disposition: {}", type);
    return false;
  }
  const HashTable parameters(soup_header_parse_semi_param_list(std::string(disposition).c_str()));
  const auto* name = static_cast<const char*>(g_hash_table_lookup(parameters.get(), "name"));
  if (!name || name != field_name) {
    log_warning("Unexpected parameter. Got {}, expected {}.", name ? name : "(null)", field_name);
    return false;
  }
  return true;
}

std::string_view MultipartParser::get_file_data_chunk() {
  if (state_ != State::InFile) {
    log_warning("Get file chunk in wrong state.");
    return {};
  }
  const std::string_view data = held();
  if (data.size() < closing_delimiter_.size()) return {};
  const std::size_t match = data.find(delimiter_);
  if (match == data.npos) return take(data.size() - closing_delimiter_.size());
  if (data.size() - match < closing_delimiter_.size()) return {};
  if (!data.substr(match).starts_with(closing_delimiter_)) {
    log_warning("File part is not last part.");
    state_ = State::Error;
    return {};
  }
  state_ = State::Complete;
  return take(match);
}

void MultipartParser::discard_used_file_data_chunk() {
  if (state_ != State::InFile && state_ != State::Complete) return log_warning("Discard file chunk in wrong state.");
  buffer_.erase(0, std::exchange(position_, 0));
}

std::string_view MultipartParser::take(std::size_t length) {
  const std::string_view piece = held().substr(0, length);
  position_ += length;
  return piece;
}

}  // namespace zoa_edge_replicate::model
