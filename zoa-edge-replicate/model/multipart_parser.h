// Takes a "multipart/form-data" body chunk by chunk and hands out the content of its one field, "file", holding back
// only what might begin the closing delimiter. A plain value, for one thread.
#pragma once

#include <string>
#include <string_view>

namespace zoa_edge_replicate::model {

class MultipartParser {
 public:
  enum class State { Collecting, ReadyForHeaders, InFile, Complete, Error };

  // `boundary_line`: "--" and the boundary of the Content-Type.
  explicit MultipartParser(std::string_view boundary_line);

  State state() const { return state_; }

  // Not while a piece is in use. What follows the closing delimiter or an error is ignored.
  void add_chunk(std::string_view chunk);
  bool parse_till_file_start();
  // The next piece of the file, valid until it is discarded. Empty when more is needed; the last one may be empty too.
  std::string_view get_file_data_chunk();
  void discard_used_file_data_chunk();

 private:
  std::string_view held() const { return std::string_view(buffer_).substr(position_); }
  std::string_view take(std::size_t length);
  bool read_part_headers();

  std::string buffer_;
  std::size_t position_ = 0;  // what stands before it has been handed out
  std::string delimiter_;
  std::string closing_delimiter_;
  State state_ = State::Collecting;
};

}  // namespace zoa_edge_replicate::model
