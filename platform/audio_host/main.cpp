// soundhost FIFO LEVEL...: loads libsoundhost-plugin-level as the device's audio host does. It has one device for each
// alarm level (0 to 100); a line "INDEX LEVEL" written to the FIFO, which it makes, changes one.
#include <csignal>
#include <cstdio>
#include <dlfcn.h>
#include <fcntl.h>
#include <sstream>
#include <sys/stat.h>

#include "base/file_descriptor.h"
#include "glib_support/error.h"
#include "glib_support/handles.h"
#include "glib_support/source.h"

namespace {

using namespace glib_support;

// Both types keep their properties' values as the object's data.
void keep_properties(GObjectClass* type) {
  type->set_property = [](GObject* object, unsigned, const GValue* value, GParamSpec* property) {
    g_object_set_data_full(object, property->name, g_boxed_copy(G_TYPE_VALUE, value),
                           [](void* kept) { g_boxed_free(G_TYPE_VALUE, kept); });
  };
  type->get_property = [](GObject* object, unsigned, GValue* value, GParamSpec* property) {
    g_value_copy(static_cast<GValue*>(g_object_get_data(object, property->name)), value);
  };
}

void describe_device(void* type, void*) {
  keep_properties(G_OBJECT_CLASS(type));
  g_object_class_install_property(G_OBJECT_CLASS(type), 1,
                                  g_param_spec_int("index", "", "", 0, G_MAXINT, 0, G_PARAM_READWRITE));
  g_object_class_install_property(G_OBJECT_CLASS(type), 2,
                                  g_param_spec_int("alarm-level", "", "", 0, 100, 0, G_PARAM_READWRITE));
}

void describe_host(void* type, void*) {
  keep_properties(G_OBJECT_CLASS(type));
  g_object_class_install_property(G_OBJECT_CLASS(type), 1,
                                  g_param_spec_boxed("devices", "", "", G_TYPE_PTR_ARRAY, G_PARAM_READWRITE));
}

GType make_type(const char* name, GClassInitFunc describe) {
  return g_type_register_static_simple(G_TYPE_OBJECT, name, sizeof(GObjectClass), describe, sizeof(GObject), nullptr,
                                       {});
}

void obey(int fifo, GPtrArray* devices) {
  std::string text(PIPE_BUF, '\0');
  text.resize(std::max<ssize_t>(read(fifo, text.data(), text.size()), 0));
  std::istringstream words(text);
  for (unsigned index, level; words >> index >> level;)
    if (index < devices->len && level <= 100) g_object_set(devices->pdata[index], "alarm-level", level, nullptr);
}

int fail(const char* reason) {
  std::fprintf(stderr, "%s\n", reason);
  return 1;
}

}  // namespace

int main(int argc, char** argv) {
  if (argc < 3) return fail("Usage: soundhost FIFO LEVEL...");
  const GType device_type = make_type("SoundHostDevice", describe_device);
  const PtrArray devices(g_ptr_array_new_with_free_func(g_object_unref));
  for (int i = 2; i < argc; ++i)
    g_ptr_array_add(devices.get(),
                    g_object_new(device_type, "index", i - 2, "alarm-level", std::atoi(argv[i]), nullptr));
  const Object<void> host(g_object_new(make_type("SoundHost", describe_host), "devices", devices.get(), nullptr));

  void* library = dlopen("libsoundhost-plugin-level.so", RTLD_NOW);  // for good
  const auto init =
      reinterpret_cast<gboolean (*)(void*, GError**)>(library ? dlsym(library, "__plugin_init") : nullptr);
  if (!init) return fail(dlerror());
  if (ErrorOut error; !init(host.get(), error)) return fail(error.message());

  mkfifo(argv[1], 0600);
  const base::FileDescriptor fifo(open(argv[1], O_RDWR | O_CLOEXEC));  // as a writer too, so that it never ends
  if (!fifo) return fail("Can't open the FIFO.");
  const MainLoop loop(g_main_loop_new(nullptr, false));
  const Source orders = on_readable(fifo.get(), [&] { obey(fifo.get(), devices.get()); });
  const Source end = on_unix_signal(SIGTERM, [&] { g_main_loop_quit(loop.get()); });
  g_main_loop_run(loop.get());
}
