// The SSH-1 client for end_to_end/Ssh1*Test.py; no program of the suite reaches it.
//
//   ssh1_client TASK METHODS COMPRESSIONS FOLDER keyassist's arguments...
//
// TASK is one of
//   session    sends FOLDER/in to a shell and writes its output to FOLDER/out
//   records    does so as one record of a PacketChannel
//   a port     of 127.0.0.1, whose connection is forwarded to the server's "target"
//   stop       prints what it knows of the server, and stops while a channel is being opened
//   keyassist  runs that program over SSH-1
// METHODS may be "FIRST;THEN": the log-in restarts with THEN once a method of FIRST has begun.
// CIPHERS in the environment may name those that the command line refuses.

#include <fstream>
#include <iterator>

#include "CommonCrypto/CryptoMessages.h"
#include "Library/VUtils/log/Report.h"
#include "Library/VUtils/log/VConsoleDestination.h"
#include "Library/VUtils/loop/ProcessLoop.h"
#include "Library/VUtils/net/NetMessages.h"
#include "Library/VUtils/net/VAddressIPv4.h"
#include "Library/VUtils/system/Console.h"
#include "Library/VUtils/system/SystemMessages.h"
#include "Library/VUtils/text/Encoding.h"
#include "keyassist/GssapiUI.h"
#include "keyassist/HostKeyUI.h"
#include "keyassist/KeyassistMessages.h"
#include "keyassist/KeyboardInteractiveUI.h"
#include "keyassist/PasswordUI.h"
#include "keyassist/PublicKeyProcessor.h"
#include "keyassist/PublicKeyUI.h"
#include "keyassist/ssh1/ClientTransport.h"
#include "keyassist/ssh1/transport/Ssh1Reports.h"
#include "ssh/agent/AgentMessages.h"
#include "ssh/algorithms/AlgorithmMessages.h"
#include "ssh/client/ClientLogin.h"
#include "ssh/client/ClientMessages.h"
#include "ssh/client/hostkeys/HostKeyMessages.h"
#include "ssh/connection/ConnectionService.h"
#include "ssh/connection/PacketChannel.h"
#include "ssh/connection/TcpChannel.h"
#include "ssh/keys/KeyBytes.h"
#include "ssh/keys/KeyFileMessages.h"
#include "ssh/library/SSHLibrary.h"
#include "ssh/packet/SSH1Messages.h"
#include "ssh/packet/SshMessages.h"

using namespace SSH2;

namespace {

// Smaller than a message, so that the transport has to wait for the sink.
constexpr uint32_t kWindow = 1500;

struct Settings {
  std::string task, methods, compressions, folder;
};

AddressPointer MakeAddress(const VString& host, uint16_t port) {
  const auto address = MakeObject<VAddressIPv4>();
  address->FromString(host.c_str());
  address->SetPort(port);
  return address;
}

class Session final : public VUnknown<IPacketChannelSink> {
 public:
  explicit Session(const std::string& folder) : out_(folder + "/out") {
    std::ifstream in(folder + "/in");
    input_.assign(std::istreambuf_iterator<char>(in), {});
  }

  void Open(IPacketPump& pump, bool isFramed) {
    channel_ = CreateChannelProcessor(pump);
    channel_->SetSink(this);
    if (isFramed) {
      records_ = MakeObject<PacketChannel>(pump, *channel_, /*closesWithExitStatus=*/false);
      records_->SetSink(this);
    }
    channel_->Open("session", kWindow, 0);
  }

 private:
  void OnOpenConfirmation() override {
    channel_->SendPacket(SSHPacket::Message(SSH1::SSH_CMSG_EXEC_SHELL));
    if (!records_) return OnWindowAdjust();
    const auto record = MakeObject<SSHPacket>();
    record->PutString(input_);
    records_->QueuePacket(record);
  }
  void OnWindowAdjust() override {
    sent_ += channel_->SendData(AsBytes(input_).subspan(sent_));
    if (sent_ == input_.size()) channel_->SendEof();
  }
  void OnPacket(SSHPacket& record) override {
    out_ << AsText(record.GetView().subspan(sizeof(uint32_t)));
    channel_->SendEof();
  }
  void OnChannelReceive(SSHPacket::Bytes data, SSHPacket&) override {
    if (data.size() > kWindow) abort();
    out_ << AsText(data);
    GetDeferredProcedureDispatcher()->QueueCall(
        [channel = channel_, size = data.size()] { channel->AdjustWindow(size); });
  }
  void OnExtendedData(uint32_t, SSHPacket::Bytes data, SSHPacket&) override {
    VPrintStderr(L"stderr: %1!hs!\n", std::string(AsText(data)).c_str());
    channel_->AdjustWindow(data.size());
  }
  void OnRequest(const char* name, bool, SSHPacket& packet) override {
    uint32_t status;
    packet.GetUInt32(&status);
    VPrintStderr(L"%1!hs! %2!u!\n", name, status);
  }
  void OnOpenFailure(uint32_t, const wchar_t* description, const char*) override {
    VPrintStderr(L"%1\n", description);
    OnClose(VReportMessageParams());
  }
  void OnClose(const IReportMessageParams&) override {
    out_.flush();
    records_.Release();
    channel_.Release();
  }
  void OnEof() override {}
  void OnOpenRequest(SSHPacket&) override {}
  void OnRequestFailure() override {}
  void OnRequestSuccess() override {}
  VString GetChannelType() const override { return "session"; }

  std::string input_;
  size_t sent_ = 0;
  std::ofstream out_;
  ChannelPointer channel_;
  VUnknownPointer<PacketChannel> records_;
};

class ClientFaces : public ITransportConfig,
                    public ITransportSink,
                    public IAuthenticatorUI,
                    public ITcpChannelSink,
                    public ISocketSink {};

class Client final : public VUnknown<ClientFaces> {
 public:
  Client(KeyassistUnix& application, const Settings& settings)
      : application_(application), line_(application.GetCommandLine()), settings_(settings) {}

  uint32_t Run() {
    for (const char* type : {"forwarded-tcpip", "auth-agent@openssh.com"}) {
      RegisterClientChannelType(type, [this](auto*, auto& pump, auto& channel) {
        const auto forwarded = MakeForwarding(pump);
        forwarded->Serve(channel);
        return VUnknownPointer<IChannelSink>(forwarded);
      });
    }
    SetAuthenticatorUI(*transport_, this);
    transport_->Start(application_.CreateSelectSocket().Get(), this, this);
    const uint32_t code = application_.Run([](auto) {});
    transport_->Close(/*force=*/true);
    return code;
  }

 private:
  bool GetRemoteAddress(VString* host, uint16_t* port) override {
    *host = line_.host;
    *port = line_.port;
    return true;
  }
  VUnicodeString GetHostKeyDatabasePath() override {
    return VFileNameFromNative((settings_.folder + "/known").c_str());
  }
  AlgorithmLists GetAlgorithmLists() override {
    const char* ciphers = getenv("CIPHERS");
    return {ciphers ? ciphers : line_.ciphers, "", settings_.compressions.c_str()};
  }
  VString GetKexAlgorithms() override { return {}; }
  VString GetHostKeyAlgorithms() override { return {}; }
  bool IsSshRsaAllowed() override { return true; }
  VString GetServerSigAlgs() override { return {}; }

  void OnConnected() override {
    IPacketPump& pump = transport_->GetPacketPump();
    if (settings_.task == "stop") return Stop(pump);
    if (const int port = atoi(settings_.task.c_str())) {
      local_ = application_.CreateSelectSocket();
      localAddress_ = MakeAddress("127.0.0.1", port);
      local_->SetSink(this);
      local_->Create(localAddress_.Get());
      return local_->Connect(nullptr, localAddress_.Get());
    }
    const auto second = MakeObject<Session>("/nonexistent");  // refused, as SSH-1 has one session
    MakeObject<Session>(settings_.folder)->Open(pump, settings_.task == "records");
    second->Open(pump, /*isFramed=*/false);
  }
  void OnClosed(const IReportMessageParams& error, CloseInitiator, uint32_t,
                const VConfigFixupOffer*) override {
    if (error.GetMessageId() != 0) VPrintStderr(L"closed: %1", error.GetText());
    application_.Stop(error.GetMessageId());
  }
  void OnStateChange(TransportPhase) override {}
  void OnReportMessage(const IReportMessageParams& message, int, uint32_t) override {
    VPrintStderr(L"%1", message.GetText());
  }
  bool OnDebugText(const VUnicodeString&, int, uint32_t) override { return false; }
  int GetDebugLevel() override { return line_.traceLevel; }

  VString GetAuthenticationMethods() override {
    const std::string first = settings_.methods.substr(0, settings_.methods.find(';'));
    settings_.methods.erase(0, first.size() + 1);
    return first.c_str();
  }
  void OnAuthenticationStarted(IAuthenticator* service) override {
    logIn_ = service;
    service->Begin(line_.user.c_str());
  }
  VUnknownPointer<IMethodUI> CreateMethodUI(const VString& method) override {
    if (!settings_.methods.empty()) {
      GetDeferredProcedureDispatcher()->QueueCall([this] { logIn_->RestartMethods(); });
    }
    if (method == "password") return MakeObject<PasswordUI>(application_);
    if (method == "publickey") return MakeObject<PublicKeyUI>(application_);
    if (method == "gssapi") return MakeObject<GssapiUI>(application_);
    return MakeObject<KeyboardInteractiveUI>(application_);
  }
  VUnknownPointer<IHostKeyUI> CreateHostKeyUI() override {
    return MakeObject<HostKeyUI>(application_);
  }

  void Stop(IPacketPump& pump) {
    VString name, version, cipher;
    transport_->GetRemoteSoftware(name, version);
    transport_->GetCiphers(&cipher, nullptr);
    VPrintStderr(L"<%1!hs!> <%2!hs!> <%3!hs!>\n", name, version, cipher);
    transport_->SendIgnore(5);
    transport_->SendDebug(/*alwaysDisplay=*/false, L"stopping", "");
    pump.SendPacket(CreateChannelProcessor(pump)->Open("direct-tcpip", kWindow, 0));
    transport_->Close(/*force=*/false);
  }

  VUnknownPointer<TcpChannel> MakeForwarding(IPacketPump& pump) {
    const auto channel = MakeObject<TcpChannel>(pump, *this);
    channel->SetWindowSize(kWindow);
    return channel;
  }
  void OnConnectRequest(TcpChannel& channel) override {
    channel.Connect(application_.CreateSelectSocket(),
                    MakeAddress(channel.GetTargetHost(), channel.GetTargetPort()));
  }
  void OnAgentRequest(TcpChannel& channel) override {
    VPrintStderr(L"the agent was asked for\n");
    ITcpChannelSink::OnAgentRequest(channel);
  }
  void OnOpenFailed(TcpChannel&, uint32_t, const wchar_t* description) override {
    VPrintStderr(L"%1\n", description);
    transport_->Close(/*force=*/false);
  }
  void OnConnect(void*, SocketStatus) override {
    MakeForwarding(transport_->GetPacketPump())
        ->OpenDirectTcpip(*std::exchange(local_, {}), "target", 7, *localAddress_);
  }
  void OnRead(void*, SocketStatus, IBuffer*) override {}
  void OnWrite(void*, SocketStatus, IBuffer*, uint64_t) override {}

  KeyassistUnix& application_;
  const CommandLine& line_;
  Settings settings_;
  IAuthenticator* logIn_ = nullptr;
  const TransportPointer transport_ = CreateSSH1ClientTransport();
  SocketPointer local_;
  AddressPointer localAddress_;
};

bool Run(int argc, char** argv) {
  constexpr int kOwnArguments = 4;
  CommandLine line(CommandLine::Protocol::SSH1);
  VReportMessageParams error;
  if (argc <= kOwnArguments) return false;
  const Settings settings{argv[1], argv[2], argv[3], argv[4]};
  if (!line.Parse(argc - kOwnArguments, argv + kOwnArguments, error)) return false;
  KeyassistUnix application(line);
  if (settings.task == "keyassist") return MakeObject<PublicKeyProcessor>(application)->Run() == 0;
  return MakeObject<Client>(application, settings)->Run() == 0;
}

}  // namespace

int main(int argc, char** argv) {
  UseProgramLocale();
  CarryMessages({kSystemMessages, kNetMessages, kCryptoMessages, kAlgorithmMessages, kSshMessages,
                 kSshAgentMessages, kSshClientMessages, kSshHostKeyMessages, kKeyFileMessages,
                 kKeyassistMessages, kSsh1Messages});
  const auto console = MakeObject<VConsoleDestination>();
  console->AddTopic(topic::kError, L"keyassist ");
  GetReportRouter().AddDestination(console.Get());
  VReportMessageParams error;
  const bool succeeded = InitializeSSHLibrary(/*fips=*/false, error) && Run(argc, argv);
  TerminateSSHLibrary();
  GetReportRouter().RemoveAllDestinations();
  return succeeded ? 0 : 255;
}
