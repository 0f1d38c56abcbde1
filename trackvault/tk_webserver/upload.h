// The way of a client's files into the store: a multipart form, streamed to the disk. Runs in the connection's task.
#pragma once

#include "http/message.h"
#include "trackvault/content_store/trackvault.h"

namespace trackvault::tk_webserver {

// For the route "upload/{}"; the parameter is the new tracks' tag. Answered when the files are safe: a power cut after
// the reply loses nothing.
audio_common::Task<http::Reply> upload_and_reply(http::Request& request, content_store::Trackvault& store);

// A page to try it from a browser.
http::Response upload_test_page();

}  // namespace trackvault::tk_webserver
