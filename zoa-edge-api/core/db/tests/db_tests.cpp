#include "audio_common/tests/support.h"
#include "zoa-edge-api/core/db/checkpoint_store.h"
#include "zoa-edge-api/core/db/db_manager.h"

namespace zoa_edge_api {
namespace {

class DbTest : public testing::Test {
 protected:
  template <class T>
  T await(Task<T> task) {
    T result;
    audio_common::run(
        io_, [](auto task, T& result) -> Task<> { result = co_await std::move(task); }(std::move(task), result));
    return result;
  }
  std::unique_ptr<DbManager> open() { return DbManager::open(io_.get_executor(), path_).value(); }
  std::ptrdiff_t files() const { return std::distance(std::filesystem::directory_iterator(directory_.path()), {}); }

  const base::TemporaryDirectory directory_;
  const std::string path_ = directory_ / "file.sqlite";
  audio_common::asio::io_context io_;
};

TEST_F(DbTest, AListHoldsWholeOrNotAtAllAndOutlivesAStart) {
  const Uuid first{{9}}, second{{1}};
  auto db = open();
  DbWriteList writes;
  writes.update_collection("pagingSources", "mine");
  writes.insert_paging_source(first, "1");
  writes.delete_paging_source(second);
  writes.insert_paging_source(second, "2");
  DbWriteList twice = writes, missing = writes;
  twice.insert_paging_source(first, "again");
  missing.update_paging_source(Uuid(), "none");
  EXPECT_FALSE(await(db->schedule(twice)));
  EXPECT_FALSE(await(db->schedule(missing)));
  EXPECT_EQ(db->reader().paging_source_blob(first).error().text(), "Entry not found: pagingSources");
  EXPECT_TRUE(await(db->schedule(writes)));
  EXPECT_EQ(db->reader().paging_source_rows().value().at(0).id, first);

  db.reset();
  EXPECT_EQ(files(), 1) << "the write-ahead log stayed behind";
  db = open();
  EXPECT_EQ(db->reader().read_collection_blob("pagingSources").value().blob, "mine");
  EXPECT_EQ(db->reader().system_value("version").value(), "\"R2\"");
}

TEST_F(DbTest, ARowThatDoesNotReadNamesItsColumn) {
  const auto db = open();
  auto other = sqlite::Connection::open(path_, sqlite::Connection::Mode::write).value();
  ASSERT_TRUE(
      other.execute("INSERT INTO pagingSources VALUES ('6f2ba2ae-ea61-5198-b324-1ac5092b91c5', '{}');"
                    "UPDATE mqtt SET blob = 7; UPDATE zoa_dezu_collections SET blob = NULL"));
  EXPECT_EQ(db->reader().paging_source_rows().error().text(),
            "Column \"id\" holds TEXT in place of the 16 bytes of a UUID.");
  EXPECT_EQ(db->reader().mqtt_blob("common").error().kind, ErrorKind::InternalError);
  EXPECT_FALSE(db->reader().read_collection_blob("pagingSources").value().blob);
}

TEST_F(DbTest, ACheckpointIsPrivateAndLeavesNoTrace) {
  base::write_text(path_, "");  // as a restore might leave it: readable for all
  auto store = CheckpointStore::open(path_).value();
  const auto id = await(store.save("r", "a password" + std::string(9000, ' ') + "a password")).value();
  using enum std::filesystem::perms;
  EXPECT_EQ(std::filesystem::status(path_).permissions(), owner_read | owner_write);
  EXPECT_EQ(await(store.load()).value().size(), 1u);
  EXPECT_TRUE(await(store.remove(id, id)));
  EXPECT_EQ(files(), 1);
  EXPECT_FALSE(base::read_text(path_).contains("password"));
  EXPECT_GT(await(store.save("r", "next")).value(), id);
}

// What a commit has settled is known by its ids.
TEST_F(DbTest, AnEarlierProgramsCheckpointsKeepTheirIdsAndGiveNoneAgain) {
  {
    auto earlier = sqlite::Connection::open(path_, sqlite::Connection::Mode::create).value();
    ASSERT_TRUE(
        earlier.execute("CREATE TABLE transactions (id INTEGER PRIMARY KEY, resource_name TEXT, blob BLOB);"
                        "INSERT INTO transactions VALUES (6, 'r', 'step'), (7, 'r', NULL), (8, 'r', 'last')"));
  }
  for (const std::int64_t next : {9, 10}) {
    auto store = CheckpointStore::open(path_).value();
    const auto steps = await(store.load()).value();
    ASSERT_EQ(steps.size(), next == 9 ? 2u : 1u);
    EXPECT_EQ(steps.front().id, 6);
    EXPECT_TRUE(await(store.remove(7, 100)));
    EXPECT_EQ(await(store.save("r", "next")).value(), next);
    EXPECT_TRUE(await(store.remove(next, next)));
  }
}

}  // namespace
}  // namespace zoa_edge_api
