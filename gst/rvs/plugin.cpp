#include "glib_support/log.h"
#include "gst/rvs/demux_bin.h"
#include "gst/rvs/fd_source.h"
#include "gst/rvs/test_bin.h"

namespace {

gboolean register_elements(GstPlugin* plugin) noexcept {
  glib_support::set_log_domain("rvsdemuxbin");
  return gst_element_register(plugin, "rvsdemuxbin", GST_RANK_PRIMARY, gst::rvs::DemuxBin::Type::get()) &&
         gst_element_register(plugin, "rvsdemuxtestbin", GST_RANK_PRIMARY, gst::rvs::test_bin_type()) &&
         gst_element_register(plugin, "rvsfdsrc", GST_RANK_PRIMARY, gst::rvs::fd_source_type());
}

}  // namespace

#define PACKAGE "gst-plugins-rvs"
GST_PLUGIN_DEFINE(GST_VERSION_MAJOR, GST_VERSION_MINOR, rvs, "Plugin to enable demuxing of Reelvault recordings",
                  register_elements, "0.1.0", GST_LICENSE_UNKNOWN, PACKAGE, "Unknown package origin")
