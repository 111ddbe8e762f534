/*
 * Runs a server transport and a client transport against each other in one process, over a
 * loopback TCP connection and a single event loop. LibraryEnvironment has to prepare the library
 * and its host key first. TransportPair then opens the listener, Start connects both ends, and the
 * tests turn the loop with RunUntil. Both transports are given the same Config, so a change to it
 * is seen by both sides. What happens to each side is recorded in its Owner, where tests look it
 * up.
 */
#pragma once

#include <arpa/inet.h>
#include <gtest/gtest.h>
#include <sys/socket.h>
#include <unistd.h>

#include <chrono>

#include "Library/VUtils/loop/VSelector.h"
#include "Library/VUtils/net/NetMessages.h"
#include "Library/VUtils/net/VSelectSocket.h"
#include "Library/VUtils/text/Encoding.h"
#include "ssh/keys/KeyFileFormats.h"
#include "ssh/library/SSHLibrary.h"
#include "ssh/packet/SshMessages.h"
#include "ssh/transport/HostKeys.h"
#include "ssh/transport/IHostKeyVerifier.h"
#include "ssh/transport/LibrarySettings.h"
#include "ssh/transport/Service.h"
#include "tests/support/TemporaryFolder.h"

namespace SSH2 {

// The SSH library with one Ed25519 host key, for the length of a test program.
class LibraryEnvironment : public testing::Environment {
 public:
  void SetUp() override {
    CarryMessages({kSshMessages, kNetMessages});
    VReportMessageParams error;
    ASSERT_TRUE(InitializeSSHLibrary(/*fips=*/false, error));
    SetServerIdentification("Test", "1", "");
    SetClientIdentification("Test", "2");
    LoadKey();
  }
  void TearDown() override { TerminateSSHLibrary(); }

  static void LoadKey() {
    // The folder is local to this method, so the key has to be written and loaded again before the
    // return. It takes the way over a file because LoadHostKey wants a path.
    const TemporaryFolder folder;
    const VUnicodeString path = VFileNameFromNative(folder / "key");
    const auto key = CreatePrivateKey("ssh-ed25519");
    ASSERT_TRUE(key->Generate(0));
    ASSERT_TRUE(CreateKeyFileByFormat(KeyFileFormat::OpenSSHPrivateV1, path.c_str())
                    ->SavePrivateKey(*key, nullptr, nullptr));
    ASSERT_TRUE(LoadHostKey(path.c_str()));
  }
};

// One side's owner: its configuration, and what it heard.
class Owner : public VUnknown<ITransportSink> {
 public:
  void OnConnected() override {}
  void OnClosed(const IReportMessageParams& report, CloseInitiator by, uint32_t,
                const VConfigFixupOffer* fixup) override {
    ++closeCount;
    error = report.GetMessageId();
    text = report.GetText();
    initiator = by;
    // Without an offer the pointer is null, and the text stays empty.
    if (fixup) offer = fixup->GetText();
  }
  void OnStateChange(TransportPhase) override {}
  void OnReportMessage(const IReportMessageParams& message, int, uint32_t) override {
    trace += message.GetText();
    ++reportCount;
  }
  bool OnDebugText(const VUnicodeString& text, int, uint32_t) override {
    trace += std::wstring(text) + L'\n';
    return true;
  }
  int GetDebugLevel() override { return debugLevel; }

  int debugLevel = 0;
  int reportCount = 0;
  int closeCount = 0;
  uint32_t error = 0;
  std::wstring text;
  CloseInitiator initiator = CloseInitiator::Nobody;
  std::string offer;
  // Reports and debug text are both appended here in the order they came; only reports raise
  // reportCount.
  std::wstring trace;
};

class Config : public VUnknown<ITransportConfig> {
 public:
  VString GetKexAlgorithms() override { return kex; }
  VString GetHostKeyAlgorithms() override { return {}; }
  AlgorithmLists GetAlgorithmLists() override { return lists; }
  bool IsSshRsaAllowed() override { return false; }
  VString GetServerSigAlgs() override { return "ssh-ed25519"; }
  bool GetRemoteAddress(VString* host, uint16_t* remotePort) override {
    *host = "127.0.0.1";
    *remotePort = port;
    return true;
  }

  VString kex = "curve25519-sha256";
  AlgorithmLists lists = {"aes128-ctr", "hmac-sha2-256", "none"};
  uint16_t port = 0;
};

// The client's user: takes any host key, or none.
class HostKeyJudge : public VUnknown<IUnknown>, public IHostKeyVerifier {
 public:
  void VerifyHostKey(const PublicKey&, const Host& host, IHostkeyProcessor* processor) override {
    ++questions;
    EXPECT_EQ(host.name, "127.0.0.1");
    // Runs while the key exchange still waits for the verdict, so a test can act in the middle of
    // it.
    if (onQuestion) onQuestion();
    accepts ? processor->ContinueKeyExchange() : processor->RejectHostKey();
  }

  bool accepts = true;
  int questions = 0;
  std::function<void()> onQuestion;
};

// A server and a client that talk over 127.0.0.1, both on one event loop.
class TransportPair {
 public:
  TransportPair() {
    listener_ = socket(AF_INET, SOCK_STREAM, 0);
    sockaddr_in address = {};
    address.sin_family = AF_INET;
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    socklen_t size = sizeof address;
    auto* name = reinterpret_cast<sockaddr*>(&address);
    EXPECT_EQ(bind(listener_, name, size), 0);
    EXPECT_EQ(listen(listener_, 1), 0);
    // The port was left at 0, so bind picked a free one. This call writes it back into `address`,
    // and Config hands it to the client.
    EXPECT_EQ(getsockname(listener_, name, &size), 0);
    config->port = ntohs(address.sin_port);
  }
  ~TransportPair() {
    server->Close(true);
    client->Close(true);
    close(listener_);
  }

  // StartClient runs first, because the server is started with a socket that is already accepted.
  void Start() { server->Start(StartClient().Get(), serverOwner.Get(), config.Get()); }
  // Returns the server's end of the connection.
  SocketPointer StartClient() {
    client->SetClientObject(judge.Get());
    client->Start(MakeObject<VSelectSocket>(loop.Get()).Get(), clientOwner.Get(), config.Get());
    const auto accepted = MakeObject<VSelectSocket>(loop.Get());
    // This accept blocks while no loop is running. It can still return, because the kernel
    // completes a loopback connection by itself as long as the listener's backlog has room.
    EXPECT_TRUE(accepted->Adopt(accept(listener_, nullptr, nullptr)));
    serverDescriptor = accepted->GetDescriptor();
    return accepted;
  }

  // Checks the condition before each turn of the loop, so one that already holds runs nothing.
  // After 60 seconds it gives up and returns false, so callers have to look at the result.
  template <class Condition>
  bool RunUntil(Condition condition) {
    const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(60);
    while (!condition()) {
      if (std::chrono::steady_clock::now() > end) return false;
      loop->RunOnce(nullptr, 100);
    }
    return true;
  }
  bool RunUntilClosed() {
    return RunUntil([&] { return serverOwner->closeCount > 0 && clientOwner->closeCount > 0; });
  }

  // Declared before the transports and therefore destroyed after them.
  const VUnknownPointer<VSelector> loop = MakeObject<VSelector>();
  const VUnknownPointer<Config> config = MakeObject<Config>();
  const VUnknownPointer<Owner> serverOwner = MakeObject<Owner>(), clientOwner = MakeObject<Owner>();
  const VUnknownPointer<HostKeyJudge> judge = MakeObject<HostKeyJudge>();
  const TransportPointer server = CreateServerTransport(/*loopCheck=*/false);
  const TransportPointer client = CreateClientTransport();
  int serverDescriptor = -1;

 private:
  int listener_;
};

}  // namespace SSH2
