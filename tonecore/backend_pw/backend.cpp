// The backend "pw": switches PipeWire's echo canceller through the metadata object "aec". It keeps nothing between
// calls: each change is a client of its own, which blocks its caller until the server has answered.
#include <cerrno>
#include <da_vtable.h>
#include <optional>
#include <pipewire/extensions/metadata.h>
#include <pipewire/pipewire.h>
#include <spa/utils/string.h>
#include <syslog.h>

#include "base/at_end.h"
#include "base/c_function.h"
#include "base/owned.h"

namespace {

constexpr const char* metadata_name = "aec";
constexpr time_t patience = 30;  // seconds

void destroy_proxy(void* proxy) { pw_proxy_destroy(static_cast<pw_proxy*>(proxy)); }

struct Hook : spa_hook {
  Hook() : spa_hook{} {}
  Hook(const Hook&) = delete;
  ~Hook() {
    if (link.next) spa_hook_remove(this);
  }
};

da_error fail(const char* message) {
  syslog(LOG_ERR, "%s", message);
  return DA_ERROR_INTERNAL;
}

class Change {
 public:
  explicit Change(bool enabled) : enabled_(enabled) {}

  da_error make() {
    loop_.reset(pw_main_loop_new(nullptr));
    if (!loop_) return fail("Failed to create pipewire loop");
    pw_loop* loop = pw_main_loop_get_loop(loop_.get());
    context_.reset(pw_context_new(loop, nullptr, 0));
    if (!context_) return fail("Failed to create PW context");
    spa_source* timer = pw_loop_add_timer(loop, base::c_function<&Change::on_timeout>, this);
    if (!timer) return fail("Failed to add timer");
    const base::AtEnd remove_timer([&] { pw_loop_destroy_source(loop, timer); });
    core_.reset(pw_context_connect(context_.get(), nullptr, 0));
    if (!core_) return fail("Failed to connect PW core");
    registry_.reset(pw_core_get_registry(core_.get(), PW_VERSION_REGISTRY, 0));
    if (!registry_) return fail("Failed to get PW registry");

    static constexpr pw_registry_events registry_events{.version = PW_VERSION_REGISTRY_EVENTS,
                                                        .global = base::c_function<&Change::on_global>};
    static constexpr pw_core_events core_events{.version = PW_VERSION_CORE_EVENTS,
                                                .done = base::c_function<&Change::on_done>,
                                                .error = base::c_function<&Change::on_error>};
    if (pw_registry_add_listener(registry_.get(), &registry_hook_, &registry_events, this) < 0 ||
        pw_core_add_listener(core_.get(), &core_hook_, &core_events, this) < 0) {
      return fail("Failed to connect PW core");
    }
    timespec timeout{.tv_sec = patience};
    pw_loop_update_timer(loop, timer, &timeout, nullptr, false);
    pw_main_loop_run(loop_.get());
    return result_.value_or(DA_ERROR_INTERNAL);
  }

 private:
  void on_global(uint32_t id, uint32_t, const char* type, uint32_t, const spa_dict* properties) {
    if (metadata_ || !properties || !spa_streq(type, PW_TYPE_INTERFACE_Metadata) ||
        !spa_streq(spa_dict_lookup(properties, PW_KEY_METADATA_NAME), metadata_name)) {
      return;
    }
    metadata_.reset(static_cast<pw_metadata*>(pw_registry_bind(registry_.get(), id, type, PW_VERSION_METADATA, 0)));
    // What was sent gives its sequence number.
    if (!metadata_ ||
        pw_metadata_set_property(metadata_.get(), PW_ID_CORE, "enabled", "Spa:Bool", enabled_ ? "true" : "false") < 0 ||
        (sync_ = pw_core_sync(core_.get(), PW_ID_CORE, 0)) < 0) {
      give_up();
    }
  }

  void on_done(uint32_t id, int sequence) {
    if (id == PW_ID_CORE && sequence == sync_) end(DA_OK);
  }

  // The server has refused something, or is gone.
  void on_error(uint32_t, int, int, const char*) { give_up(); }

  void on_timeout(uint64_t) { end(fail("Timeout, could not set metadata to enable echo cancellation")); }

  void give_up() {
    if (!result_) syslog(LOG_ERR, "Failed to set %s metadata", metadata_name);
    end(DA_ERROR_INTERNAL);
  }

  // The events that were read together are all delivered: a confirmation after a refusal doesn't count.
  void end(da_error result) {
    result_ = result_.value_or(result);
    pw_main_loop_quit(loop_.get());
  }

  const bool enabled_;
  int sync_ = -EOPNOTSUPP;
  std::optional<da_error> result_;
  base::Owned<pw_main_loop, pw_main_loop_destroy> loop_;
  base::Owned<pw_context, pw_context_destroy> context_;
  base::Owned<pw_core, pw_core_disconnect> core_;
  base::Owned<pw_registry, destroy_proxy> registry_;
  base::Owned<pw_metadata, destroy_proxy> metadata_;
  Hook core_hook_, registry_hook_;
};

}  // namespace

extern "C" da_error pw_init_lib(const da_port*, const char*) noexcept {
  pw_init(nullptr, nullptr);
  return DA_OK;
}

extern "C" da_error pw_set_aec(const da_port*, bool enabled, double) noexcept { return Change(enabled).make(); }

int da_vtable_export(const da_port* port, da_vtable* table) {
  da_init_vtable(table);
  table->name = "pw";
  table->num_inputs = 1;
  table->num_channels = 1;
  table->init = pw_init_lib;
  table->deinit = pw_deinit;
  if (da_port_has_state(port, DA_PORT_INPUT) && !da_port_has_state(port, DA_PORT_CHANNEL)) {
    table->set_aec_full_duplex = pw_set_aec;
  }
  return 0;
}
