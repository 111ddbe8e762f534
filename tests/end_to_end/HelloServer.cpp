// An SSH server that lets everybody in only to say hello: it refuses every channel with that word.
//
//   hello_server compressions primes hostkey...
//
// It offers all other algorithms there are, and prints its port and its process number.
//
// It ends with the process that started it.

#include <signal.h>
#include <stdio.h>
#include <sys/prctl.h>
#include <unistd.h>

#include <clocale>

#include "Library/VUtils/loop/VSelector.h"
#include "Library/VUtils/loop/VTimerQueue.h"
#include "Library/VUtils/net/InternetAddress.h"
#include "Library/VUtils/net/NetMessages.h"
#include "Library/VUtils/net/VListenSocket.h"
#include "Library/VUtils/net/VSelectSocket.h"
#include "Library/VUtils/text/Encoding.h"
#include "ssh/algorithms/AlgorithmLists.h"
#include "ssh/kex/GexModuli.h"
#include "ssh/library/SSHLibrary.h"
#include "ssh/packet/ConnectionMessages.h"
#include "ssh/packet/SshMessages.h"
#include "ssh/packet/UserauthMessages.h"
#include "ssh/transport/HostKeys.h"
#include "ssh/transport/LibrarySettings.h"
#include "ssh/transport/Service.h"

using namespace SSH2;

namespace {

class HelloService final : public VUnknown<Service>, public IPacketSender {
 public:
  explicit HelloService(IPacketPump& pump) : pump_(pump) {}

  uint32_t QueryInterface(const InterfaceId& id, void** out) override {
    return VUnknown::QueryInterface(id, out);
  }
  int64_t AddRef() override { return VUnknown::AddRef(); }
  int64_t Release() override { return VUnknown::Release(); }

  void Start() override {}
  bool OnPacket(SSHPacket& packet) override {
    switch (packet.GetMessageNumber()) {
      case SSH_MSG_USERAUTH_REQUEST: {
        const SSHPacketPointer success = SSHPacket::Message(SSH_MSG_USERAUTH_SUCCESS);
        success->SetSender(this, 0);
        pump_.SendPacket(success);
        return true;
      }
      case SSH_MSG_GLOBAL_REQUEST:
        return true;
      case SSH_MSG_CHANNEL_OPEN: {
        VString type;
        uint32_t channel;
        packet.GetString(type);
        packet.GetUInt32(&channel);
        const SSHPacketPointer refusal = SSHPacket::Message(SSH_MSG_CHANNEL_OPEN_FAILURE);
        refusal->PutUInt32(channel);
        refusal->PutUInt32(1);
        refusal->PutString("hello");
        refusal->PutString("");
        pump_.SendPacket(refusal);
        return true;
      }
      default:
        return false;
    }
  }
  bool IsIdle() override { return true; }
  void OnTransportClosed(const IReportMessageParams&) override {}

 private:
  void OnPacketSent(SSHPacket*, uint64_t) override { pump_.StartDelayedCompression(); }

  IPacketPump& pump_;
};

class AllAlgorithms final : public VUnknown<ITransportConfig> {
 public:
  explicit AllAlgorithms(const char* compressions) : compressions_(compressions) {}

  VString GetKexAlgorithms() override { return SSH::JoinEnabledNames(GetAlgorithmTables().kex); }
  VString GetHostKeyAlgorithms() override { return {}; }
  AlgorithmLists GetAlgorithmLists() override {
    const SSH::AlgorithmTables& tables = GetAlgorithmTables();
    return {SSH::JoinEnabledNames(tables.cipher), SSH::JoinEnabledNames(tables.mac), compressions_};
  }
  bool IsSshRsaAllowed() override { return true; }
  VString GetServerSigAlgs() override { return "ssh-ed25519,rsa-sha2-256"; }

 private:
  const VString compressions_;
};

// Says why connections end.
class Owner final : public VUnknown<ITransportSink> {
 public:
  void OnConnected() override {}
  void OnClosed(const IReportMessageParams& error, CloseInitiator, uint32_t,
                const VConfigFixupOffer*) override {
    fprintf(stderr, "%ls\n", error.GetSingleLineText());
  }
  void OnStateChange(TransportPhase) override {}
  void OnReportMessage(const IReportMessageParams&, int, uint32_t) override {}
  bool OnDebugText(const VUnicodeString&, int, uint32_t) override { return true; }
  int GetDebugLevel() override { return 0; }
};

class Listener final : public VUnknown<IListenSocketSink> {
 public:
  explicit Listener(const char* compressions) : config_(MakeObject<AllAlgorithms>(compressions)) {}

  void OnAccept(void*, SocketStatus status, ISocket* socket, IInternetAddress*,
                IInternetAddress*) override {
    if (status != 0) return;
    const TransportPointer transport = CreateServerTransport(/*loopCheck=*/false);
    transport->Start(socket, MakeObject<Owner>().Get(), config_.Get());
  }

 private:
  const VUnknownPointer<AllAlgorithms> config_;
};

}  // namespace

int main(int argc, char** argv) {
  prctl(PR_SET_PDEATHSIG, SIGKILL);
  setlocale(LC_ALL, "C.UTF-8");
  CarryMessages({kSshMessages, kNetMessages});
  VReportMessageParams error;
  if (!InitializeSSHLibrary(/*fips=*/false, error)) return 1;
  SetServerIdentification("Hello", "1.0", "");
  for (int i = 3; i < argc; ++i) {
    if (!LoadHostKey(VFileNameFromNative(argv[i]).c_str())) return 1;
  }
  LoadGexModuliTable(VFileNameFromNative(argv[2]).c_str(), error);
  RegisterServerService("ssh-userauth",
                        [](IPacketPump& pump) { return MakeObject<HelloService>(pump); });

  const auto loop = MakeObject<VSelector>();
  const auto timers = MakeObject<VTimerQueue>();
  const auto listener = MakeObject<VListenSocket>(
      MakeObject<Listener>(argv[1]).Get(), CreateInternetAddressFromText("127.0.0.1", 0).Get(),
      [&] { return MakeObject<VSelectSocket>(loop.Get()); }, timers.Get());
  AddressPointer address;
  if (!listener->Listen(16) || !listener->GetLocalAddress(address.Receive())) return 1;
  printf("%d %d\n", address->GetPort(), getpid());
  fflush(stdout);
  while (loop->RunOnce() == LoopResult::Continue) {
  }
}
