#include <gtest/gtest.h>
#include <thread>
#include <utility>

#include "analytics/metrics/prbmtrcs.h"

namespace {

struct Queue : testing::Test {
  Queue() { mpscq_create(&queue, sizeof(uint64_t)); }
  ~Queue() override { mpscq_destroy(&queue); }

  void put(uint64_t record) { mpscq_enquee(&queue, &record); }
  int64_t take() {
    uint64_t record;
    return mpscq_dequee(&queue, &record) ? record : -1;
  }

  mpscq queue;
};

TEST_F(Queue, KeepsTheOrderWhereverTheReaderCatchesUp) {
  uint64_t written = 0, read = 0;
  for (const int burst : {0, 32, 1, 31, 33, 200, 23, 64}) {
    for (int i = 0; i < burst; ++i) put(written++);
    while (read < written) ASSERT_EQ(take(), read++);
    EXPECT_EQ(take(), -1);
  }
}

TEST_F(Queue, AStalledProducerHoldsNobodyUpAndLosesNothing) {
  put(0);
  const uint64_t ticket = queue.tail++;
  for (int record = 2; record < 500; ++record) put(record);
  for (int record = 0; record < 400; record += record ? 1 : 2) ASSERT_EQ(take(), record);

  const uint64_t next_ticket = std::exchange(queue.tail, ticket);
  put(1);
  queue.tail = next_ticket;
  EXPECT_EQ(take(), 1);
  for (int record = 500; record < 700; ++record) put(record);
  for (int record = 400; record < 700; ++record) ASSERT_EQ(take(), record);
  EXPECT_EQ(take(), -1);
}

TEST_F(Queue, EachProducersRecordsArriveOnceAndInOrder) {
  constexpr uint64_t producers = 8, each = 30'000;
  std::vector<std::jthread> threads;
  for (uint64_t producer = 0; producer < producers; ++producer)
    threads.emplace_back([this, producer] {
      for (uint64_t i = 0; i < each; ++i) put(i * producers + producer);
    });
  uint64_t next[producers]{};
  for (uint64_t count = 0; count < producers * each;) {
    const int64_t record = take();
    if (record < 0) continue;
    ASSERT_EQ(record / producers, next[record % producers]++);
    ++count;
  }
  EXPECT_EQ(take(), -1);
}

}  // namespace
