/*
 * Plays an SSH client against the log-in service without a network. Send hands a packet straight
 * to the service; what comes back arrives through OnMessage or Disconnect, is put into words and
 * gathers in one string until Take empties it. The session supplies the configuration and the user
 * the account's verdicts; tests steer both through public fields, before the request that reads
 * them. The server's configuration must be set before a client is built, since the client's
 * constructor starts the service.
 */
#pragma once

#include <functional>
#include <string>
#include <string_view>

#include "Library/VUtils/text/Encoding.h"
#include "server/tervoxd/auth/AuthenticationService.h"
#include "server/users/PamSession.h"
#include "ssh/keys/PublicKey.h"
#include "ssh/packet/SshMessages.h"
#include "ssh/packet/UserauthMessages.h"
#include "tests/support/FakePacketPump.h"
#include "tests/support/FakeServer.h"
#include "tests/support/FakeSession.h"

// A user whose log-in goes as the test says.
class LoginUser : public FakeUser {
 public:
  LoginUser() : FakeUser(L"") {}

  std::string password = "secret";
  AccountOutcome outcome = AccountOutcome::Allowed;
  bool isKnown = true, isInternal = false;
  VUnicodeString deniedName;
  VUnicodeString ownName;  // the account's, if the client gives another one
  int delayedRefusals = 0;
  VString pamService;
  std::function<PamSession*()> startPam;
  std::function<void()> onNewName = [] {};

  UserNameOutcome SetUserName(const VUnicodeString& newName, bool checkDenied) override {
    // Called while `name` is still the old one, so a test can check what must be over before the
    // user changes.
    if (newName != name) onNewName();
    const UserNameOutcome result = FakeUser::SetUserName(newName, checkDenied);
    return newName == deniedName ? UserNameOutcome::Refused : result;
  }
  VUnicodeString GetUserName() const override { return ownName.IsEmpty() ? name : ownName; }
  bool Exists() const override { return isKnown; }
  bool IsInternalUser() const override { return isInternal; }
  bool CheckRootLogin(IClientSession&, IReportMessageParams& report) override {
    if (name != L"root") return true;
    report.Reset(msg::ConnectionClosed);
    return false;
  }
  bool Authenticate(const VString& given, const wchar_t*) override {
    return given == password.c_str();
  }
  void DelayRefusal(const wchar_t*) override { ++delayedRefusals; }
  bool StartDecoyPam(PamSession& pam, const wchar_t*) const override {
    return pam.Start(pamService, "nobody", "192.0.2.7") == 0;
  }
  bool IsInternalPassword(const VString& given) const override { return given == password.c_str(); }
  AccountOutcome LogIn(IClientSession&, bool partial, const char*, const wchar_t*,
                       IReportMessageParams& report) override {
    // The report is filled whatever the outcome, so it means something only with an outcome that
    // ends the connection. While further methods are required, `outcome` stays hidden.
    report.Reset(msg::ConnectionClosed);
    return partial ? AccountOutcome::FurtherAuthenticationNeeded : outcome;
  }
  PamSession* StartPam(const wchar_t*, IReportMessageParams&) override {
    // The caller gets a borrowed pointer: the PAM session belongs to this user or to whoever set
    // `startPam`. This class hands out `pam_` without starting it.
    return startPam ? startPam() : &pam_;
  }
  void SetAuthenticatedKey(std::unique_ptr<SSH2::PublicKey> key) override { key_ = std::move(key); }
  const SSH2::PublicKey* GetAuthenticatedKey() const override { return key_.get(); }

 private:
  PamSession pam_;
  std::unique_ptr<SSH2::PublicKey> key_;
};

// Has the server's configuration until that of the user comes into force.
class LoginSession final : public FakeSession, public SSH2::ITransportSink {
 public:
  LoginSession() : FakeSession(MakeObject<LoginUser>()) { DropUserSubconfiguration(); }

  std::shared_ptr<KovelConfig> userConfig;

  LoginUser& User() const { return static_cast<LoginUser&>(*user); }

  // Both base classes share one reference count.
  uint32_t QueryInterface(const InterfaceId& id, void** out) override {
    return FakeSession::QueryInterface(id, out);
  }
  int64_t AddRef() override { return FakeSession::AddRef(); }
  int64_t Release() override { return FakeSession::Release(); }

  bool ApplyUserSubconfiguration() override {
    // Without a user configuration the current one stays, and that counts as success.
    if (userConfig) config = userConfig;
    return true;
  }
  void DropUserSubconfiguration() override {
    // Shares the server's object instead of copying it, so a later change to its settings shows in
    // this session too.
    config = std::const_pointer_cast<KovelConfig>(GetServerConfig());
  }
  bool OnAuthenticationFailure() override { return isBanned; }

  void OnConnected() override {}
  void OnClosed(const IReportMessageParams&, SSH2::CloseInitiator, uint32_t,
                const VConfigFixupOffer*) override {}
  void OnStateChange(SSH2::TransportPhase) override {}
  void OnReportMessage(const IReportMessageParams&, int, uint32_t) override {}
  bool OnDebugText(const VUnicodeString&, int, uint32_t) override { return true; }
  int GetDebugLevel() override { return 0; }
};

// A client that logs in, and the transport between it and the service. Messages to the client
// appear in words: «failure [publickey,password] partial».
class LoginClient final : public SSH2::FakePacketPump {
 public:
  using Packet = SSH2::SSHPacket;
  using PacketPointer = SSH2::SSHPacketPointer;

  LoginClient() {
    service_ = MakeObject<AuthenticationService>(*this);
    // Start may already send the banner, so it runs in the body, when all members, `sent_`
    // included, have been built.
    service_->Start();
  }
  ~LoginClient() { Close(); }
  void Close() {
    // Emptying `service_` first lets Close run twice, as when a test calls it before the
    // destructor does. Send needs the service, so it must not follow.
    if (const auto service = std::move(service_)) {
      service->OnTransportClosed(VReportMessageParams());
    }
  }

  // What the client has been sent since the last call.
  std::string Take() { return std::exchange(sent_, {}); }
  // Returns what the service answers at once.
  std::string Send(const PacketPointer& packet) {
    // Byte 0 is the message number; the service reads on from the fields.
    packet->SetReadPosition(1);
    // After a disconnect the packet is dropped and the answer is empty.
    if (!isDisconnected && !service_->OnPacket(*packet)) sent_ += "unknown";
    return Take();
  }

  static PacketPointer MakeRequest(std::string_view user, std::string_view method,
                                   std::string_view service = "ssh-connection") {
    const PacketPointer packet = Packet::Message(SSH2::SSH_MSG_USERAUTH_REQUEST, true);
    // On the wire the service name comes before the method, unlike the order of the parameters.
    for (const std::string_view text : {user, service, method}) packet->PutString(text);
    return packet;
  }
  std::string Request(std::string_view user, std::string_view method) {
    return Send(MakeRequest(user, method));
  }
  std::string LogInByPassword(std::string_view user, std::string_view password) {
    const PacketPointer request = MakeRequest(user, "password");
    // False: this is not a request to change the password.
    request->PutBoolean(false);
    request->PutString(password);
    return Send(request);
  }

  // Declared before `user`, which is initialised from it.
  const VUnknownPointer<LoginSession> session = MakeObject<LoginSession>();
  LoginUser& user = session->User();
  bool isDisconnected = false;
  std::string lastMessage;  // its bytes

  // IPacketPump
  using IPacketPump::SendPacket;
  void SendPacket(SSH2::ISSHPacket* packet) override {
    if (!isDisconnected) FakePacketPump::SendPacket(packet);
  }
  void Disconnect(SSH2::DisconnectReason reason, const VReportMessageParams& description,
                  const VReportMessageParams&, bool) override {
    // The reason appears as its number, so ProtocolError gives "disconnect 2" and then the text in
    // the locale's encoding.
    Add("disconnect " + std::to_string(static_cast<int>(reason)) + " " +
        VWideToLocale(description.GetTextTrimmed()));
    isDisconnected = true;
  }
  void OnInvalidPacket(const Packet&) override {
    Disconnect(SSH2::DisconnectReason::ProtocolError, VReportMessageParams(msg::PacketInvalid),
               VReportMessageParams(), false);
  }
  SSH2::ITransport& GetTransport() override { return *transport_; }
  VUnknownPointer<SSH2::Service> GetService() const override { return service_; }
  void SetService(SSH2::Service* service) override { service_ = service; }
  // Leaves its mark in sequence: "success, compression" shows that compression starts only after
  // the success message has gone out.
  void StartDelayedCompression() override { Add("compression"); }
  Packet::Bytes GetSessionId() const override {
    static constexpr uint8_t kId[] = {1, 2, 3, 4, 5};
    return kId;
  }
  SSH2::ITransportSink* GetSink() const override { return session.Get(); }

 private:
  void OnMessage(Packet::Bytes payload) override {
    lastMessage.assign(payload.begin(), payload.end());
    Add(Describe(payload));
  }
  void Add(const std::string& message) { sent_ += (sent_.empty() ? "" : ", ") + message; }

  static std::string Describe(Packet::Bytes payload) {
    Packet packet = Packet::View(payload);
    packet.Skip(1);
    VString text, more;
    switch (packet.GetMessageNumber()) {
      case SSH2::SSH_MSG_USERAUTH_FAILURE: {
        bool isPartial;
        packet.GetString(text);
        packet.GetBoolean(&isPartial);
        return std::string("failure [") + text.c_str() + "]" + (isPartial ? " partial" : "");
      }
      case SSH2::SSH_MSG_USERAUTH_SUCCESS:
        return "success";
      case SSH2::SSH_MSG_USERAUTH_BANNER:
        packet.GetString(text);
        return std::string("banner ") + text.c_str();
      // Number 60 means different things to different methods. The answer about a public key
      // begins with the name of its algorithm; a keyboard-interactive question begins with a name
      // that is expected to be empty, and that tells the two apart. A question with a name would
      // be described as "good".
      case SSH2::SSH_MSG_USERAUTH_PK_OK:
        packet.GetString(text);
        return text.IsEmpty() ? DescribeQuestions(packet) : std::string("good ") + text.c_str();
    }
    return "unexpected";
  }
  static std::string DescribeQuestions(Packet& packet) {
    VString text;
    uint32_t count;
    packet.GetString(text);
    std::string questions = std::string("ask [") + text.c_str() + "]";
    // The language tag, read only to reach the count.
    packet.GetString(text);
    for (packet.GetUInt32(&count); count > 0; --count) {
      bool isShown;
      packet.GetString(text);
      packet.GetBoolean(&isShown);
      // Two prompts, the second echoed, give for example "ask [Then] Password: Token:(shown)".
      questions += std::string(" ") + text.c_str() + (isShown ? "(shown)" : "");
    }
    return questions;
  }

  const SSH2::TransportPointer transport_ = SSH2::CreateServerTransport(/*loopCheck=*/false);
  VUnknownPointer<SSH2::Service> service_;
  std::string sent_;
};
