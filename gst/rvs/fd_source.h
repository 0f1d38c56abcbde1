// The element "rvsfdsrc": reads a regular file from a base offset on, which is where a descriptor stands when it is
// handed over. Every position that it tells counts from there.
#pragma once

#include <gst/gst.h>

namespace gst::rvs {

GType fd_source_type();

}  // namespace gst::rvs
