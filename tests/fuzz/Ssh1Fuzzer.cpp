// The SSH-1 client and a server whose messages are well framed and otherwise anything. The first
// byte of an input says how many steps of a regular start come first. The messages follow, each
// after a byte with its length.

#include "Library/VUtils/loop/ProcessLoop.h"
#include "Library/VUtils/net/VAddressIPv4.h"
#include "keyassist/ssh1/ClientTransport.h"
#include "keyassist/ssh1/transport/Framing.h"
#include "ssh/client/ClientLogin.h"
#include "ssh/client/IPasswordUI.h"
#include "ssh/connection/ConnectionService.h"
#include "ssh/connection/TcpChannel.h"
#include "ssh/keys/KeyBytes.h"
#include "ssh/keys/RsaAdapter.h"
#include "tests/support/ScriptedSocket.h"

using namespace SSH2;

namespace {

// Answers within the prompt itself, so a login never waits for a person. A demand for a new
// password is left unanswered.
class Prompts final : public VUnknown<IPasswordUI> {
  void PromptForPassword(const VReportMessageParams&, IAuthenticatorPassword* method) override {
    method->SubmitPassword(L"user", L"password");
  }
  void PromptForPasswordChange(const VReportMessageParams&, IAuthenticatorPassword*,
                               const VUnicodeString&) override {}
};

// Joins the interfaces into one type, so that a single object can be handed out as each of them.
class OwnerFaces : public ITransportConfig,
                   public ITransportSink,
                   public IAuthenticatorUI,
                   public IHostKeyUI,
                   public ITcpChannelSink {};

// Plays the whole surroundings of the transport: its configuration, its sink, the user and the
// host key check. Its decisions are made inside the callbacks, so progress depends only on the
// server's messages. Once connected it opens a session and a direct forwarding, and is ready to
// serve forwardings that the server starts.
class Owner final : public VUnknown<OwnerFaces> {
 public:
  const TransportPointer transport = CreateSSH1ClientTransport();
  // Gathers the local side of each forwarding. A zero length in the input acts on the newest one.
  std::vector<VUnknownPointer<ScriptedSocket>> localEnds;

 private:
  VString GetKexAlgorithms() override { return {}; }
  VString GetHostKeyAlgorithms() override { return {}; }
  AlgorithmLists GetAlgorithmLists() override { return {"none", "", "none,zlib"}; }
  bool IsSshRsaAllowed() override { return true; }
  VString GetServerSigAlgs() override { return {}; }

  void OnConnected() override {
    IPacketPump& pump = transport->GetPacketPump();
    CreateChannelProcessor(pump)->Open("session", 16, 0);
    MakeChannel()->OpenDirectTcpip(*MakeLocalEnd(), "target", 7, *address_);
    dynamic_cast<ChannelService&>(*pump.GetService())
        .RegisterChannelType("forwarded-tcpip", [this](auto*, auto&, auto& channel) {
          const auto forwarded = MakeChannel();
          forwarded->Serve(channel);
          return VUnknownPointer<IChannelSink>(forwarded);
        });
  }
  void OnClosed(const IReportMessageParams&, CloseInitiator, uint32_t,
                const VConfigFixupOffer*) override {}
  void OnStateChange(TransportPhase) override {}
  void OnReportMessage(const IReportMessageParams&, int, uint32_t) override {}
  bool OnDebugText(const VUnicodeString&, int, uint32_t) override { return true; }
  int GetDebugLevel() override { return 0; }

  VString GetAuthenticationMethods() override { return "gssapi,password"; }
  void OnAuthenticationStarted(IAuthenticator* service) override { service->Begin(L"user"); }
  VUnknownPointer<IMethodUI> CreateMethodUI(const VString&) override {
    return MakeObject<Prompts>();
  }
  VUnknownPointer<IHostKeyUI> CreateHostKeyUI() override {
    return VUnknownPointer<IHostKeyUI>::Retain(this);
  }
  // Accepts any key at once, since the exchange would otherwise stop here.
  void VerifyHostKey(const HostKeyDoubt&, const PublicKey&, IHostKeyDecision* decision) override {
    decision->ContinueKeyExchange();
  }
  void ShowMessage(const VReportMessageParams&) override {}

  void OnConnectRequest(TcpChannel& channel) override { channel.Connect(MakeLocalEnd(), address_); }
  // Returns a reference of its own rather than one into the vector, which may move its elements
  // when it grows.
  VUnknownPointer<ScriptedSocket> MakeLocalEnd() {
    return localEnds.emplace_back(MakeObject<ScriptedSocket>());
  }
  VUnknownPointer<TcpChannel> MakeChannel() {
    const auto channel = MakeObject<TcpChannel>(transport->GetPacketPump(), *this);
    // A window and a buffer count of one make the limits bite after very little data.
    channel->SetWindowSize(1);
    channel->SetReadBufferCount(1);
    return channel;
  }

  const AddressPointer address_ = MakeObject<VAddressIPv4>();
};

// Builds the message an SSH-1 server starts with: eight cookie bytes, the server key, the host
// key, and three masks. The cookie and moduli are fixed, so each run starts alike.
SSHPacketPointer MakeKeys() {
  const SSHPacketPointer keys = SSHPacket::Message(SSH1::SSH_SMSG_PUBLIC_KEY);
  keys->PutUInt64(0);
  // Moduli of 64 and 96 bytes have 512 and 768 bits. SSH-1 encrypts the session key with one key
  // and then the other, so the two sizes must differ by at least 128 bits; here it is 256. The bit
  // count written ahead of each key stays zero.
  for (const size_t length : {64, 96}) {
    keys->PutUInt32(0);
    SSH1::PutInteger(*keys, AsBytes("\3"));
    SSH1::PutInteger(*keys, std::vector<uint8_t>(length, 0xFF));
  }
  // Protocol flags, ciphers and authentication methods, with each bit set, so the client finds
  // whatever it looks for on offer.
  for (int mask = 0; mask < 3; ++mask) keys->PutUInt32(UINT32_MAX);
  return keys;
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  if (size == 0) return 0;
  // Static, so that the loop installed for the process outlives each input.
  static const auto loop = MakeObject<VSelector>();
  SetProcessLoop(loop.Get(), nullptr);
  const auto owner = MakeObject<Owner>();
  const auto socket = MakeObject<ScriptedSocket>();
  SetAuthenticatorUI(*owner->transport, owner.Get());
  owner->transport->Start(socket.Get(), owner.Get(), owner.Get());
  // Frames one payload, delivers it and gives the loop a single pass without waiting, so the
  // client has a chance to act on a message before the next arrives. The writer is new each time
  // and carries no state over.
  const auto send = [&](SSHPacket::Bytes payload) {
    SSHPacket framed;
    SSH1::PacketWriter().Write(payload, framed);
    socket->Deliver(std::string(AsText(framed.GetView())));
    loop->RunOnce(nullptr, 0);
  };

  // The version line is plain text and has to come before the first framed message.
  socket->Deliver("SSH-1.5-fuzzer\n");
  // The server's keys; its answers to the session key, the user, the packet size and compression;
  // the confirmation of the forwarding.
  const std::string start[] = {std::string(AsText(MakeKeys()->GetView())),
                               "\x0E",
                               "\x0E",
                               "\x0E",
                               "\x0F",
                               {"\x15\0\0\0\1\0\0\0\1", 9}};
  // The remainder is 0 to 15, so 6 and above play the whole start. A first byte of 0x12 gives 18 %
  // 16 = 2, the keys and one success.
  for (size_t step = 0; step < std::min<size_t>(data[0] % 16, std::size(start)); ++step) {
    send(AsBytes(start[step]));
  }
  for (SSHPacket::Bytes rest(data + 1, size - 1); !rest.empty();) {
    // A length beyond the end is cut to what is left: with 05 41 42 remaining, two bytes are sent.
    // At least the length byte is used up each time, so the loop ends.
    const size_t length = std::min<size_t>(rest[0], rest.size() - 1);
    if (length > 0) {
      send(rest.subspan(1, length));
    } else if (!owner->localEnds.empty()) {
      const auto local = owner->localEnds.back();
      // The parity of what remains picks the action: with three bytes left, counting the zero,
      // data arrives, and with two the stream ends. No loop pass follows here, so the next send or
      // the last RunOnce makes it.
      rest.size() % 2 ? local->Deliver("local data") : local->EndStream();
    }
    rest = rest.subspan(1 + length);
  }
  owner->transport->Close(/*force=*/true);
  // One more pass lets the loop handle what the close left pending while owner and socket still
  // exist.
  loop->RunOnce(nullptr, 0);
  return 0;
}
