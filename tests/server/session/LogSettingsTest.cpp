/*
 * Checks that ApplyLogSettings gives the destination the topics switched on or left unmentioned
 * and takes away those switched off, even one that was added to it beforehand.
 */
#include "server/logging/LogSettings.h"

#include "tests/server/session/SessionFixture.h"

namespace {

TEST_F(SessionTest, DestinationsListTheTopicsThatAreOn) {
  Configure("LogTopicDebug yes\nLogTopicError no\nLogTopicInfo no");
  log_->AddTopic(topic::kError, L"Severe");
  ApplyLogSettings();
  EXPECT_STREQ(log_->GetTopicName(topic::kDebug), L"dbg ");
  EXPECT_TRUE(log_->HasTopic(topic::kWarning) && log_->HasTopic(topic::kConnection) &&
              log_->HasTopic(topic::kAuthentication));
  EXPECT_FALSE(log_->HasTopic(topic::kError) || log_->HasTopic(topic::kInformation));
}

}  // namespace
