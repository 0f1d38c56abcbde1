#include <gtest/gtest.h>

#include "wirenames.h"

TEST(WireNames, EndWhereTheirTablesEnd) {
  EXPECT_STREQ(aj_audio_type_to_str(4), "INVALID");
  EXPECT_STREQ(aj_stream_activeness_to_str(5), "STREAM_ACTIVENESS_WAITING");
  EXPECT_STREQ(aj_stream_activeness_to_str(6), "INVALID");
  EXPECT_STREQ(aj_stream_state_to_str(4), "STREAM_STATE_PAUSED");
  EXPECT_STREQ(aj_stream_state_to_str(-1), "INVALID");
  EXPECT_EQ(aj_audio_type_from_str("network"), 3);
  EXPECT_EQ(aj_audio_type_from_str("ne"), -1);
  EXPECT_EQ(aj_audio_type_from_str(nullptr), -1);
}
