/*
 * Checks that reads completing out of order are handed out by number: when 2, 0 and 1 complete in
 * turn, the pops yield nothing, then 0, then 1 and 2.
 */
#include "Library/VUtils/net/VBufferSequencer.h"

#include <gtest/gtest.h>

TEST(VBufferSequencer, HoldsAReadBackUntilTheEarlierOnesHaveCompleted) {
  VBufferSequencer sequencer;
  std::unique_ptr<VBufferSequencer::BufferDesc> reads[3];
  for (auto& read : reads) {
    read = std::make_unique<VBufferSequencer::BufferDesc>();
    sequencer.Assign(*read);
  }
  std::string handedOut;
  for (const int completed : {2, 0, 1}) {
    sequencer.Insert(std::move(reads[completed]));
    while (const auto read = sequencer.PopNext()) handedOut += std::to_string(read->sequenceNumber);
    handedOut += ";";
  }
  EXPECT_EQ(handedOut, ";0;12;");
}
