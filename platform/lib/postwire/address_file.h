// The small file that says where the site's external broker is: "host", "host:port" or the path of a UNIX socket, on
// its first line. Without it the link is not activated. Belongs to the link's thread.
#pragma once

#include <optional>
#include <string>

#include "base/file_descriptor.h"

namespace postwire_library {

struct Address {
  std::string host;  // or the socket's path
  int port;          // 0 for a socket

  bool operator==(const Address&) const = default;
};

class AddressFile {
 public:
  explicit AddressFile(std::string path);

  int descriptor() const { return events_.get(); }  // readable when the file may have changed; -1: it can't be watched
  bool refresh();                                   // reads it again; true when it says something else
  const std::optional<Address>& address() const { return address_; }

 private:
  void watch();

  std::string path_;
  base::FileDescriptor events_;
  std::optional<Address> address_;
};

}  // namespace postwire_library
