#include "Library/VUtils/log/VSyslogServerDestination.h"

#include <syslog.h>

#include <thread>

#include "Library/VUtils/loop/ProcessLoop.h"
#include "Library/VUtils/net/NetMessages.h"
#include "Library/VUtils/net/ProcessNetwork.h"
#include "Library/VUtils/net/VHostnameResolver.h"
#include "tests/Library/VUtils/log/LogFixture.h"
#include "tests/Library/VUtils/log/SyslogServer.h"
#include "tests/Library/VUtils/net/SocketFixture.h"
#include "tests/support/ChildProcess.h"

class SyslogServerDestination : public SocketFixture {
 protected:
  static void SetUpTestSuite() { CarryMessages({kLogMessages, kNetMessages}); }
  SyslogServerDestination() {
    SetProcessLoop(loop_.Get(), nullptr);
    SetServerHostnameResolver(MakeObject<VHostnameResolver>().Get());
    loop_->RunOnce(nullptr, 0);  // makes this the loop's thread
  }
  ~SyslogServerDestination() override {
    // A test may have created no destination, or stopped it already; a second Stop does no harm.
    if (syslog_) syslog_->Stop();
    SetServerHostnameResolver(nullptr);
    SetProcessLoop(nullptr, nullptr);
  }

  void Create(const std::wstring& server, bool tcp, IHostnameResolver* resolver = nullptr) {
    syslog_ = MakeObject<VSyslogServerDestination>(
        CreateServerSocket, resolver ? resolver : GetServerHostnameResolver(), server.c_str(),
        LOG_DAEMON, tcp, fallback_.Get());
    syslog_->AddTopic(topic::kError, L"err");
    syslog_->AddTopic(topic::kConnection, L"conn");
  }

  // Repeats the record until it arrives, as records without a connection are lost. There are pauses
  // because a slow server would lose later records over UDP.
  bool LogUntilReceived(const SyslogServer& server, const std::wstring& text) {
    // The priority is 24 for LOG_DAEMON plus 5 for LOG_NOTICE, to which the connection topic is
    // mapped. Errors have severity 3 and arrive as 27.
    const std::string record = "29 Tervox: " + VWideToLocale(text);
    // Starts at the clock's epoch, so the first turn logs without a pause.
    std::chrono::steady_clock::time_point next;
    return TurnUntil([&] {
      if (server.HasRecord(record)) return true;
      if (std::chrono::steady_clock::now() < next) return false;
      next = std::chrono::steady_clock::now() + std::chrono::milliseconds(100);
      syslog_->LogEvent(Event(topic::kConnection, (text + L"\n").c_str()));
      return false;
    });
  }

  const VUnknownPointer<RecordingDestination> fallback_ = MakeObject<RecordingDestination>();
  VUnknownPointer<VSyslogServerDestination> syslog_;
};

TEST_F(SyslogServerDestination, ReachesTheServer) {
  for (const bool tcp : {false, true}) {
    SCOPED_TRACE(tcp ? "TCP" : "UDP");
    SyslogServer server;
    Create(server.GetAddress(tcp), tcp);
    ASSERT_TRUE(LogUntilReceived(server, L"hello"));

    // A line feed in a name begins no record.
    syslog_->LogEvent(Event(topic::kError, L"'a\r\n<27>b' failed\r\n"));
    EXPECT_TRUE(TurnUntil([&] { return server.HasRecord("27 Tervox: 'a <27>b' failed"); }))
        << server.GetRecords();

    // Logs from a thread that is not the loop's. The thread is gone before the loop turns again,
    // so the record must not depend on it.
    std::thread([&] { syslog_->LogEvent(Event(topic::kError, L"thread\n")); }).join();
    EXPECT_TRUE(TurnUntil([&] { return server.HasRecord("27 Tervox: thread"); }));

    // A session process has a connection of its own, and loses nothing until it is there.
    EXPECT_EQ(RunInChild([&] {
                fallback_->texts.clear();
                // The loop is reset before the destination, which needs it for the new connection.
                // The lambda's true comes back from RunInChild as 0.
                loop_->ResetAfterFork();
                syslog_->ResetAfterFork();
                syslog_->LogEvent(Event(topic::kError, L"session\n"));
                const bool isSent = TurnUntil([&] { return syslog_->IsReadyToEnd(); });
                return isSent && fallback_->texts.empty();
              }),
              0);
    EXPECT_TRUE(TurnUntil([&] { return server.HasRecord("27 Tervox: session"); }));

    // The destination has to find out by itself that its connection is gone, so records are
    // repeated until one arrives at the new server.
    server.Stop();
    server.Start();
    EXPECT_TRUE(LogUntilReceived(server, L"again"));
    // The next pass replaces syslog_, and the fixture's destructor stops just the last one.
    syslog_->Stop();
  }
}

// Answers when the test says so.
class SlowResolver : public VUnknown<IHostnameResolver> {
 public:
  void ResolveName(IHostnameResolverSink* sink, void* context, const char* host, uint16_t port, int,
                   IDeferredProcedureDispatcher*) override {
    requests.push_back({VUnknownPointer<IHostnameResolverSink>::Retain(sink), context});
    names.push_back(std::string(host) + " " + std::to_string(port));
  }
  void ResolveAddress(IHostnameResolverSink*, void*, const IInternetAddress*,
                      IDeferredProcedureDispatcher*) override {}

  void Answer(size_t request, uint32_t status) {
    const VReportMessageParams message(status);
    // One loopback address, handed over with a failure as well, so the destination has to go by
    // the status and not by the result.
    const HostnameResolution result = {{}, {CreateInternetAddressFromText("127.0.0.1", 9)}, {}};
    requests[request].sink->OnResolved(requests[request].context, &message, &result);
  }

  struct Request {
    VUnknownPointer<IHostnameResolverSink> sink;
    void* context;
  };
  std::vector<Request> requests;
  std::vector<std::string> names;
};

TEST_F(SyslogServerDestination, LookUps) {
  const auto addresses = MakeObject<SlowResolver>(), resolver = MakeObject<SlowResolver>();
  const auto ask = [&](const auto& from, std::initializer_list<const wchar_t*> servers) {
    for (const wchar_t* server : servers) {
      Create(server, false, from.Get());
      syslog_->Stop();
    }
  };
  // A bare IPv6 address is full of colons, so its last part must not be taken for a port. With
  // brackets a port can follow, and without one it is 514.
  ask(addresses, {L"fd00::1", L"[fd00::1]", L"[fd00::1]:1514"});
  EXPECT_EQ(addresses->names, (Events{"fd00::1 514", "fd00::1 514", "fd00::1 1514"}));
  addresses->requests.clear();  // they hold destinations, which hold the resolver
  // The port is read up to the first character that is no digit, so "1514x" gives 1514. Without
  // digits, or above 65535, it falls back to 514.
  ask(resolver, {L"logs:1514x", L"logs:abc", L"logs:99999", L"logs"});
  EXPECT_EQ(resolver->names, (Events{"logs 1514", "logs 514", "logs 514", "logs 514"}));

  // Answers that come after Stop, or after a failure was reported, change nothing.
  resolver->Answer(3, 0);
  resolver->Answer(3, msg::HostNotFound);
  EXPECT_TRUE(fallback_->texts.empty());
  const auto log = [&] { syslog_->LogEvent(Event(topic::kError, L"x")); };
  Create(L"logs", false, resolver.Get());
  resolver->Answer(4, msg::HostNotFound);
  EXPECT_EQ(fallback_->texts, (Events{"0 Failed to resolve the syslog hostname:\n"
                                      "Hostname lookup failed: host not found \n"}));
  log();  // asks again
  log();
  // The first of the two events asked again as request 5; the second found that look-up under way
  // and did not ask once more.
  ASSERT_EQ(resolver->requests.size(), 6u);
  // Request 4 has already failed, so its late success must not open a connection. The event after
  // it is lost, and nothing is pending.
  resolver->Answer(4, 0);
  log();
  EXPECT_EQ(syslog_->GetPendingCount(), 0u);
  resolver->Answer(5, 0);
  log();
  // Request 5 is the current one, so there is now a socket to take the record. The loop is not
  // turned here, and the record stays pending.
  EXPECT_EQ(syslog_->GetPendingCount(), 1u);
  resolver->requests.clear();
}

TEST_F(SyslogServerDestination, ServerThatDoesNotRead) {
  const auto listener = NewSocket();
  const auto accepted = MakeObject<AcceptingSink>();
  const AddressPointer address = Listen(*listener, "127.0.0.1", accepted.Get());
  // One accept for the first connection and one for the connection that replaces it.
  for (int i = 0; i < 2; ++i) listener->Accept(nullptr);
  Create(VUnicodeString(address->ToString(true)).c_str(), true);
  ASSERT_TRUE(TurnUntil([&] { return accepted->sockets.size() == 1; }));
  EXPECT_TRUE(syslog_->IsReadyToEnd());
  const auto logMuch = [&] {
    // Nobody reads from the accepted socket, so 200 records of 100,000 characters fill the socket
    // buffers and then the destination's own queue.
    const std::wstring text(100'000, L'x');
    for (int i = 0; i < 200; ++i) {
      syslog_->LogEvent(Event(topic::kError, text.c_str()));
      loop_->RunOnce(nullptr, 1);
    }
    EXPECT_GT(syslog_->GetPendingCount(), 0u);
    EXPECT_LT(syslog_->GetPendingCount(), 50u);  // what would fill the memory is dropped
  };

  // If the server closes the connection, there is a new one although records keep coming.
  logMuch();
  accepted->sockets[0]->Close();
  // Keeps logging while it waits, as a steady flow of records must not put off the new connection.
  ASSERT_TRUE(TurnUntil([&] {
    syslog_->LogEvent(Event(topic::kError, L"x"));
    return accepted->sockets.size() == 2;
  }));

  logMuch();
  fallback_->texts.clear();
  TestClock clock(VTime(2024, 1, 31, 9, 0, 0));
  // The first call that finds records pending starts a wait of ten seconds: at 9 seconds the
  // answer is still no, at 10 it is yes. A server that does not read thus cannot hold up a
  // daemon's end for good.
  EXPECT_FALSE(syslog_->IsReadyToEnd());
  clock.Set(VTime(2024, 1, 31, 9, 0, 9));
  EXPECT_FALSE(syslog_->IsReadyToEnd());
  clock.Set(VTime(2024, 1, 31, 9, 0, 10));
  EXPECT_TRUE(syslog_->IsReadyToEnd());
  // When the time is up the pending records are dropped, and the fallback hears of it in one
  // report.
  EXPECT_EQ(syslog_->GetPendingCount(), 0u);
  EXPECT_EQ(fallback_->texts.size(), 1u);
  listener->Close();
}
