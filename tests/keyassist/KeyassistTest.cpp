#include <gtest/gtest.h>
#include <netinet/in.h>
#include <unistd.h>

#include "keyassist/Connection.h"
#include "keyassist/KeyassistMessages.h"
#include "keyassist/PublicKeyUI.h"
#include "ssh/client/ClientMessages.h"
#include "ssh/library/SSHLibrary.h"
#include "ssh/packet/SshMessages.h"
#include "ssh/transport/LibrarySettings.h"
#include "tests/support/TemporaryFolder.h"

using namespace std::literals;

namespace {

struct KeyassistTest : testing::Test, IConnectionSink {
  KeyassistTest() {
    CarryMessages({kSshMessages, kSshClientMessages, kKeyassistMessages});
    VReportMessageParams error;
    EXPECT_TRUE(SSH2::InitializeSSHLibrary(/*fips=*/false, error));
    SSH2::SetClientIdentification("test", "1");
    config.hostKeyDatabase = config.publicKeyFolder = home.GetPath().c_str();
  }
  ~KeyassistTest() override { SSH2::TerminateSSHLibrary(); }

  void OnConnected(SSH2::IPacketPump&) override {}
  void OnConnectionClosed(const VReportMessageParams& reason) override { end = reason.GetText(); }

  const TemporaryFolder home;
  SSHGlobalConfig config;
  VUnicodeString end;
};

// Each turn of the loop counts as a second. An SSH_MSG_IGNORE from the server wakes the loop.
TEST_F(KeyassistTest, GivesUpOnAServerThatTalksAndGetsNowhere) {
  constexpr auto kGreeting = "SSH-2.0-x\r\n"sv, kIgnore = "\0\0\0\14\6\2\0\0\0\0padded"sv;
  const int listener = socket(AF_INET, SOCK_STREAM | SOCK_NONBLOCK, 0);
  sockaddr_in address{AF_INET, 0, {htonl(INADDR_LOOPBACK)}, {}};
  socklen_t size = sizeof address;
  auto* const any = reinterpret_cast<sockaddr*>(&address);
  ASSERT_FALSE(bind(listener, any, size) || listen(listener, 1) ||
               getsockname(listener, any, &size));
  CommandLine line;
  line.host = "127.0.0.1";
  line.port = ntohs(address.sin_port);
  KeyassistUnix application(line, config);
  IConnectionSink& owner = *this;
  const auto connection = MakeObject<Connection>(application, owner);
  connection->Connect();

  int server = -1, seconds = 0;
  application.Run([&](auto) {
    const bool isGreeted = server != -1;
    if (!isGreeted && (server = accept(listener, nullptr, nullptr)) == -1) return;
    const std::string_view message = isGreeted ? kIgnore : kGreeting;
    send(server, message.data(), message.size(), MSG_NOSIGNAL);
    char byte;  // the client has read the greeting when it sends more than its own
    while (seconds == 0 && recv(server, &byte, 1, MSG_DONTWAIT) == 1) seconds = byte == '\0';
    if (seconds == 0) return;
    connection->OnTick(1s);
    ++seconds;
    if (!end.IsEmpty() || seconds > 200) application.Stop(0);
  });
  connection->Close();
  close(server);
  close(listener);
  EXPECT_EQ(end, L"The server has not answered for 120 seconds.\n");
  EXPECT_GT(seconds, 120);
}

struct NotingMethod final : VUnknown<SSH2::IAuthenticatorPublicKey> {
  void UseKeyStore(const wchar_t* name) override { heard = name; }
  void NextMethod() override { heard = L"next method"; }
  void Begin(const wchar_t*) override {}
  void RestartMethods() override {}
  void Cancel() override {}
  void SubmitPassphrase(const wchar_t*) override {}
  void ProceedWithKey() override {}
  void SkipKey() override {}

  VUnicodeString heard;
};

TEST_F(KeyassistTest, OffersTheUsersFolderOnlyWhenTheSettingsWantIt) {
  const auto offer = [&] {
    const CommandLine line;
    KeyassistUnix application(line, config);
    const auto ui = MakeObject<PublicKeyUI>(application);
    const auto method = MakeObject<NotingMethod>();
    EXPECT_TRUE(ui->UseAgent());
    if (ui->OffersIdentities()) ui->SelectIdentity(VReportMessageParams(), method.Get());
    return method->heard;
  };
  EXPECT_EQ(offer(), L"");
  config.triesPublicKeyFolder = true;
  EXPECT_EQ(offer(), config.publicKeyFolder);
  config.publicKeyFolder += L"/missing";
  EXPECT_EQ(offer(), L"next method");
}

}  // namespace
