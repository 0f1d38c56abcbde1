#include <gtest/gtest.h>

#include "audio_common/report_table.h"

namespace audio_common {
namespace {

TEST(ReportTable, AlignsByWhatATerminalShows) {
  ReportTable table({"UUID", "Day", "Start"});
  EXPECT_TRUE(table.empty());
  table.add({"Blåbär", "Mon", "08:00:00"});
  table.add({"日本", "two\nlines"});
  EXPECT_EQ(table.text(),
            " UUID    Day    Start    \n"
            " Blåbär  Mon    08:00:00 \n"
            " 日本    two             \n"
            "         lines           \n");
}

TEST(ReportTable, MayLeaveTheLastColumnAsItIs) {
  ReportTable table({"Name", "Order"}, ReportTable::LastColumn::as_it_is);
  table.add({"a"});
  EXPECT_EQ(table.text(), " Name  Order \n a      \n");
}

}  // namespace
}  // namespace audio_common
