#include "platform/lib/postwire/address_file.h"

#include <charconv>
#include <filesystem>
#include <fstream>
#include <sys/inotify.h>
#include <unistd.h>
#include <utility>

namespace postwire_library {

namespace {

std::optional<Address> parse(std::string line) {
  line.erase(line.find_last_not_of(" \t\r") + 1);
  if (line.empty()) return std::nullopt;
  if (line.front() == '/') return Address{line, 0};
  Address address{line, 1883};
  const auto colon = line.rfind(':');
  if (colon == line.npos) return address;
  const char* const end = line.data() + line.size();
  if (std::from_chars(line.data() + colon + 1, end, address.port).ptr != end) return std::nullopt;
  address.host.resize(colon);
  return address;
}

}  // namespace

AddressFile::AddressFile(std::string path)
    : path_(std::move(path)), events_(::inotify_init1(IN_CLOEXEC | IN_NONBLOCK)) {
  refresh();
}

bool AddressFile::refresh() {
  char drained[4096];
  while (events_ && ::read(events_.get(), drained, sizeof drained) > 0) continue;
  watch();
  std::optional<Address> address;
  std::string line;
  if (std::ifstream file(path_); std::getline(file, line)) address = parse(std::move(line));
  return std::exchange(address_, address) != address;
}

// The file's directory, or as long as that is missing, the nearest above it, where the next one will appear.
void AddressFile::watch() {
  constexpr auto changes = IN_CLOSE_WRITE | IN_CREATE | IN_MOVE | IN_DELETE | IN_DELETE_SELF | IN_MOVE_SELF;
  std::error_code ignored;
  const auto directory = std::filesystem::absolute(path_, ignored).parent_path();
  std::filesystem::path watched, nearest;
  do {
    watched = nearest;
    nearest = directory;
    while (!std::filesystem::is_directory(nearest, ignored) && nearest.has_relative_path())
      nearest = nearest.parent_path();
    if (nearest != watched) ::inotify_add_watch(events_.get(), nearest.c_str(), changes);
  } while (nearest != watched);
}

}  // namespace postwire_library
