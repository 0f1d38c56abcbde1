#include "gst/capbin/alsa_device.h"

#include <glib.h>
#include <syslog.h>
#include <thread>

namespace gst::capbin {

namespace {

bool failed(int result, const char* call) {
  if (result < 0) log_failure(fmt::format("{} error: {}", call, snd_strerror(result)));
  return result < 0;
}

}  // namespace

void log_failure(const std::string& text) { ::syslog(LOG_ERR, "GST_ERROR: %s", text.c_str()); }

std::optional<DeviceInfo> read_device_info(const std::string& name) {
  base::Owned<snd_pcm_t, snd_pcm_close> pcm;
  // Without the flag the kernel would wait for a busy device, however long.
  const auto open = [&] {
    return snd_pcm_open(base::out(pcm), name.c_str(), SND_PCM_STREAM_CAPTURE, SND_PCM_NONBLOCK);
  };
  int result = open();
  for (int retries = 0; result == -EBUSY && retries < 10; ++retries) {
    std::this_thread::sleep_for(std::chrono::milliseconds(100));
    result = open();
  }
  if (failed(result, "Alsa open")) return std::nullopt;

  snd_pcm_info_t* info;
  snd_pcm_info_alloca(&info);
  if (failed(snd_pcm_info(pcm.get(), info), "snd_pcm_info")) return std::nullopt;
  return DeviceInfo{fmt::format("hw:{}", unsigned(snd_pcm_info_get_card(info))), snd_pcm_info_get_device(info),
                    snd_pcm_info_get_subdevice(info), std::string_view(snd_pcm_info_get_id(info)).contains("Loopback")};
}

Control open_control(const std::string& card) {
  snd_ctl_t* control;
  return Control(failed(snd_ctl_open(&control, card.c_str(), SND_CTL_NONBLOCK), "snd_ctl_open") ? nullptr : control);
}

std::optional<bool> read_slave_active(const DeviceInfo& device, const std::string& bin_name) {
  const auto broken = [&](int result, const char* call) {
    if (!failed(result, call)) return false;
    g_critical("ERROR in FUNC:%s for src %s", "alsa_ctl_get_state", bin_name.c_str());
    return true;
  };
  snd_hctl_t* opened;
  if (broken(snd_hctl_open(&opened, device.card.c_str(), SND_CTL_NONBLOCK), "snd_hctl_open")) return std::nullopt;
  const base::Owned<snd_hctl_t, snd_hctl_close> controls(opened);
  if (broken(snd_hctl_load(opened), "snd_hctl_load")) return std::nullopt;

  snd_ctl_elem_id_t* id;
  snd_ctl_elem_id_alloca(&id);
  snd_ctl_elem_id_set_interface(id, SND_CTL_ELEM_IFACE_PCM);
  snd_ctl_elem_id_set_name(id, "PCM Slave Active");
  snd_ctl_elem_id_set_device(id, device.device);
  snd_ctl_elem_id_set_subdevice(id, device.subdevice);
  snd_hctl_elem_t* const element = snd_hctl_find_elem(opened, id);
  if (!element) {
    log_failure("snd_hctl_find_elem did not find expected element");
    return std::nullopt;
  }

  snd_ctl_elem_info_t* info;
  snd_ctl_elem_info_alloca(&info);
  if (broken(snd_hctl_elem_info(element, info), "snd_hctl_elem_info")) return std::nullopt;
  if (snd_ctl_elem_info_get_type(info) != SND_CTL_ELEM_TYPE_BOOLEAN || snd_ctl_elem_info_get_count(info) != 1) {
    log_failure("Found snd_ctl_elem does not match expected type");
    return std::nullopt;
  }
  snd_ctl_elem_value_t* value;
  snd_ctl_elem_value_alloca(&value);
  if (broken(snd_hctl_elem_read(element, value), "snd_hctl_elem_read")) return std::nullopt;
  return snd_ctl_elem_value_get_boolean(value, 0) != 0;
}

}  // namespace gst::capbin
