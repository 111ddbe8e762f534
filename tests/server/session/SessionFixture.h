#pragma once

#include <map>
#include <utility>

#include "Library/VUtils/loop/ProcessLoop.h"
#include "Library/VUtils/net/HostnameLookup.h"
#include "Library/VUtils/net/NetMessages.h"
#include "server/interfaces/ServerMessages.h"
#include "server/session/CommonClientSession.h"
#include "server/session/LoginTables.h"
#include "server/session/SessionMessages.h"
#include "tests/config/KovelFixture.h"
#include "tests/support/ChildProcess.h"
#include "tests/support/FakeServer.h"
#include "tests/support/FakeUser.h"
#include "tests/support/ScriptedSocket.h"
#include "tests/support/TestClock.h"

// Answers look-ups from its maps: at once or, if it is slow, at AnswerAtLast.
class FakeResolver final : public VUnknown<IHostnameResolver> {
 public:
  std::map<std::string, std::string> names, addresses;
  std::map<std::string, std::string> canonicalNames;  // of names that are aliases
  bool isSlow = false;
  uint32_t failure = msg::HostNotFound;

  void AnswerAtLast() { std::exchange(lateAnswer_, {})(); }

  void ResolveName(IHostnameResolverSink* sink, void* context, const char* host, uint16_t port, int,
                   IDeferredProcedureDispatcher*) override {
    const auto found = addresses.find(host);
    if (found == addresses.end()) return Answer(sink, context, {}, failure);
    const AddressPointer address = CreateInternetAddressFromText(found->second.c_str(), port);
    HostnameResolution result = {host, {address}, {}};
    if (const auto canonical = canonicalNames.find(host); canonical != canonicalNames.end()) {
      result.name = canonical->second.c_str();
      if (VString alias; MakeHostAlias(host, result.name.c_str(), alias)) result.aliases = {alias};
    }
    Answer(sink, context, result, 0);
  }
  void ResolveAddress(IHostnameResolverSink* sink, void* context, const IInternetAddress* address,
                      IDeferredProcedureDispatcher*) override {
    const auto found = names.find(address->ToNarrowString(false).c_str());
    if (found == names.end()) return Answer(sink, context, {}, failure);
    Answer(sink, context, {found->second.c_str(), {}, {}}, 0);
  }

 private:
  void Answer(IHostnameResolverSink* sink, void* context, const HostnameResolution& result,
              uint32_t error) {
    const auto answer = [=, held = VUnknownPointer<IHostnameResolverSink>::Retain(sink)] {
      const VReportMessageParams status(error);
      held->OnResolved(context, &status, &result);
    };
    if (isSlow) {
      lateAnswer_ = answer;
    } else {
      answer();
    }
  }

  std::function<void()> lateAnswer_;
};

// A server that keeps temporary bans in its table, and notes a permanent one.
class SessionServer final : public FakeServer {
 public:
  SessionServer() {
    VReportMessageParams error;
    EXPECT_TRUE(loginTables.Create(error));
  }

  FakeResolver resolver;
  LoginTables loginTables;
  std::string bannedInFile;

  IHostnameResolver& GetHostnameResolver() override { return resolver; }
  LoginTables& GetLoginTables() override { return loginTables; }
  bool IsHostAllowed(const IClientSession&, const ResolvedHost& client) override {
    return !loginTables.Contains(client.addresses.front()->ToNarrowString(false));
  }
  void DenyHostPermanently(const AddressPointer& address, uint32_t failures) override {
    bannedInFile = address->ToNarrowString(false).c_str() + (" " + std::to_string(failures));
  }
  void DenyHostTemporarily(const AddressPointer& address, time_t time) override {
    loginTables.Add(address->ToNarrowString(false), time);
  }
};

struct SessionUser final : FakeUser {
  using FakeUser::FakeUser;
  VUnicodeString FindSubconfiguration(const KovelConfig&) const override { return subconfig; }
  VUnicodeString subconfig;
};

// Notes in `events` what CommonClientSession has it do.
class TestSession final : public CommonClientSession {
 public:
  explicit TestSession(UserFactory createUser = CreateBob) : CommonClientSession(createUser) {}
  static UserPointer CreateBob(uint32_t number) { return MakeObject<SessionUser>(L"bob", number); }

  std::string events;
  uint64_t idleSeconds = 0;
  uint32_t idleLimit = 600;

  SessionUser& User() const { return static_cast<SessionUser&>(*GetUser()); }
  void Connect(const char* client = "192.0.2.7") {
    SetConnectionAddresses(CreateInternetAddressFromText(client, 4321).Get(),
                           CreateInternetAddressFromText("192.0.2.1", 22).Get());
    SetSocket(MakeObject<ScriptedSocket>().Get());
  }
  // Connects a client, and returns what CheckConnectionAllowed decides.
  std::string Admit(const char* client = "192.0.2.7") {
    Connect(client);
    events.clear();
    CheckConnectionAllowed();
    return events;
  }

  using CommonClientSession::AdmitUser;
  using CommonClientSession::AdoptLogin;
  using CommonClientSession::CountUserConnection;
  using CommonClientSession::GetClientHostName;
  using CommonClientSession::GetDebugLevel;
  using CommonClientSession::HasUserSubconfiguration;
  using CommonClientSession::Log;
  using CommonClientSession::LogInWithPassword;
  using CommonClientSession::LogOff;
  using CommonClientSession::RecordLoginFailure;
  using CommonClientSession::SetSessionId;
  using CommonClientSession::StartAuthenticationTimer;
  using CommonClientSession::StartIdleTimer;
  using CommonClientSession::StopTimers;

  void Start(void*, ISocket*, IInternetAddress*, IInternetAddress*) override {}
  void Terminate(const VReportMessageParams& reason) override { RefuseConnection(reason); }
  VUnicodeString GetProtocolNames() const override { return L"SSH"; }

 private:
  void StartProtocol() override { events += "started"; }
  void EndSession() override { events += "ended"; }
  void EndSessionAfterDelay() override { events += "refused"; }
  void RefuseConnection(const VReportMessageParams& message) override {
    events += VWideToLocale(message.GetTextTrimmed());
  }
  uint64_t GetIdleSeconds() const override { return idleSeconds; }
  IdleLimit GetIdleLimit() const override { return {idleLimit, msg::SessionIdle}; }
};

class SessionTest : public KovelTest {
 protected:
  static void SetUpTestSuite() {
    KovelTest::SetUpTestSuite();
    CarryMessages({kSessionMessages, kServerMessages, kNetMessages});
  }
  ~SessionTest() override { SetServerConfig(nullptr); }

  // Puts a configuration in force.
  void Configure(const std::string& text) {
    const auto config = std::make_shared<KovelConfig>();
    EXPECT_EQ(Load(*config, text), "");
    SetServerConfig(config);
    server_.connectionFilters =
        config->ConnectionFilterTableV2.CreateFilterList(msg::ConnectionFilterNotValid);
  }
  static VUnknownPointer<TestSession> NewSession() {
    CommonClientSession::TakeSessionNumber();
    return MakeObject<TestSession>();
  }

  // The text with N in place of the session's number.
  static std::string WithoutNumber(const TestSession& session, std::string text) {
    VUnicodeString number;
    number.FormatMessage(L"%1!05d!", session.GetSessionId());
    const size_t at = text.find(VWideToLocale(number));
    return at == text.npos ? text : text.replace(at, number.length(), "N");
  }

  SessionServer server_;
};
