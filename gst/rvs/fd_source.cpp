#include "gst/rvs/fd_source.h"

#include <expected>
#include <fcntl.h>
#include <fmt/core.h>
#include <gst/base/gstbasesrc.h>
#include <sys/stat.h>
#include <utility>

#include "base/file_descriptor.h"
#include "gst/support/element.h"

namespace gst::rvs {

namespace {

std::string system_error(int code = errno) { return fmt::format("system error: {}", g_strerror(code)); }

class FdSource {
 public:
  using Parent = GstBaseSrc;
  using ParentClass = GstBaseSrcClass;
  using Type = ElementType<FdSource>;
  static constexpr auto type_name = "GstRvsFdSrc";
  static constexpr auto parent_type = gst_base_src_get_type;

  static void describe(GstBaseSrcClass* klass) {
    gst_element_class_set_static_metadata(
        GST_ELEMENT_CLASS(klass), " RVS Fd Source", "Source/File",
        "Read from arbitrary point in a file descriptor backed by a regular file. The file content may contain binary "
        "header data followed by real content. The real content is expected at the current offset of the file "
        "descriptor when setting the fd property.",
        "NN");
    add_pad_template(klass, "src", GST_PAD_SRC, GST_PAD_ALWAYS, "ANY");
    Type::add_property(
        klass, g_param_spec_int("fd", "fd", "An open file descriptor to read from", -1, G_MAXINT, -1, read_write),
        [](FdSource& source, const GValue* value) { source.set_descriptor(g_value_get_int(value)); },
        [](FdSource& source, GValue* value) { g_value_set_int(value, source.file_.get()); });
    Type::add_property(
        klass,
        g_param_spec_string("location", "Regular File Location", "Location of the file to read", nullptr, read_write),
        [](FdSource& source, const GValue* value) { source.set_location(text_of(value)); },
        [](FdSource& source, GValue* value) { set_text(value, source.location_); });
    Type::add_property(
        klass,
        g_param_spec_uint("base-offset", "Offset from start of file",
                          "The offset from start of the file where the real content starts", 0, G_MAXUINT, 0,
                          read_write),
        [](FdSource& source, const GValue* value) {
          if (source.takes_settings()) source.base_offset_ = g_value_get_uint(value);
        },
        [](FdSource& source, GValue* value) {
          g_value_set_uint(value, std::min<off_t>(source.base_offset_, G_MAXUINT));
        });
    GST_ELEMENT_CLASS(klass)->change_state = Type::Method<&FdSource::change_state>();
    klass->start = Type::Method<&FdSource::start>();
    klass->get_size = Type::Method<&FdSource::get_size>();
    klass->is_seekable = Type::Method<&FdSource::is_seekable>();
    klass->fill = Type::Method<&FdSource::fill>();
  }

  explicit FdSource(GstElement* element) : element_(element) {
    gst_base_src_set_blocksize(GST_BASE_SRC_CAST(element), 4096);
  }

 private:
  bool takes_settings() const {
    GST_OBJECT_LOCK(element_);
    const bool in_null = GST_STATE(element_) == GST_STATE_NULL;
    GST_OBJECT_UNLOCK(element_);
    return in_null;
  }

  void set_descriptor(int fd) {
    if (!takes_settings()) return;
    location_.reset();
    base_offset_ = 0;
    if (fd != file_.get()) file_ = base::FileDescriptor(fd);
  }

  void set_location(Text location) {
    if (!takes_settings()) return;
    file_ = {};
    location_ = std::move(location);
  }

  std::expected<void, Failure> open_location() {
    if (location_->empty())
      return std::unexpected(resource_failure(GST_RESOURCE_ERROR_NOT_FOUND, "No file name specified for reading."));
    const int fd = ::open(location_->c_str(), O_RDONLY | O_CLOEXEC), error = errno;
    file_ = base::FileDescriptor(fd);
    if (file_) return {};
    const std::string path = *std::exchange(location_, std::nullopt);
    if (error == ENOENT)
      return std::unexpected(
          resource_failure(GST_RESOURCE_ERROR_NOT_FOUND, "", fmt::format("No such file \"{}\"", path)));
    return std::unexpected(resource_failure(GST_RESOURCE_ERROR_OPEN_READ,
                                            fmt::format("Could not open file \"{}\" for reading.", path),
                                            system_error(error)));
  }

  std::expected<void, Failure> find_content() {
    struct stat status;
    errno = EINVAL;  // for a file of another kind
    if (::fstat(file_.get(), &status) == 0 && S_ISREG(status.st_mode)) {
      const off_t offset = location_ ? ::lseek(file_.get(), base_offset_, SEEK_SET) : ::lseek(file_.get(), 0, SEEK_CUR);
      if (offset >= 0) {
        base_offset_ = offset;
        return {};
      }
    }
    return std::unexpected(
        resource_failure(GST_RESOURCE_ERROR_NOT_FOUND, fmt::format("file access failed: {}", g_strerror(errno))));
  }

  GstStateChangeReturn change_state(GstStateChange change) {
    if (change == GST_STATE_CHANGE_NULL_TO_READY) {
      if (!location_ && !file_) return GST_STATE_CHANGE_FAILURE;
      std::expected<void, Failure> ready;
      if (location_) ready = open_location();
      if (ready) ready = find_content();
      if (!ready) {
        post(element_, ready.error());
        return GST_STATE_CHANGE_FAILURE;
      }
    }
    const GstStateChangeReturn result = Type::parent()->change_state(element_, change);
    if (change == GST_STATE_CHANGE_READY_TO_NULL) file_ = {};
    return result;
  }

  gboolean start() {
    if (::lseek(file_.get(), base_offset_, SEEK_SET) != base_offset_) {
      post(element_, resource_failure(GST_RESOURCE_ERROR_OPEN_READ, "Could not seek to base-offset"));
      return false;
    }
    gst_base_src_set_dynamic_size(GST_BASE_SRC_CAST(element_), false);
    return true;
  }

  gboolean is_seekable() const { return bool(file_); }

  gboolean get_size(guint64* size) const {
    struct stat status;
    if (::fstat(file_.get(), &status) != 0) return false;
    *size = std::max<off_t>(status.st_size - base_offset_, 0);
    return true;
  }

  GstFlowReturn fill(guint64 offset, guint length, GstBuffer* buffer) {
    GstMapInfo memory;
    if (!gst_buffer_map(buffer, &memory, GST_MAP_WRITE)) {
      post(element_, resource_failure(GST_RESOURCE_ERROR_WRITE, "", "Can't write to buffer"));
      return GST_FLOW_ERROR;
    }
    std::size_t filled = 0;
    int error = 0;
    while (filled < length && error == 0) {
      const ssize_t got = ::pread(file_.get(), memory.data + filled, length - filled, base_offset_ + offset + filled);
      if (got == 0) break;
      if (got > 0) filled += got;
      if (got < 0 && errno != EAGAIN && errno != EINTR) error = errno;
    }
    gst_buffer_unmap(buffer, &memory);
    gst_buffer_resize(buffer, 0, error ? 0 : filled);
    if (error) {
      post(element_, resource_failure(GST_RESOURCE_ERROR_READ, "", system_error(error)));
      return GST_FLOW_ERROR;
    }
    GST_BUFFER_OFFSET(buffer) = offset;
    GST_BUFFER_OFFSET_END(buffer) = offset + filled;
    return filled == 0 && length > 0 ? GST_FLOW_EOS : GST_FLOW_OK;
  }

  GstElement* const element_;
  Text location_;
  base::FileDescriptor file_;
  off_t base_offset_ = 0;
};

}  // namespace

GType fd_source_type() { return FdSource::Type::get(); }

}  // namespace gst::rvs
