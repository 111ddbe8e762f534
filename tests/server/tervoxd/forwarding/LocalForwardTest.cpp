#include "server/tervoxd/forwarding/LocalForward.h"

#include "Library/VUtils/net/VSelectSocket.h"
#include "tests/server/session/SessionFixture.h"
#include "tests/ssh/connection/FakeConnection.h"
#include "tests/support/FakeSession.h"

using namespace SSH2;

namespace {

class ForwardingServer final : public FakeServer {
 public:
  const VUnknownPointer<VSelector> selector = MakeObject<VSelector>();
  FakeResolver resolver;

  IHostnameResolver& GetHostnameResolver() override { return resolver; }
  const SocketFactory& GetSocketFactory() const override { return socketFactory_; }

 private:
  const SocketFactory socketFactory_ = [this] { return MakeObject<VSelectSocket>(selector.Get()); };
};

struct LocalForwardTest : testing::Test {
  LocalForwardTest() {
    SetServerConfig(std::make_shared<KovelConfig>());
    SetProcessLoop(server.selector.Get(), timers.Get());
  }
  ~LocalForwardTest() override {
    SetProcessLoop(nullptr, nullptr);
    SetServerConfig(nullptr);
  }

  // The server's answer, within some seconds, to a client that asks for a connection to a closed
  // port.
  Lines Open(const char* host) {
    FakeConnection connection;
    const auto channel = MakeObject<TcpChannel>(connection, *MakeObject<LocalForward>(*session));
    connection.service->RegisterChannelType(
        "direct-tcpip", [&](ITransportSink*, IPacketPump&, IChannelProcessor& opened) {
          channel->Serve(opened);
          return VUnknownPointer<IUnknown>(VUnknownPointer<IChannelSink>(channel));
        });
    connection.Receive(SSH_MSG_CHANNEL_OPEN, "direct-tcpip", 7, 1000, 32'768, host, 1, "", 0);
    const TestClock later(VGetSystemTimeAsFileTime() + 5 * kFileTimeSecond);
    timers->RunDueTimers();
    server.selector->RunOnce(nullptr, 0);
    return connection.TakeSent();
  }

  const Lines kFiltered = {"refuse 7 1"}, kNotConnected = {"refuse 7 2"};
  ForwardingServer server;
  const VUnknownPointer<VTimerQueue> timers = MakeObject<VTimerQueue>();
  const VUnknownPointer<FakeSession> session = MakeObject<FakeSession>();
};

TEST_F(LocalForwardTest, TargetsHaveOnlyNamesThatLeadBackToThem) {
  session->portForwardFilters.AddEntry(L"H,allow,friend.example,0");
  server.resolver.names = {{"127.0.0.1", "friend.example"}, {"127.0.0.2", "friend.example"}};
  server.resolver.addresses = {
      {"friend.example", "127.0.0.1"}, {"other.example", "127.0.0.1"}, {"127.1", "127.0.0.1"}};
  EXPECT_EQ(Open("127.0.0.1"), kNotConnected);
  EXPECT_EQ(Open("127.1"), kNotConnected);
  EXPECT_EQ(Open("127.0.0.2"), kFiltered);
  EXPECT_EQ(Open("127.0.0.3"), kFiltered);
  EXPECT_EQ(Open("friend.example"), kNotConnected);
  EXPECT_EQ(Open("other.example"), kFiltered);
  EXPECT_EQ(Open("misspelt.example"), kNotConnected);
}

TEST_F(LocalForwardTest, AliasesCountOnlyForNamesWithoutADomain) {
  session->portForwardFilters.AddEntry(L"H,allow,www.example,0");
  server.resolver.addresses = {
      {"www.example", "127.0.0.1"}, {"www", "127.0.0.1"}, {"www.client.example", "127.0.0.1"}};
  server.resolver.canonicalNames = {{"www.example", "host.farm.example"},
                                    {"www", "host.example"},
                                    {"www.client.example", "host.example"}};
  EXPECT_EQ(Open("www.example"), kNotConnected);
  EXPECT_EQ(Open("www"), kNotConnected);
  EXPECT_EQ(Open("www.client.example"), kFiltered);
}

TEST_F(LocalForwardTest, DenialsHoldForAllNamesOfTargets) {
  for (const wchar_t* const entry :
       {L"H,allow,open.example,0", L"H,deny,other-port.example,2", L"H,deny,host.example,0",
        L"D,deny,*.farm.example,0", L"N,allow,127.0.0.0/8,0"}) {
    session->portForwardFilters.AddEntry(entry);
  }
  server.resolver.names = {{"127.0.0.2", "a.farm.example"}, {"127.0.0.3", "free.example"}};
  server.resolver.addresses = {
      {"host.example", "127.0.0.1"},       {"alias.example", "127.0.0.1"},
      {"open.example", "127.0.0.1"},       {"alias-in-farm.example", "127.0.0.2"},
      {"other-port.example", "127.0.0.3"}, {"free.example", "127.0.0.3"}};
  EXPECT_EQ(Open("alias.example"), kFiltered);
  EXPECT_EQ(Open("alias-in-farm.example"), kFiltered);
  EXPECT_EQ(Open("open.example"), kNotConnected);  // the first match decides
  EXPECT_EQ(Open("free.example"), kNotConnected);
  EXPECT_EQ(Open("127.0.0.4"), kFiltered);  // without a name, it may be in *.farm.example
  server.resolver.addresses["alias-in-farm.example"] = "127.0.0.4";
  EXPECT_EQ(Open("alias-in-farm.example"), kFiltered);
}

TEST_F(LocalForwardTest, DenialsHoldWhileTheNameServerFails) {
  for (const wchar_t* const entry :
       {L"N,allow,127.0.0.3/32,0", L"H,deny,host.example,0", L"N,allow,127.0.0.0/8,0"}) {
    session->portForwardFilters.AddEntry(entry);
  }
  server.resolver.failure = msg::LookupSystemError;
  EXPECT_EQ(Open("127.0.0.1"), kFiltered);
  EXPECT_EQ(Open("127.0.0.3"), kNotConnected);
  server.resolver.failure = msg::HostNotFound;
  EXPECT_EQ(Open("127.0.0.1"), kNotConnected);
}

TEST_F(LocalForwardTest, ClientMayLeaveBeforeTheTargetIsFound) {
  session->portForwardFilters.AddEntry(L"N,allow,127.0.0.0/8,0");
  session->portForwardFilters.AddEntry(L"H,deny,host.example,0");
  server.resolver.addresses = {{"friend.example", "127.0.0.1"}};
  server.resolver.isSlow = true;
  EXPECT_EQ(Open("127.0.0.1"), kNotConnected);  // the address alone decides
  for (const char* const host : {"friend.example", "nobody.example"}) {
    EXPECT_EQ(Open(host), Lines());
    server.resolver.AnswerAtLast();
  }
}

}  // namespace
