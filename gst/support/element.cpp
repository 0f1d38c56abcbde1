#include "gst/support/element.h"

#include <fmt/core.h>

namespace gst {

void add_pad_template(void* klass, const char* name, GstPadDirection direction, GstPadPresence presence,
                      const char* caps) {
  const Caps allowed(gst_caps_from_string(caps));
  GST_MINI_OBJECT_FLAG_SET(allowed.get(), GST_MINI_OBJECT_FLAG_MAY_BE_LEAKED);  // a class never ends
  gst_element_class_add_pad_template(GST_ELEMENT_CLASS(klass),
                                     gst_pad_template_new(name, direction, presence, allowed.get()));
}

void post(GstElement* element, const Failure& failure, GstMessageType type, std::source_location where) {
  const auto copy = [](const std::string& text) { return text.empty() ? nullptr : g_strdup(text.c_str()); };
  gst_element_message_full(element, type, failure.domain, failure.code, copy(failure.text), copy(failure.debug),
                           where.file_name(), where.function_name(), where.line());
}

bool Row::check(bool done, const std::string& step) const {
  if (!done)
    g_critical("Internal error in %s when trying to link/unlink/create elements: NULL/FALSE from \"%s\"", plugin_,
               step.c_str());
  return done;
}

GstElement* Row::append(const char* factory) {
  GstElement* const element = gst_element_factory_make(factory, nullptr);
  if (!check(element, fmt::format("make {}", factory))) return nullptr;
  if (!check(gst_bin_add(GST_BIN_CAST(bin_), element), fmt::format("add {}", factory))) return nullptr;
  if (last_) check(gst_element_link(last_, element), fmt::format("link {}", factory));
  return last_ = element;
}

void Row::show_pad(const char* name) {
  const Pad inner(last_ ? gst_element_get_static_pad(last_, name) : nullptr);
  if (!check(bool(inner), fmt::format("get pad {}", name))) return;
  GstPad* const pad = gst_ghost_pad_new_from_template(name, inner.get(), gst_element_get_pad_template(bin_, name));
  if (!check(pad, fmt::format("make ghost pad {}", name))) return;
  gst_pad_set_active(pad, true);
  check(gst_element_add_pad(bin_, pad), fmt::format("add pad {}", name));
}

}  // namespace gst
