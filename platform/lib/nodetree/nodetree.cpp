#include "platform/lib/nodetree/nodetree.h"

#include <cstring>
#include <span>

const nodetree_node* nodetree_find_tag(const nodetree_node* node, const char* name) {
  if (!node || !name) return nullptr;
  if (std::strcmp(node->name, name) == 0) return node;
  for (const nodetree_node& child : std::span(node->children, node->child_count))
    if (const nodetree_node* found = nodetree_find_tag(&child, name)) return found;
  return nullptr;
}
