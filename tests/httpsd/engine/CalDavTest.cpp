#include <gtest/gtest.h>

#include "Library/VUtils/loop/ProcessLoop.h"
#include "httpsd/engine/HttpCalDavProcessor.h"
#include "tests/support/FakeSession.h"
#include "tests/support/ScriptedSocket.h"

namespace {

// No configuration gives a CalDav address, so no end-to-end test can ask one.
class CalDavTest : public testing::Test, private IHttpProcessorSink {
 protected:
  CalDavTest() {
    SetProcessLoop(loop_.Get(), timers_.Get());
    SetServerConfig(session_->config);
  }
  ~CalDavTest() override {
    SetServerConfig(nullptr);
    SetProcessLoop(nullptr, nullptr);
  }

  // Returns all that the processor answers.
  std::string Ask(const std::string& requests) {
    const auto socket = MakeObject<ScriptedSocket>();
    HttpCalDavProcessor processor(*this, socket.Get());
    processor.Start(HttpProcessor::Mode::Serve, std::nullopt);
    socket->Deliver(requests, /*piece=*/1);
    return socket->written;
  }

 private:
  IClientSession& GetClientSession() override { return *session_; }
  int GetDebugLevel() const override { return 0; }
  void LogTlsNegotiation(ISocketCredentials&) override {}
  void OnIdleLimitChanged() override {}
  void OnConnectionEnded(const VReportMessageParams&) override {}
  void LogInWithPassword(const VUnicodeString&, const VString&, VerdictCompletion) override {}
  void AdoptLogin(const SharedLogin&, VerdictCompletion) override {}
  void ClearLoggedOn() override {}
  SocketPointer LimitBandwidth(ISocket*) override { return {}; }

  const VUnknownPointer<VSelector> loop_ = MakeObject<VSelector>();
  const VUnknownPointer<VTimerQueue> timers_ = MakeObject<VTimerQueue>();
  const VUnknownPointer<FakeSession> session_ = MakeObject<FakeSession>();
};

TEST_F(CalDavTest, AnswersItsTwoPathsAndNoOthers) {
  const std::string head = " HTTP/1.1\r\nHost: h\r\n";
  const std::string discovery = "PROPFIND /qorn/" + head + "Content-Length: 2\r\n\r\n";
  const struct {
    std::string requests;
    const char *start, *field;
  } cases[] = {
      {discovery + "ab", "HTTP/1.1 207 Multistatus", "Content-Length: 320\r\n"},
      {"POST /" + head + "\r\nGET /index.html" + head + "\r\n", "HTTP/1.1 501",
       "Content-Length: 94\r\n"},
      {"MKCOL /" + head + "\r\n", "HTTP/1.1 501", "Connection: close\r\n"},
  };
  for (const auto& [requests, start, field] : cases) {
    const std::string written = Ask(requests);
    EXPECT_TRUE(written.starts_with(start) && written.find(field) != written.npos) << written;
  }
  EXPECT_EQ(Ask(discovery + "a"), "");
  EXPECT_EQ(Ask("GET /other" + head + "\r\n"), "");
}

}  // namespace
