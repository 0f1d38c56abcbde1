// One backend library as it is loaded for one device, with the tables that it has given. It belongs to that device.
#pragma once

#include <array>
#include <da_conf.h>
#include <da_vtable.h>
#include <dlfcn.h>
#include <map>
#include <memory>
#include <string>

#include "base/owned.h"

namespace tonecore {

class Backend {
 public:
  // Null, with the reason in the log, for one that can't be used.
  static std::unique_ptr<Backend> load(const conf_backend& entry, const da_port& device);
  ~Backend();

  const std::string& name() const { return name_; }
  void post_init() const;
  // Null where it doesn't have that port. Lives as long as the backend.
  const da_vtable* table_for(const da_port& port);

 private:
  explicit Backend(std::string name) : name_(std::move(name)) {}
  bool open();
  bool verify() const;
  bool initialize(const da_port& device, const char* device_text);
  bool has(const da_port& port);

  const std::string name_;
  base::Owned<void, dlclose> library_;
  decltype(da_vtable_export)* export_ = nullptr;
  da_vtable base_table_{};
  bool initialized_ = false;
  std::map<std::array<int, 4>, da_vtable> tables_;  // by device, output, input and channel
};

}  // namespace tonecore
