// The element "rvsdemuxtestbin": a demux bin that plays one or two local Matroska files as a recording of five seconds.
#pragma once

#include <gst/gst.h>

namespace gst::rvs {

GType test_bin_type();

}  // namespace gst::rvs
