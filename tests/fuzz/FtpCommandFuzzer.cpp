#include "Library/VUtils/loop/ProcessLoop.h"
#include "Library/VUtils/net/VSelectSocket.h"
#include "ftpsd/control/FtpCommandProcessor.h"
#include "ftpsd/protocol/FtpMessages.h"
#include "server/daemon/SharedMessages.h"
#include "server/vfs/VirtualFileSystem.h"
#include "tests/fuzz/GuestHome.h"
#include "tests/support/TestClock.h"

namespace {

// Any user may log in with the password «word». The server's address isn't one of this machine's,
// so transfers open their files, but no data connection is ever made.
struct Session final : IFtpCommandProcessorSink {
  void Login(const VUnicodeString&, const VString& password) override {
    if (password != "word") {
      return processor->OnLoginRefused(VReportMessageParams(msg::FtpPasswordRefused));
    }
    files = MakeObject<VirtualFileSystem>(*home.session, VirtualFileSystem::Protocol::Ftp);
    files->SetupConfiguredRoots([](const Status& status, const Status&) {
      if (!status) abort();
    });
    processor->OnLoggedIn();
  }
  void LoginWithCertificate(const VUnicodeString&, const PeerCertificateStatus&) override {
    abort();
  }
  bool OnLoginFailed() override { return false; }
  void Logout() override { files.Release(); }
  VirtualFileSystem* GetVirtualFileSystem() const override { return files.Get(); }
  VUnknownPointer<IWrapperSocket> CreateThrottle() override { return {}; }
  void ReportTlsNegotiation(ISslSocket&) override { abort(); }
  void OnCommandProcessorClosed(uint32_t) override { isClosed = true; }

  const GuestHome home;
  VUnknownPointer<VirtualFileSystem> files;
  std::unique_ptr<FtpCommandProcessor> processor;
  bool isClosed = false;
};

}  // namespace

extern "C" int LLVMFuzzerInitialize(int*, char***) {
  CarrySharedMessages();
  CarryMessages({kFtpMessages});
  SetProcessLoop(MakeObject<VSelector>().Get(), MakeObject<VTimerQueue>().Get());
  return 0;
}

// The input is what a client sends once it is logged in. The session must end with it.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  int ends[2];
  if (socketpair(AF_UNIX, SOCK_STREAM | SOCK_NONBLOCK, 0, ends) != 0) abort();
  const auto [server, client] = ends;
  const std::string input = "USER guest\r\nPASS word\r\n" + std::string(data, data + size);
  if (write(client, input.data(), input.size()) <= 0) abort();
  shutdown(client, SHUT_WR);

  Session session;
  const auto socket = MakeObject<VSelectSocket>(GetSelector());
  socket->Adopt(server);
  FtpsListenSocketInfo settings;
  settings.encryption = EncryptionLevel::None;
  session.processor =
      std::make_unique<FtpCommandProcessor>(*socket, settings, *session.home.session, session);
  session.processor->Start(/*isRefused=*/false);
  TestClock clock(VGetMonotonicTime());  // MKD waits for a missing parent: here time flies
  while (!session.isClosed) {
    const bool hasTimers = GetTimerQueue()->GetWait() != -1;
    GetSelector()->RunOnce(nullptr, hasTimers ? 0 : -1);
    clock.Set(VGetMonotonicTime() + kFileTimeSecond);
    GetTimerQueue()->RunDueTimers();
    char replies[4096];
    while (read(client, replies, sizeof replies) > 0) {
    }
  }
  close(client);
  GetTimerQueue()->RunDueTimers();  // drops the cancelled ones
  return 0;
}
