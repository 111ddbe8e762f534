/*
 * Supplies a small server and session with which the daemon's handling of processes can be tried.
 * CreateClientSession makes a GreetingSession, whose Start attaches a Conversation to the socket.
 * StartProtocol needs that socket: it counts the connection, greets the client and asks for the
 * first read. After that, Conversation drives the session until a read fails or comes back empty,
 * and EndSession takes back the count and requests the exit.
 */
#pragma once

#include <unistd.h>

#include <csignal>

#include "Library/VUtils/log/Report.h"
#include "Library/VUtils/loop/Deadline.h"
#include "Library/VUtils/loop/ProcessLoop.h"
#include "Library/VUtils/objects/VBasicBuffer.h"
#include "Library/VUtils/text/Encoding.h"
#include "server/daemon/VServerUnix.h"
#include "server/session/LoginTables.h"
#include "server/session/SessionMessages.h"
#include "tests/support/FakeUser.h"

// Tells the client the number of the session's process and how many connections there are, and
// after a second that the session still runs. A client logs in by sending anything. The session
// ends when the client closes the connection.
class GreetingSession final : public CommonClientSession {
 public:
  // Any user number gives "bob", the name under which StartProtocol counts the connection.
  GreetingSession()
      : CommonClientSession(
            [](uint32_t number) -> UserPointer { return MakeObject<FakeUser>(L"bob", number); }) {}

  void Start(void*, ISocket* socket, IInternetAddress* local, IInternetAddress* client) override {
    SetConnectionAddresses(client, local);
    SetSocket(socket);
    socket->SetSink(MakeObject<Conversation>(*this).Get());
  }
  void Terminate(const VReportMessageParams& reason) override { RefuseConnection(reason); }
  VUnicodeString GetProtocolNames() const override { return L"greeting"; }

 private:
  struct Conversation final : VUnknown<ISocketSink> {
    explicit Conversation(GreetingSession& session) : session(session) {}
    void OnRead(void*, SocketStatus status, IBuffer* data) override {
      if (status != 0 || data->GetDataLength() == 0) return session.EndSession();
      if (session.AdmitUser()) session.Say("logged in\n");
      // Each read asks for the next one, as the client's closing would otherwise go unnoticed.
      session.GetSocket()->Read(nullptr, MakeObject<VBasicBuffer>(100).Get());
    }
    void OnWrite(void*, SocketStatus, IBuffer*, uint64_t) override {
      // Closing right after Say could lose the refusal, so the end waits for a completed write.
      if (session.isLastWord_) session.EndSession();
    }
    void OnConnect(void*, SocketStatus) override {}

    GreetingSession& session;
  };

  void Say(const std::string& text) {
    GetSocket()->Write(nullptr, MakeObject<VBasicBuffer>(text.data(), text.size()).Get());
  }

  void StartProtocol() override {
    LoginTables& tables = GetServer()->GetLoginTables();
    // Added before the count is taken, so a lone client reads 1. EndSession finds the entry by the
    // process number.
    tables.AddUserConnection(L"bob", getpid(), 1000);
    Say(std::to_string(getpid()) + " " + std::to_string(tables.GetUserConnectionCount(L"bob")) +
        "\n");
    GetSocket()->Read(nullptr, MakeObject<VBasicBuffer>(100).Get());
    timer_.Set(1, [this] { Say("still here\n"); });
  }
  void EndSession() override {
    // A failed read and the last write can both lead here. Without a socket nothing is left to
    // end.
    if (!GetSocket()) return;
    timer_.Cancel();
    CloseSocket();
    GetServer()->GetLoginTables().RemoveUserConnection(getpid());
    GetServer()->RequestExit(0);
  }
  void RefuseConnection(const VReportMessageParams& message) override {
    // Set before the write, whose completion looks at it.
    isLastWord_ = true;
    Say(VWideToLocale(message.GetText()));
  }
  uint64_t GetIdleSeconds() const override { return 0; }
  IdleLimit GetIdleLimit() const override { return {0, 0}; }

  bool isLastWord_ = false;
  Deadline timer_;
};

// A daemon with nothing but what all daemons have.
class GreetingServer : public VServerUnix {
 public:
  // Port 0 lets the system choose a free port, which the tests then find in the log.
  std::vector<ListenEntry> entries = {{"127.0.0.1:0"}};

  VUnicodeString GetProductTitle() const override { return L"Greeter"; }
  VUnicodeString GetPidFilename() const override { return GetServerConfig()->PidFilename; }
  void AddLogTopics(const KovelConfig&, VReportMessageDestination&) const override {}

 protected:
  uint32_t RegisterServices() override { return 0; }
  std::vector<ListenEntry> GetListenEntries(const KovelConfig&) override { return entries; }
  VUnknownPointer<CommonClientSession> CreateClientSession() override {
    return MakeObject<GreetingSession>();
  }
};
