// The row writes of one request, which hold together or not at all once it has succeeded. Until then no read sees them.
// A plain value.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "zoa-edge-api/core/db/sqlite.h"

namespace zoa_edge_api {

class DbWriteList {
 public:
  void insert_paging_source(const Uuid& id, std::string blob);  // an id that is there fails the commit
  void update_paging_source(const Uuid& id, std::string blob);  // and so does one that isn't
  void delete_paging_source(const Uuid& id);                    // whether it is there or not
  void update_collection(std::string_view name, std::string blob);

  void put_system_value(std::string_view id, std::string value);
  void delete_system_value(std::string_view id);
  void put_mqtt_blob(std::string_view id, std::string blob);

  bool empty() const { return writes_.empty(); }
  Result<> apply(sqlite::Connection& writer) const;  // in order, as one transaction; blocks

 private:
  struct Write {
    const char* sql;
    std::vector<sqlite::Value> values;
    bool needs_row = false;
  };
  Result<> run_all(sqlite::Connection& writer) const;

  std::vector<Write> writes_;
};

}  // namespace zoa_edge_api
