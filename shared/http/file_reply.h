// Files as replies: streamed, with the conditions and the range that the request asks for.
#pragma once

#include <string>
#include <string_view>

#include "http/message.h"

namespace http {

// The file at a path that the service chose itself. Content-Type follows from its name; the caller may set another.
// Refuses when it is missing, is no regular file or can't be opened.
Task<Reply> file_reply(const Request& request, std::string path);

// The file that the request's path names below the directory, "index.html" for a directory. Every decoded segment is
// checked, so that no request leaves the directory.
Task<Reply> static_file(const Request& request, std::string directory);

// The media type registered for the name's extension; "application/octet-stream" when there is none.
std::string media_type_of(std::string_view file_name);

}  // namespace http
