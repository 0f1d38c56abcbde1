#include "zoa-edge-api/core/api_router/resource_change.h"

namespace zoa_edge_api {

namespace {

void append_leaves(std::vector<WebsocketChange>& entries, std::string path, json::Value value) {
  json::Object* const members = value.object();
  if (!members) return entries.push_back({PatchOperation::Replace, std::move(path), std::move(value)});
  for (auto& [key, member] : *members) append_leaves(entries, path + '/' + key, std::move(member));
}

}  // namespace

std::string instance_path(std::string_view resource, const Uuid& id) {
  return fmt::format("{}/{}", resource, text(id));
}

std::vector<WebsocketChange> flatten_patch_operations(std::vector<ResourceChange> changes) {
  std::vector<WebsocketChange> entries;
  for (auto& [kind, path, value] : changes) {
    if (kind == PatchOperation::Replace) append_leaves(entries, std::move(path), std::move(value));
    if (kind == PatchOperation::Add) entries.push_back({kind, std::move(path), std::move(value)});
    if (kind == PatchOperation::Remove) entries.push_back({kind, std::move(path)});
  }
  return entries;
}

}  // namespace zoa_edge_api
