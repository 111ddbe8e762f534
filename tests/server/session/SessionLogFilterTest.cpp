#include "server/session/SessionLogFilter.h"

#include <algorithm>

#include "Library/VUtils/loop/VSelector.h"
#include "server/interfaces/LogTopics.h"
#include "tests/server/session/SessionFixture.h"

namespace {

struct Visitor final : FakeUser {
  using FakeUser::FakeUser;
  bool IsEnvironmentBuilt() const override { return isLoggedIn; }
  bool isLoggedIn = false;
};

class SessionLogFilterTest : public SessionTest {
 protected:
  SessionLogFilterTest() {
    SetProcessLoop(loop_.Get(), nullptr);
    for (const int32_t topic : {topic::kConnection, topic::kAuthentication, topic::kFiles}) {
      log_->AddTopic(topic, L"");
    }
    Configure("");
    session_ = MakeObject<TestSession>(
        [](uint32_t number) -> UserPointer { return MakeObject<Visitor>(L"eve", number); });
    session_->Connect("2001:db8::1");
  }
  ~SessionLogFilterTest() override { SetProcessLoop(nullptr, nullptr); }

  size_t Count(const std::string& text) const {
    return static_cast<size_t>(std::ranges::count_if(
        log_->texts, [&](const std::string& each) { return each.find(text) != each.npos; }));
  }
  // How many of very many records are written.
  size_t Flood(int32_t topic) {
    log_->texts.clear();
    const std::wstring text(900, L'x');
    for (int i = 0; i < 30'000; ++i) session_->Log(topic, msg::ConnectionFiltered, text, L"1");
    return log_->texts.size();
  }

  const VUnknownPointer<VSelector> loop_ = MakeObject<VSelector>();
  VUnknownPointer<TestSession> session_;
};

TEST_F(SessionLogFilterTest, AConnectionThatLogsMuchWithoutALoginEnds) {
  Flood(topic::kConnection);
  loop_->RunOnce();
  EXPECT_NE(session_->events.find("caused too many log records without logging in"),
            std::string::npos);
}

TEST_F(SessionLogFilterTest, WhatUsersDoWithFilesIsWrittenAndNotWhatTheyTry) {
  TestClock clock(VGetMonotonicTime());
  static_cast<Visitor&>(*session_->GetUser()).isLoggedIn = true;
  EXPECT_LT(Flood(topic::kFiles), 25'000u);
  EXPECT_EQ(Count("eve causes too many log records"), 1u);
  EXPECT_EQ(Flood(topic::kConnection) + Flood(topic::kAuthentication), 0u);

  log_->texts.clear();
  for (const int32_t status : {0, 550}) {
    VLogEvent event(topic::kFiles);
    event.SetUriStem(L"/a");
    event.SetStatus(status);
    event.SetMessageText(std::to_wstring(status));
    PostLogEvent(event);
  }
  session_->Log(topic::kAuthentication, msg::AuthenticationAccepted, "password", "eve", "::1");
  EXPECT_EQ(log_->texts.size(), 2u);
  EXPECT_EQ(Count("550"), 0u);

  clock.Set(VGetMonotonicTime() + 600 * kFileTimeSecond);
  EXPECT_GT(Flood(topic::kConnection), 0u);
}

}  // namespace
