#include "platform/lib/pipelink/pipelink.h"

#include <array>
#include <chrono>
#include <cstring>
#include <fcntl.h>
#include <gio/gio.h>
#include <poll.h>
#include <string>
#include <sys/stat.h>
#include <thread>

#include "base/file_descriptor.h"
#include "glib_support/error.h"
#include "glib_support/handles.h"
#include "glib_support/source.h"

namespace {

using namespace std::chrono_literals;
using base::FileDescriptor;
using glib_support::Result;
using glib_support::Variant;
using std::chrono::steady_clock;

using Header = std::array<guint32, 3>;
constexpr std::size_t longest_type = 255, largest_data = 1 << 20;

std::unexpected<glib_support::Error> failure(int number, const std::string& what) {
  return std::unexpected(
      glib_support::Error{G_IO_ERROR, g_io_error_from_errno(number), what + ": " + g_strerror(number)});
}

bool give(const glib_support::Error& error, GError** out) {
  g_set_error_literal(out, error.domain, error.code, error.message.c_str());
  return false;
}

// The writing end opens only when the peer has the reading one.
Result<FileDescriptor> open_fifo(const char* path, int access, steady_clock::time_point deadline) {
  for (;; std::this_thread::sleep_for(10ms)) {
    FileDescriptor fifo(open(path, access | O_NONBLOCK | O_CLOEXEC));
    if (!fifo && errno == ENXIO && steady_clock::now() < deadline) continue;
    struct stat status;
    if (!fifo || fstat(fifo.get(), &status) != 0) return failure(errno == ENXIO ? ETIMEDOUT : errno, path);
    if (!S_ISFIFO(status.st_mode)) return failure(EINVAL, path + std::string(" is no FIFO"));
    return fifo;
  }
}

Variant in_little_endian(Variant value) {
  return G_BYTE_ORDER == G_LITTLE_ENDIAN ? std::move(value) : Variant(g_variant_byteswap(value.get()));
}

}  // namespace

struct pipelink {
 public:
  pipelink(FileDescriptor out, FileDescriptor in, pipelink_callback callback, void* user_data,
           std::chrono::seconds timeout)
      : out_(std::move(out)), in_(std::move(in)), callback_(callback), user_data_(user_data), timeout_(timeout) {
    readable_ = glib_support::on_readable(in_.get(), [this] { receive(); });
    // The writing end has news only when its reader has gone, also one that never opened the other FIFO.
    abandoned_ = glib_support::on_readable(out_.get(), [this] {
      while (receive()) continue;
      end(EPIPE, "The peer has gone");
    });
  }

  Result<> write(Variant payload, int type) {
    if (!written_) return written_;
    if (payload) payload = in_little_endian(std::move(payload));
    const std::string_view type_text = payload ? g_variant_get_type_string(payload.get()) : "";
    const gsize size = payload ? g_variant_get_size(payload.get()) : 0;
    const Header header{GUINT32_TO_LE(type), GUINT32_TO_LE(type_text.size()), GUINT32_TO_LE(size)};
    std::string message(reinterpret_cast<const char*>(&header), sizeof header);
    message += type_text;
    if (size) message.append(static_cast<const char*>(g_variant_get_data(payload.get())), size);
    return written_ = write_in_time(message);
  }

 private:
  Result<> write_in_time(std::string_view rest) const {
    const auto deadline = steady_clock::now() + timeout_;
    while (!rest.empty()) {
      const ssize_t count = ::write(out_.get(), rest.data(), rest.size());
      if (count >= 0) {
        rest.remove_prefix(count);
        continue;
      }
      if (errno != EAGAIN && errno != EINTR) return failure(errno, "Could not write");
      const auto left = std::chrono::ceil<std::chrono::milliseconds>(deadline - steady_clock::now());
      pollfd room{out_.get(), POLLOUT};
      if (left <= 0ms || poll(&room, 1, left.count()) == 0) return failure(ETIMEDOUT, "The peer doesn't read");
    }
    return {};
  }

  // Whether more may be waiting.
  bool receive() {
    if (!readable_) return false;
    char bytes[4096];
    const ssize_t count = read(in_.get(), bytes, sizeof bytes);
    if (count == 0) end(EPIPE, "The peer has gone");
    if (count < 0 && errno != EAGAIN && errno != EINTR) end(errno, "Could not read");
    if (count <= 0) return false;
    received_.append(bytes, count);
    while (deliver_one()) continue;
    return true;
  }

  bool deliver_one() {
    Header header;
    if (received_.size() < sizeof header) return false;
    std::memcpy(&header, received_.data(), sizeof header);
    const std::size_t type_size = GUINT32_FROM_LE(header[1]), data_size = GUINT32_FROM_LE(header[2]);
    if (type_size > longest_type || data_size > (type_size ? largest_data : 0)) return end(EPROTO, "Invalid lengths");
    const std::size_t size = sizeof header + type_size + data_size;
    if (received_.size() < size) return false;

    Variant payload;
    if (type_size) {
      const std::string type = received_.substr(sizeof header, type_size);
      if (!g_variant_type_string_is_valid(type.c_str()) || !g_variant_type_is_definite(G_VARIANT_TYPE(type.c_str()))) {
        return end(EPROTO, "Invalid payload type");
      }
      const glib_support::Bytes data(g_bytes_new(received_.data() + size - data_size, data_size));
      payload = in_little_endian(
          glib_support::share(g_variant_new_from_bytes(G_VARIANT_TYPE(type.c_str()), data.get(), false)));
    }
    received_.erase(0, size);
    callback_(this, payload.release(), GUINT32_FROM_LE(header[0]), user_data_, nullptr);
    return true;
  }

  bool end(int number, const char* what) {
    if (!readable_) return false;
    readable_ = {};
    abandoned_ = {};
    auto [domain, code, message] = failure(number, what).error();
    const GError error{domain, code, message.data()};
    callback_(this, nullptr, -1, user_data_, &error);
    return false;
  }

  const FileDescriptor out_, in_;
  const pipelink_callback callback_;
  void* const user_data_;
  const std::chrono::seconds timeout_;
  Result<> written_;      // the last write's outcome: half a message can't be taken back
  std::string received_;  // the beginning of a message
  glib_support::Source readable_, abandoned_;
};

pipelink* pipelink_open(const char* out_fifo, const char* in_fifo, pipelink_callback callback, gpointer user_data, int,
                        int timeout_s, GError** error) {
  const std::chrono::seconds timeout(timeout_s);
  const auto deadline = steady_clock::now() + timeout;
  auto in = open_fifo(in_fifo, O_RDONLY, deadline);  // first, or two peers would wait for each other
  auto out = in ? open_fifo(out_fifo, O_WRONLY, deadline) : std::unexpected(in.error());
  if (out) return new pipelink(std::move(*out), std::move(*in), callback, user_data, timeout);
  give(out.error(), error);
  return nullptr;
}

gboolean pipelink_write_gvariant(pipelink* link, GVariant* payload, int type, GError** error) {
  const Result<> written = link->write(glib_support::share(payload), type);
  return written || give(written.error(), error);
}

gboolean pipelink_close(pipelink* link) {
  delete link;
  return true;
}
