// What a resource tells the WebSocket's clients about a change. A plain value.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "zoa-edge-api/records/patches.h"
#include "zoa-edge-api/records/site_values.h"

namespace zoa_edge_api {

struct ResourceChange {
  PatchOperation kind;
  std::string path;
  json::Value value;

  static ResourceChange add(std::string path, json::Value value) {
    return {PatchOperation::Add, std::move(path), std::move(value)};
  }
  // An object becomes one entry for each of its leaves; arrays and null are leaves.
  static ResourceChange replace(std::string path, json::Value members) {
    return {PatchOperation::Replace, std::move(path), std::move(members)};
  }
  static ResourceChange remove(std::string path) { return {PatchOperation::Remove, std::move(path)}; }
};

// instance_path("pagingSources/instances", id)
std::string instance_path(std::string_view resource, const Uuid& id);

std::vector<WebsocketChange> flatten_patch_operations(std::vector<ResourceChange> changes);

}  // namespace zoa_edge_api
