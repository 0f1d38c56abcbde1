/* A backend whose table the test fills. */
int (*probe_fill)(const void* port, void* table);

int da_vtable_export(const void* port, void* table) { return probe_fill(port, table); }
