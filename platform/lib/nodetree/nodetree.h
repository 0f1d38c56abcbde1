/* libnodetree: looking things up in an XML tree that somebody else has built and owns. Any thread may. */
#ifndef NODETREE_H
#define NODETREE_H

#include <stddef.h>

#ifdef __cplusplus
extern "C" {
#endif

typedef struct nodetree_node {
  const char* name;
  const char* text; /* may be NULL */
  const struct nodetree_node* children;
  size_t child_count;
} nodetree_node;

/* The first node of that name in document order, beginning with this one; or NULL. */
const nodetree_node* nodetree_find_tag(const nodetree_node* node, const char* name);

#ifdef __cplusplus
}
#endif

#endif
