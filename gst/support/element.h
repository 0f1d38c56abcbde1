// An element type out of a C++ class. The class is made with the element and ends with it, and says:
//
//   using Parent = GstBin;  using ParentClass = GstBinClass;
//   static constexpr auto type_name = "GstCapBin";
//   static constexpr auto parent_type = gst_bin_get_type;
//   static void describe(ParentClass*);     metadata, pads, properties, virtual functions
//   explicit CapBin(GstElement*);
#pragma once

#include <functional>
#include <optional>
#include <source_location>
#include <vector>

#include "gst/support/handles.h"

namespace gst {

inline constexpr const char* author = "Dizo";

template <class Self>
class ElementType {
 public:
  struct Instance {
    typename Self::Parent parent;
    Self* self;
  };

  static GType get() {
    static const GType type = g_type_register_static_simple(
        Self::parent_type(), Self::type_name, sizeof(typename Self::ParentClass), init_class, sizeof(Instance),
        [](GTypeInstance* element, void*) noexcept {
          reinterpret_cast<Instance*>(element)->self = new Self(GST_ELEMENT_CAST(element));
        },
        GTypeFlags{});
    return type;
  }

  static Self& of(void* element) { return *static_cast<Instance*>(element)->self; }

  // For chaining up.
  template <class Class = GstElementClass>
  static Class* parent() {
    return static_cast<Class*>(parent_class_);
  }

  // Converts to the virtual function that calls this member: klass->start = Type::Method<&Source::start>();
  template <auto member>
  struct Method {
    template <class Result, class Object, class... Arguments>
    using Function = Result (*)(Object*, Arguments...);
    template <class Result, class Object, class... Arguments>
    operator Function<Result, Object, Arguments...>() const {
      return [](Object* element, Arguments... arguments) noexcept -> Result {
        return (of(element).*member)(arguments...);
      };
    }
  };

  using Setter = std::function<void(Self&, const GValue*)>;
  using Getter = std::function<void(Self&, GValue*)>;
  static void add_property(void* klass, GParamSpec* description, Setter set, Getter get) {
    properties().push_back({std::move(set), std::move(get)});
    g_object_class_install_property(G_OBJECT_CLASS(klass), properties().size(), description);
  }

  // One that a child has under the same name, with the same default; `also` hears of each value that is set.
  template <GstElement* Self::*child>
  static void add_child_property(void* klass, GParamSpec* description, Setter also = {}) {
    add_property(
        klass, description,
        [description, also](Self& self, const GValue* value) {
          if (self.*child) g_object_set_property(G_OBJECT(self.*child), description->name, value);
          if (also) also(self, value);
        },
        [description](Self& self, GValue* value) {
          if (self.*child) g_object_get_property(G_OBJECT(self.*child), description->name, value);
        });
  }

 private:
  struct Property {
    Setter set;
    Getter get;
  };
  static std::vector<Property>& properties() {
    static auto& all = *new std::vector<Property>;  // as long as the type, which is for ever
    return all;
  }

  static void init_class(void* klass, void*) noexcept {
    parent_class_ = g_type_class_peek_parent(klass);
    GObjectClass* const object_class = G_OBJECT_CLASS(klass);
    object_class->set_property = [](GObject* element, guint id, const GValue* value, GParamSpec* description) noexcept {
      if (id - 1 < properties().size()) return properties()[id - 1].set(of(element), value);
      G_OBJECT_WARN_INVALID_PROPERTY_ID(element, id, description);
    };
    object_class->get_property = [](GObject* element, guint id, GValue* value, GParamSpec* description) noexcept {
      if (id - 1 < properties().size()) return properties()[id - 1].get(of(element), value);
      G_OBJECT_WARN_INVALID_PROPERTY_ID(element, id, description);
    };
    object_class->finalize = [](GObject* element) noexcept {
      delete &of(element);
      parent<GObjectClass>()->finalize(element);
    };
    Self::describe(static_cast<typename Self::ParentClass*>(klass));
  }

  static inline void* parent_class_ = nullptr;
};

inline constexpr auto read_write = GParamFlags(G_PARAM_READWRITE | G_PARAM_STATIC_STRINGS);

// A text property, which may be NULL.
using Text = std::optional<std::string>;
inline Text text_of(const GValue* value) {
  const char* const text = g_value_get_string(value);
  return text ? Text(text) : std::nullopt;
}
inline void set_text(GValue* value, const Text& text) { g_value_set_string(value, text ? text->c_str() : nullptr); }

void add_pad_template(void* klass, const char* name, GstPadDirection direction, GstPadPresence presence,
                      const char* caps);

// An empty text is the code's standard one; an empty debug text is left out.
struct Failure {
  GQuark domain;
  int code;
  std::string text, debug;
};
inline Failure resource_failure(GstResourceError code, std::string text, std::string debug = {}) {
  return {GST_RESOURCE_ERROR, code, std::move(text), std::move(debug)};
}
void post(GstElement* element, const Failure& failure, GstMessageType type = GST_MESSAGE_ERROR,
          std::source_location where = std::source_location::current());

// A bin that is a fixed row of elements behind one ghost pad. A step that fails is logged, and the rest goes on.
class Row {
 public:
  Row(GstElement* bin, const char* plugin) : bin_(bin), plugin_(plugin) {}
  // Linked behind the one before, and the bin's; none where it can't be made.
  GstElement* append(const char* factory);
  // Shows the last element's pad of this name, by the bin's template of the same name.
  void show_pad(const char* name);

 private:
  bool check(bool done, const std::string& step) const;

  GstElement *bin_, *last_ = nullptr;
  const char* plugin_;
};

// Where the child exists.
template <class... NamesAndValues>
void set(GstElement* child, NamesAndValues... properties) {
  if (child) g_object_set(child, properties..., nullptr);
}

}  // namespace gst
