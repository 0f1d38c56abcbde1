// Another service of the device, behind its HTTP socket. Each request has a connection of its own and no time limit;
// cancelling its task closes the connection. Loop thread; any number of requests at a time.
#pragma once

#include <optional>
#include <string>

#include "http/client.h"
#include "zoa-edge-api/zoa_center_scheduling/error.h"

namespace zoa_edge_api::zoa_center_scheduling {

using audio_common::Task;

class Peer {
 public:
  using Answer = std::unique_ptr<http::Download>;  // its body is still to be read

  Peer(const audio_common::asio::any_io_executor& executor, std::string name, std::string socket)
      : client_(executor), name_(std::move(name)), socket_(std::move(socket)) {}

  // An answer with a status of success.
  Task<Result<Answer>> request(std::string method, std::string path, std::optional<std::string> body = {});
  // The same for those who don't read it.
  Task<Result<>> order(std::string method, std::string path, std::optional<std::string> body = {});
  // Whether a GET of that path finds something.
  Task<Result<bool>> has(std::string path);

 private:
  Task<Result<Answer>> send(std::string method, std::string path, std::optional<std::string> body);
  Task<CenterSchedulingError> refusal_in(http::Download& answer) const;

  http::Client client_;
  const std::string name_, socket_;
};

}  // namespace zoa_edge_api::zoa_center_scheduling
