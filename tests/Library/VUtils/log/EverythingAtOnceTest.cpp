// The base of every daemon in one process: its loop, timers, sockets, look-ups and logs.

#include <syslog.h>

#include "Library/VUtils/log/Report.h"
#include "Library/VUtils/log/VConsoleDestination.h"
#include "Library/VUtils/log/VFileDestination.h"
#include "Library/VUtils/log/VSyslogDestination.h"
#include "Library/VUtils/log/VSyslogServerDestination.h"
#include "Library/VUtils/log/VW3CFileDestination.h"
#include "Library/VUtils/loop/ProcessLoop.h"
#include "Library/VUtils/net/ProcessNetwork.h"
#include "Library/VUtils/net/VHostnameResolver.h"
#include "tests/Library/VUtils/log/LogFixture.h"
#include "tests/Library/VUtils/log/SyslogServer.h"
#include "tests/Library/VUtils/net/SocketFixture.h"

// Logs when it fires, and arms itself again.
class TickingTimer : public VUnknown<ITimer> {
 public:
  // The callback gets the entry as a bare IUnknown, while SetTimer wants the queue's own type,
  // hence the cast below. The number in the text grows with each firing, so that a second tick can
  // be told from a repeat of the first.
  void OnTimer(IUnknown* entry, void*) override {
    ++ticks;
    PostLogEvent(Event(topic::kInformation, (L"tick " + std::to_wstring(ticks) + L"\n").c_str()));
    GetTimerQueue()->SetTimer(static_cast<VTimerQueue::TimerEntry*>(entry), -kFileTimeMillisecond);
  }
  int ticks = 0;
};

class NameSink : public VUnknown<IHostnameResolverSink> {
 public:
  void OnResolved(void*, const IReportMessageParams* status,
                  const HostnameResolution* result) override {
    EXPECT_EQ(status->GetMessageId(), 0u);
    // An answer without addresses leaves this false, and the wait in the test then does not end on
    // it.
    found = !result->addresses.empty();
  }
  bool found = false;
};

class EverythingAtOnce : public SocketFixture {};

TEST_F(EverythingAtOnce, RunsAndEnds) {
  const auto timers = MakeObject<VTimerQueue>();
  SetProcessLoop(loop_.Get(), timers.Get());
  SetServerHostnameResolver(MakeObject<VHostnameResolver>().Get());
  // One turn without waiting ties the loop to this thread before sockets and look-ups use it.
  loop_->RunOnce(nullptr, 0);

  // Logs.
  const TemporaryFolder folder;
  const std::wstring path = VLocaleToUnicode(folder.GetPath());
  SyslogServer server;
  const auto local = MakeObject<VSyslogDestination>();
  const auto console = MakeObject<VConsoleDestination>();
  const auto plain = MakeObject<VFileDestination>(local.Get(), nullptr, L"plain-");
  const auto w3c = MakeObject<VW3CFileDestination>(local.Get(), L"Tervox", nullptr, L"w3c-");
  // A remote destination falls back to the plain file, and the two files fall back to the local
  // syslog, so the fallbacks form a chain and not a circle.
  const auto newRemote = [&](bool tcp, int facility) {
    return MakeObject<VSyslogServerDestination>(CreateServerSocket, GetServerHostnameResolver(),
                                                server.GetAddress(tcp).c_str(), facility, tcp,
                                                plain.Get());
  };
  // The facilities tell the two transports apart at the server. A priority is facility plus
  // severity: LOG_DAEMON is 24 and LOG_LOCAL0 is 128, so with the 6 of LOG_INFO a tick arrives as
  // 30 over UDP and as 134 over TCP.
  const auto udp = newRemote(false, LOG_DAEMON), tcp = newRemote(true, LOG_LOCAL0);
  ASSERT_TRUE(plain->SetLogFolder(path.c_str()));
  ASSERT_TRUE(w3c->SetLogFolder(path.c_str()));
  VReportMessageDestination* const destinations[] = {local.Get(), console.Get(), plain.Get(),
                                                     w3c.Get(),   udp.Get(),     tcp.Get()};
  for (VReportMessageDestination* destination : destinations) {
    destination->AddTopic(topic::kInformation, L"info");
    GetReportRouter().AddDestination(destination);
  }
  // The capture begins before any timer runs, so the console's first text in it is tick 1.
  testing::internal::CaptureStderr();

  // Timers and a look-up.
  const auto timer = MakeObject<TickingTimer>();
  VTimerQueue::TimerEntry* entry = timers->CreateTimer(-kFileTimeMillisecond, timer.Get(), nullptr);
  const auto name = MakeObject<NameSink>();
  GetServerHostnameResolver()->ResolveName(name.Get(), nullptr, "localhost", 22, IPPROTO_TCP);

  // A connection of each kind, on which both sides say something.
  struct Connection {
    VUnknownPointer<VSelectSocket> listener, client;
    VUnknownPointer<AcceptingSink> accepted = MakeObject<AcceptingSink>();
    VUnknownPointer<RecordingSink> heard = MakeObject<RecordingSink>();
    bool answered = false;
  };
  std::vector<Connection> connections;
  for (const char* host : {"127.0.0.1", "::1", "unix"}) {
    if (!IsIPv6Supported() && std::string_view(host) == "::1") continue;
    // The reference is used within this pass alone, since the next emplace_back may move the
    // elements. The sinks sit behind pointers and stay where they are.
    Connection& connection = connections.emplace_back();
    connection.listener = NewSocket();
    const AddressPointer address = Listen(*connection.listener, host, connection.accepted.Get());
    connection.listener->Accept(nullptr);
    connection.client = NewSocket(connection.heard.Get());
    ASSERT_EQ(connection.client->Create(address.Get()), 0u);
    connection.client->Connect(Context(1), address.Get());
    // The contexts come back in the recorded events: "connect 1 0" is context 1 with status 0, and
    // "read 2 0 welcome" is context 2 with the bytes read.
    connection.client->Read(Context(2), Space(100).Get());
  }
  // Goes through every connection even after one is found unfinished, as each needs its own
  // welcome. The answered flag keeps later turns from writing a second one.
  const auto answerAll = [&] {
    bool done = true;
    for (Connection& connection : connections) {
      if (!connection.answered && !connection.accepted->sockets.empty()) {
        connection.accepted->sockets[0]->Write(nullptr, Buffer("welcome").Get());
        connection.answered = true;
      }
      done = done && connection.heard->events == Events{"connect 1 0", "read 2 0 welcome"};
    }
    return done;
  };

  EXPECT_TRUE(TurnUntil([&] {
    // Running the due timers in each turn keeps new ticks coming. That matters for the remote
    // destinations, where a record logged before the connection stands can be lost.
    timers->RunDueTimers();
    const std::string records = server.GetRecords();
    return answerAll() && name->found && records.find("30 Tervox: tick") != records.npos &&
           records.find("134 Tervox: tick") != records.npos;
  }));

  // What a daemon does at its end.
  timers->CancelTimer(&entry);
  for (Connection& connection : connections) {
    connection.client->Close();
    connection.listener->Close();
  }
  EXPECT_TRUE(TurnUntil([&] { return udp->IsReadyToEnd() && tcp->IsReadyToEnd(); }));
  udp->Stop();
  tcp->Stop();
  // The router, the loop's registration and the resolver belong to the process and outlast this
  // test, so its objects are taken out of them before they go out of scope.
  GetReportRouter().RemoveAllDestinations();
  loop_->Stop();
  EXPECT_EQ(loop_->RunOnce(), LoopResult::Stopped);
  SetServerHostnameResolver(nullptr);
  SetProcessLoop(nullptr, nullptr);
  EXPECT_TRUE(testing::internal::GetCapturedStderr().starts_with("tick 1\ntick 2\n"));
  // The folder holds the files of both file destinations, told apart by prefix, and each file must
  // have the second tick.
  for (const auto& file : std::filesystem::directory_iterator(folder.GetPath())) {
    EXPECT_NE(ReadTestFile(file.path()).find("tick 2"), std::string::npos) << file.path();
  }
}
