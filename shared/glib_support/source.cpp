#include "glib_support/source.h"

#include <algorithm>
#include <glib-unix.h>

namespace glib_support {

namespace {

// GLib keeps the function until its call has returned, whatever becomes of the source meanwhile.
Source attach(GSource* source, GSourceFunc call, Function function, GMainContext* context) {
  g_source_set_callback(source, call, new Function(std::move(function)),
                        [](void* kept) { delete static_cast<Function*>(kept); });
  return Source(source, context);
}

gboolean call_again(void* function) noexcept {
  (*static_cast<Function*>(function))();
  return G_SOURCE_CONTINUE;
}

gboolean call_once(void* function) noexcept {
  g_source_destroy(g_main_current_source());  // so that the function sees it as over
  (*static_cast<Function*>(function))();
  return G_SOURCE_REMOVE;
}

gboolean call_for_descriptor(int, GIOCondition, void* function) noexcept { return call_again(function); }

GSource* timer(std::chrono::milliseconds time) {
  return g_timeout_source_new(std::clamp<std::int64_t>(time.count(), 0, G_MAXUINT));
}

}  // namespace

Source::Source(GSource* source, GMainContext* context) : source_(source) { g_source_attach(source, context); }

void Source::end(GSource* source) {
  g_source_destroy(source);
  g_source_unref(source);
}

Source after(std::chrono::milliseconds delay, Function function, GMainContext* context) {
  return attach(timer(delay), call_once, std::move(function), context);
}

Source every(std::chrono::milliseconds period, Function function, GMainContext* context) {
  return attach(timer(period), call_again, std::move(function), context);
}

Source soon(Function function, GMainContext* context) {
  GSource* const idle = g_idle_source_new();
  g_source_set_priority(idle, G_PRIORITY_DEFAULT);
  return attach(idle, call_once, std::move(function), context);
}

Source on_unix_signal(int number, Function function) {
  return attach(g_unix_signal_source_new(number), call_again, std::move(function), nullptr);
}

Source on_readable(int fd, Function function, GMainContext* context) {
  return attach(g_unix_fd_source_new(fd, GIOCondition(G_IO_IN | G_IO_HUP | G_IO_ERR)),
                G_SOURCE_FUNC(call_for_descriptor), std::move(function), context);
}

}  // namespace glib_support
