#include "tonecore/common/document.h"

#include <cstring>
#include <plainkit.h>
#include <syslog.h>

#include "base/files.h"

namespace tonecore {

Document::Document(std::string path, bool writable) : path_(std::move(path)) {
  auto read = jansson_support::parse_file(path_);
  if (read && json_is_object(read->get())) {
    content_ = std::move(*read);
    if (writable && json_object_size(content_.get()) == 0) save();
    return;
  }
  const int code = read ? json_error_wrong_type : json_error_code(&read.error());
  if (code == json_error_cannot_open_file) return;
  syslog(LOG_WARNING, "File (path: '%s') is malformed (code: %d) (message: '%s')", path_.c_str(), code,
         read ? "object expected" : read.error().text);
  syslog(LOG_WARNING, "Configuration '%s' was faulty, removing the old configuration and creating an empty one",
         path_.c_str());
}

da_error Document::update(const char* key, json_t* value) {
  da_error result = DA_OK;
  if (!value) {
    result = json_object_del(content_.get(), key) == 0 ? DA_OK : DA_ERROR_NOT_FOUND;
    unsaved_ |= result == DA_OK;
  } else if (!json_equal(find(key), value)) {
    if (json_object_set(content_.get(), key, value) != 0) {
      syslog(LOG_WARNING, "Failed to update configuration key '%s'", key);
      return DA_ERROR_INTERNAL;
    }
    unsaved_ = true;
  }
  if (unsaved_) save();
  return result;
}

void Document::save() {
  unsaved_ = false;
  if (json_object_size(content_.get()) == 0) {
    const auto removed = base::remove_file(path_);
    if (removed || removed.error() == std::errc::no_such_file_or_directory) return;
    syslog(LOG_WARNING, "Failed to remove empty configuration at '%s': '%s'", path_.c_str(),
           removed.error().message().c_str());
  }
  const std::string text = jansson_support::dump(content_.get(), JSON_INDENT(4));
  if (text.empty()) {
    syslog(LOG_ERR, "Failed to dump JSON contents for configuration at '%s'", path_.c_str());
    unsaved_ = true;
  } else if (!pk_write_file_with_sync(path_.c_str(), text.data(), text.size(), 0644)) {
    syslog(LOG_WARNING, "Failed to save internal configuration to %s", path_.c_str());
    unsaved_ = true;
  }
}

}  // namespace tonecore
