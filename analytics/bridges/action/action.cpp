#include <algorithm>
#include <memory>

#include "analytics/bridges/action/soundsense_action.h"
#include "analytics/bridges/objects.h"
#include "glib_support/error.h"
#include "glib_support/log.h"

const int TIMEOUT_MS = 1000;

using namespace analytics::bridges;
using namespace glib_support;

namespace {

constexpr char chain_interface[] = "com.dizo.SoundSense.AudioChain";

struct Kind {
  std::string_view action_id;
  const char* method;
  bool tells_active;
};
constexpr Kind kinds[] = {{"internalSpeakerActive", "IndicateInternalSpeakerActive", true},
                          {"continuousAudioDisturbance", "IndicateContinuousAudioDisturbance", true},
                          {"transientAudioDisturbance", "IndicateTransientAudioDisturbance", false}};

// What the calls of one start and its stops share. It lives as long as the last of them, which may be longer than the
// action.
struct Round {
  soundsense_action* action;  // null when nobody is to hear of them
  Object<GCancellable> cancellable{g_cancellable_new()};
};

}  // namespace

struct soundsense_action {
 public:
  soundsense_action(const Kind& kind, plugin_status_callback callback, void* user_data)
      : kind_(kind), callback_(callback), user_data_(user_data) {}

  ~soundsense_action() {
    for (const auto& round : rounds_) round->action = nullptr;
    cancel();
  }

  // Always the last thing that a function does: the engine may free the action in there.
  void report(int status, GError* error = nullptr) const {
    if (callback_) callback_(user_data_, status, error);
  }

  void initialize() {
    base::Owned<GError, g_error_free> error;
    if (!bus_) bus_.reset(g_bus_get_sync(G_BUS_TYPE_SYSTEM, nullptr, base::out(error)));
    if (bus_ && !manager_)
      manager_.reset(g_dbus_object_manager_client_new_sync(bus_.get(), G_DBUS_OBJECT_MANAGER_CLIENT_FLAGS_NONE,
                                                           sound_sense, "/", nullptr, nullptr, nullptr, nullptr,
                                                           base::out(error)));
    report(PLUGIN_INITIALIZED, error.get());
  }

  void indicate(bool active) {
    if (active || rounds_.empty()) {
      std::erase_if(rounds_, [](const auto& round) { return round.use_count() == 1; });
      rounds_.push_back(std::make_shared<Round>(this));
    }
    // An abort doesn't take back what the start has told, and the inputs would stay deaf for good. So a stop after it
    // still goes out, but the engine has had its last report.
    std::shared_ptr<Round> round = rounds_.back();
    if (kind_.tells_active && g_cancellable_is_cancelled(round->cancellable.get()))
      round = std::make_shared<Round>(nullptr);
    for (const auto& object : objects_of(manager_.get())) {
      const auto chain = interface_of(object.get(), chain_interface);
      if (!chain || text_property(chain.get(), "Direction") != "Input") continue;
      g_dbus_connection_call(bus_.get(), sound_sense, g_dbus_object_get_object_path(object.get()), chain_interface,
                             kind_.method, kind_.tells_active ? g_variant_new("(b)", active) : nullptr, nullptr,
                             G_DBUS_CALL_FLAGS_NONE, TIMEOUT_MS, round->cancellable.get(), on_finished,
                             new std::shared_ptr(round));
    }
  }

  void cancel() {
    for (const auto& round : rounds_) g_cancellable_cancel(round->cancellable.get());
  }

 private:
  static void on_finished(GObject* bus, GAsyncResult* result, void* data) noexcept {
    const std::unique_ptr<std::shared_ptr<Round>> round(static_cast<std::shared_ptr<Round>*>(data));
    ErrorOut error;
    const Variant reply(g_dbus_connection_call_finish(G_DBUS_CONNECTION(bus), result, error));
    const soundsense_action* action = (*round)->action;
    if (!action) return;
    if (error.take().error().is(G_IO_ERROR, G_IO_ERROR_CANCELLED)) return log_info("Operation was cancelled");
    if (!reply) log_info("Error occurred during DBus method call - {}", error.message());
    action->report(PLUGIN_CALL_FINISHED);
  }

  const Kind& kind_;
  plugin_status_callback callback_;
  void* user_data_;
  Object<GDBusConnection> bus_;
  Object<GDBusObjectManager> manager_;
  std::vector<std::shared_ptr<Round>> rounds_;  // the current one last
};

soundsense_action* plugin_create(const nodetree_node* configuration, void*, void*, void*,
                                 plugin_status_callback callback, void* user_data) {
  const nodetree_node* node = nullptr;
  for (const char* tag : {"plugin", "sofile", "action_id"}) {
    if ((node = nodetree_find_tag(configuration, tag))) continue;
    log_error("Corrupt plugin configuration, could not find <{}> xml tag", tag);
    log_error("Either plugin sofile or action_id are invalid is null");
    return nullptr;
  }
  const std::string_view action_id = node->text ? node->text : "";
  const Kind* kind = std::ranges::find(kinds, action_id, &Kind::action_id);
  if (kind != std::end(kinds)) return new soundsense_action(*kind, callback, user_data);
  log_error("Event type {} is invalid for this plugin", action_id);
  return nullptr;
}

void plugin_validate(soundsense_action* action) { action->report(PLUGIN_VALIDATED); }
void plugin_initialize(soundsense_action* action) { action->initialize(); }
void plugin_start(soundsense_action* action) { action->indicate(true); }
void plugin_stop(soundsense_action* action) { action->indicate(false); }
int plugin_check_running(soundsense_action*) { return 0; }

void plugin_abort(soundsense_action* action) {
  action->cancel();
  action->report(PLUGIN_ABORTED);
}

void plugin_destroy(soundsense_action* action) {
  action->cancel();
  action->report(PLUGIN_DESTROYED);
}

void plugin_free(soundsense_action* action) { delete action; }
