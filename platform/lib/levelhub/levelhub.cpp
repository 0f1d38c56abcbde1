#include "levelhub.h"

#include <algorithm>
#include <deque>
#include <map>
#include <set>
#include <vector>

#include "sd_bus_support/owner_match.h"

namespace {

constexpr const char* service = "com.dizo.LevelHub";
constexpr const char* root = "/com/dizo/LevelHub";
constexpr std::string_view own_interfaces = "com.dizo.Audio";  // how their names begin

using Properties = std::vector<lh_property>;  // their texts lie in the message

// Calls `read` inside each entry of the dictionary that comes next, with its key.
bool read_entries(sd_bus_message* message, char key_type, auto read) {
  if (sd_bus_message_enter_container(message, SD_BUS_TYPE_ARRAY, nullptr) <= 0) return false;
  while (sd_bus_message_enter_container(message, SD_BUS_TYPE_DICT_ENTRY, nullptr) > 0) {
    const char* key = nullptr;
    if (sd_bus_message_read_basic(message, key_type, &key) <= 0 || !read(key) ||
        sd_bus_message_exit_container(message) < 0) {
      return false;
    }
  }
  return sd_bus_message_exit_container(message) >= 0;
}

// Passes over other interfaces, and values of other types.
bool read_properties(sd_bus_message* message, std::string_view interface, Properties& properties) {
  if (!interface.starts_with(own_interfaces)) return sd_bus_message_skip(message, "a{sv}") >= 0;
  return read_entries(message, SD_BUS_TYPE_STRING, [&](const char* name) {
    const char* type = nullptr;
    if (sd_bus_message_peek_type(message, nullptr, &type) <= 0 || !type) return false;
    if (!std::string_view("sib").contains(type[0])) return sd_bus_message_skip(message, "v") >= 0;
    lh_property& property = properties.emplace_back(lh_property{name, type[0]});
    void* value = type[0] == 's' ? static_cast<void*>(&property.text) : &property.integer;
    const bool read = sd_bus_message_read(message, "v", type, value) > 0;
    property.flag = property.integer;
    return read;
  });
}

// The tree is that of the objects' paths: <root>/Device/0/Input/0/ConnectionType/mic/SignalingType/balanced/Channel/0.
class Tree : public lh_devices {
 public:
  bool fetch(sd_bus* bus) {
    if (sd_bus_call_method(bus, service, root, "org.freedesktop.DBus.ObjectManager", "GetManagedObjects", nullptr,
                           base::out(reply_), "") < 0) {
      return false;
    }
    sd_bus_message* reply = reply_.get();
    const bool read = read_entries(reply, SD_BUS_TYPE_OBJECT_PATH, [&](const char* path) {
      return read_entries(reply, SD_BUS_TYPE_STRING,
                          [&](const char* interface) { return read_properties(reply, interface, objects_[path]); });
    });
    if (read) add_children(root, "Device", &Tree::device, devices, count);
    return read && count > 0;
  }

 private:
  template <class T>
  void add_children(const std::string& parent, const char* kind, T (Tree::*make)(const char*, const char*),
                    const T*& first, std::size_t& number) {
    const std::string prefix = parent + '/' + kind + '/';
    std::set<std::string> paths;
    for (const auto& [path, properties] : objects_) {
      if (path.starts_with(prefix)) paths.insert(path.substr(0, path.find('/', prefix.size())));
    }
    const auto children = std::make_shared<std::vector<T>>();
    arrays_.push_back(children);
    for (const std::string& path : paths) {
      const char* kept = paths_.emplace_back(path).c_str();
      children->push_back((this->*make)(kept + prefix.size(), kept));
    }
    first = children->data();
    number = children->size();
  }

  const lh_property* find(const char* path, std::string_view name, char type) {
    const Properties& all = objects_[path];
    const auto found = std::ranges::find_if(all, [&](const auto& one) { return one.name == name && one.type == type; });
    return found == all.end() ? nullptr : &*found;
  }

  lh_device device(const char* id, const char* path) {
    lh_device made{id};
    add_children(path, "Input", &Tree::connection, made.inputs, made.input_count);
    add_children(path, "Output", &Tree::connection, made.outputs, made.output_count);
    return made;
  }

  lh_connection connection(const char* id, const char* path) {
    const lh_property* selected = find(path, "ConnectionTypeSelected", 's');
    lh_connection made{id, path, selected ? selected->text : nullptr};
    add_children(path, "ConnectionType", &Tree::connection_type, made.connection_types, made.connection_type_count);
    return made;
  }

  lh_connection_type connection_type(const char* name, const char* path) {
    lh_connection_type made{name};
    add_children(path, "SignalingType", &Tree::signaling_type, made.signaling_types, made.signaling_type_count);
    return made;
  }

  lh_signaling_type signaling_type(const char* name, const char* path) {
    lh_signaling_type made{name};
    add_children(path, "Channel", &Tree::channel, made.channels, made.channel_count);
    return made;
  }

  lh_channel channel(const char* id, const char* path) {
    const lh_property *gain = find(path, "Gain", 'i'), *mute = find(path, "Mute", 'b');
    return {id, path, gain != nullptr, mute != nullptr, gain ? gain->integer : 0, mute && mute->flag};
  }

  sd_bus_support::Message reply_;
  std::map<std::string, Properties> objects_;
  // What the records point to.
  std::deque<std::string> paths_;
  std::vector<std::shared_ptr<void>> arrays_;
};

}  // namespace

struct lh_subscription {
  static lh_subscription* to(sd_bus* bus, const char* path, lh_handler handler, void* user) noexcept {
    const auto deliver = [=](sd_bus_message* signal) {
      const char* interface = nullptr;
      Properties changed;
      if (sd_bus_message_read(signal, "s", &interface) <= 0 || !read_properties(signal, interface, changed) ||
          changed.empty()) {
        return;
      }
      changed.emplace_back();
      handler(changed.data(), user);
    };
    auto match = sd_bus_support::OwnerMatch::add(
        bus, {service, path, "org.freedesktop.DBus.Properties", "PropertiesChanged"}, deliver);
    return match ? new lh_subscription{std::move(*match)} : nullptr;
  }

  std::unique_ptr<sd_bus_support::OwnerMatch> match;
};

lh_devices* lh_get_devices(sd_bus* bus) try {
  auto tree = std::make_unique<Tree>();
  return tree->fetch(bus) ? tree.release() : nullptr;
} catch (const std::bad_alloc&) {
  return nullptr;
}

void lh_device_free_devices(lh_devices* devices) { delete static_cast<Tree*>(devices); }

lh_subscription* lh_sub_connection_props(sd_bus* bus, const lh_connection* connection, lh_handler handler, void* user) {
  return lh_subscription::to(bus, connection->path, handler, user);
}

lh_subscription* lh_sub_channel_props(sd_bus* bus, const lh_channel* channel, lh_handler handler, void* user) {
  return lh_subscription::to(bus, channel->path, handler, user);
}

void lh_free_subscription(lh_subscription* subscription) { delete subscription; }
