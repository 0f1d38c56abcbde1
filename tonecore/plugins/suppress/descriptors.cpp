// What a LADSPA host sees of the library.
#include <cstdio>
#include <span>

#include "base/c_function.h"
#include "base/files.h"
#include "tonecore/plugins/suppress/passthru.h"
#include "tonecore/plugins/suppress/suppressor.h"

namespace tonecore::suppress {
namespace {

constexpr const char* maker = "Dizo";
constexpr const char* copyright = "Copyright Dizo";
constexpr unsigned long first_id = 1453;  // the pass-through's; the variants follow

struct Variant {
  const char *label, *name;
  std::array<const char*, 2> files;
};
constexpr Variant variants[]{
    {"exaudio_qido", "Exaudio BSE - Quad input, double output", {"/etc/exaudio/exaudio-stereo-wb.conf"}},
    {"exaudio_qiso", "Exaudio BSE - Quad input, single output", {"/etc/exaudio/exaudio-wb.conf"}},
    {"exaudio_siso", "Exaudio BSE - Single input, single output", {"/etc/exaudio/exaudio-single-wb.conf"}},
    {"exaudio_dual_siso",
     "Exaudio BSE - Single input, single output, with Extended Range",
     {"/etc/exaudio/exaudio-single-wb_0.conf", "/etc/exaudio/exaudio-single-wb_1.conf"}},
};

bool has_handle(const char* function, LADSPA_Handle handle) {
  if (!handle) std::fprintf(stderr, "%s: handle is a NULL-pointer!\n", function);
  return handle;
}

template <class Plugin>
void connect_port(const char* function, LADSPA_Handle handle, unsigned long index, LADSPA_Data* data) {
  if (!has_handle(function, handle)) return;
  if (!data) std::fprintf(stderr, "%s: data for port %lu is a NULL-pointer!\n", function, index);
  // That too is taken: the buffer that was connected before may be gone.
  static_cast<Plugin*>(handle)->connect_port(index, data);
}

LADSPA_Handle exaudio_instantiate(const LADSPA_Descriptor* descriptor, unsigned long sample_rate) try {
  if (sample_rate != Suppressor::sample_rate) {
    std::fprintf(stderr, "%s: The only samplerate supported is %d Hz\n", __func__, Suppressor::sample_rate);
    return nullptr;
  }
  std::vector<std::string> blocks;
  for (const char* file : static_cast<const Variant*>(descriptor->ImplementationData)->files) {
    if (!file) break;
    auto block = base::read_file(file);
    if (!block) {
      std::fprintf(stderr, "Failed to open %s\nFailure reading Exaudio param file %s\n", file, file);
      return nullptr;
    }
    blocks.push_back(std::move(*block));
  }
  return new Suppressor(std::move(blocks));
} catch (const std::bad_alloc&) {
  return nullptr;
}

void exaudio_connect_port(LADSPA_Handle handle, unsigned long index, LADSPA_Data* data) {
  connect_port<Suppressor>(__func__, handle, index, data);
}

void exaudio_cleanup(LADSPA_Handle handle) {
  if (has_handle(__func__, handle)) delete static_cast<Suppressor*>(handle);
}

void passthru_connect_port(LADSPA_Handle handle, unsigned long index, LADSPA_Data* data) {
  connect_port<Passthru>(__func__, handle, index, data);
}

constexpr LADSPA_PortDescriptor audio_in = LADSPA_PORT_AUDIO | LADSPA_PORT_INPUT,
                                audio_out = LADSPA_PORT_AUDIO | LADSPA_PORT_OUTPUT;
constexpr LADSPA_PortDescriptor passthru_kinds[Passthru::port_count]{
    audio_in, audio_in, audio_in, audio_in, audio_out, audio_out, LADSPA_PORT_CONTROL | LADSPA_PORT_INPUT};
constexpr const char* passthru_names[Passthru::port_count]{"Audio Input ch 0",
                                                           "Audio Input ch 1",
                                                           "Audio Input ch 2",
                                                           "Audio Input ch 3",
                                                           "Audio Output ch 0",
                                                           "Audio Output ch 1",
                                                           "Mode"};
constexpr LADSPA_PortRangeHint passthru_hints[Passthru::port_count]{
    {}, {}, {}, {}, {}, {}, {LADSPA_HINT_TOGGLED | LADSPA_HINT_DEFAULT_0}};

constexpr LADSPA_Descriptor passthru{
    .UniqueID = first_id,
    .Label = "passthru",
    .Properties = LADSPA_PROPERTY_HARD_RT_CAPABLE,
    .Name = "Pass through",
    .Maker = maker,
    .Copyright = copyright,
    .PortCount = Passthru::port_count,
    .PortDescriptors = passthru_kinds,
    .PortNames = passthru_names,
    .PortRangeHints = passthru_hints,
    .instantiate = [](const LADSPA_Descriptor*, unsigned long) -> LADSPA_Handle { return new (std::nothrow) Passthru; },
    .connect_port = passthru_connect_port,
    .activate = [](LADSPA_Handle) {},
    .run = base::c_function<&Passthru::run>,
    .cleanup = [](LADSPA_Handle handle) { delete static_cast<Passthru*>(handle); },
};

LADSPA_Descriptor describe(std::size_t index) {
  static const PortTable ports;
  return {
      .UniqueID = first_id + 1 + index,
      .Label = variants[index].label,
      .Properties = LADSPA_PROPERTY_HARD_RT_CAPABLE,
      .Name = variants[index].name,
      .Maker = maker,
      .Copyright = copyright,
      .PortCount = port::count,
      .PortDescriptors = ports.kinds.data(),
      .PortNames = ports.names.data(),
      .PortRangeHints = ports.hints.data(),
      .ImplementationData = const_cast<Variant*>(&variants[index]),
      .instantiate = exaudio_instantiate,
      .connect_port = exaudio_connect_port,
      .activate = base::c_function<&Suppressor::activate>,
      .run = base::c_function<&Suppressor::run>,
      .deactivate = base::c_function<&Suppressor::deactivate>,
      .cleanup = exaudio_cleanup,
  };
}

}  // namespace
}  // namespace tonecore::suppress

const LADSPA_Descriptor* ladspa_descriptor(unsigned long index) {
  using namespace tonecore::suppress;
  static const LADSPA_Descriptor all[]{passthru, describe(0), describe(1), describe(2), describe(3)};
  return index < std::size(all) ? &all[index] : nullptr;
}
