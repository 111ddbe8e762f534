/*
 * Checks what UploadMemory keeps about uploads that have ended or were lost, by file, user and
 * moment. Ends are asked for by file and a moment, whereas losses are taken by file and user and
 * are gone once taken.
 */
#include "server/vfs/UploadMemory.h"

#include <gtest/gtest.h>

#include <memory>

namespace {

using namespace std::chrono_literals;

class UploadMemoryTest : public testing::Test {
 protected:
  UploadMemoryTest() { memory_->ChooseSecret(); }

  const UploadMemory::Key file_ = {1, 2}, ann_ = {3}, bob_ = {4};
  const UploadMemory::Moment now_ = UploadMemory::Moment::clock::now();
  const std::unique_ptr<UploadMemory> memory_ = std::make_unique<UploadMemory>();
};

// One that has stalled ends behind the one that came after it.
TEST_F(UploadMemoryTest, AnEarlierUploadDoesNotHideTheLatest) {
  memory_->NoteEnd({file_, ann_, now_});
  memory_->NoteEnd({file_, ann_, now_ - 9s});
  EXPECT_TRUE(memory_->HasEnded(file_, now_ - 1s));
  // An end counts only when it is later than the moment asked about, not when it is equal.
  EXPECT_FALSE(memory_->HasEnded(file_, now_));
}

TEST_F(UploadMemoryTest, ALossIsToldOnceToWhoeverKnowsOfIt) {
  memory_->NoteLoss({file_, ann_, now_ - 2s}, now_);
  memory_->NoteLoss({file_, ann_, now_ - 1s}, now_);
  memory_->NoteLoss({file_, bob_, now_}, now_ + 1min);
  memory_->ForgetLoss({file_, ann_, now_ - 1s});
  EXPECT_FALSE(memory_->TakeLoss(file_, bob_));
  // Of ann's two losses the one with the given moment was forgotten, so the other is still there
  // to be taken.
  EXPECT_TRUE(memory_->TakeLoss(file_, ann_));
  EXPECT_FALSE(memory_->TakeLoss(file_, ann_));
}

TEST_F(UploadMemoryTest, WhoHasTriedAgainDeletesHisOwn) {
  memory_->NoteLoss({file_, ann_, now_ - 9s}, now_ - 3s);
  memory_->NoteLoss({file_, bob_, now_ - 9s}, now_ - 1s);  // to the one that is stored now
  // Both losses have the same first moment, so the second decides: 3 s ago is before the given 2 s
  // and goes, 1 s ago stays.
  memory_->ForgetEarlierLosses({file_, ann_, now_ - 2s});
  memory_->ForgetEarlierLosses({file_, bob_, now_ - 2s});
  EXPECT_FALSE(memory_->TakeLoss(file_, ann_));
  EXPECT_TRUE(memory_->TakeLoss(file_, bob_));
}

TEST_F(UploadMemoryTest, AUserPushesOutNobodyElses) {
  memory_->NoteEnd({file_, ann_, now_});
  for (uint64_t i = 0; i < 4000; ++i) memory_->NoteEnd({{5, i % 1000}, bob_, now_ + 1ms * i});
  EXPECT_TRUE(memory_->HasEnded(file_, now_ - 1s));
}

}  // namespace
