#pragma once

#include "Library/VUtils/loop/ProcessLoop.h"
#include "server/tervoxd/channels/ChannelMessages.h"
#include "server/tervoxd/channels/SessionChannelUnix.h"
#include "tests/server/users/UserFixture.h"
#include "tests/ssh/connection/FakeConnection.h"

// A client's session channel on a server where root is logged in.
class SessionChannelTest : public UserTest {
 protected:
  static constexpr uint32_t kClientsNumber = 7;  // of the channel; the server's is 0

  SessionChannelTest() {
    signal(SIGPIPE, SIG_IGN);
    utmpxname(utmp.c_str());
    SetWtmpFileForTests(wtmp.c_str());
    session->user = LogInAs("root");
    connection.service->RegisterChannelType(
        "session",
        [this](SSH2::ITransportSink*, SSH2::IPacketPump& pump,
               SSH2::IChannelProcessor& channel) -> VUnknownPointer<IUnknown> {
          const auto sink = MakeObject<SessionChannelUnix>(*session, pump, channel);
          channel.SetSink(sink.Get());
          return VUnknownPointer<SSH2::IChannelSink>(sink);
        });
  }

  void Open(uint32_t window = 1 << 20) {
    connection.Receive(SSH2::SSH_MSG_CHANNEL_OPEN, "session", kClientsNumber, window, 32768);
    connection.TakeSent();
  }
  template <class... Fields>
  void Request(const char* name, const Fields&... fields) {
    connection.Receive(SSH2::SSH_MSG_CHANNEL_REQUEST, 0, name, true, fields...);
  }
  void Send(size_t size) {
    for (const std::string piece(32000, 'x'); size > 0; size -= std::min(size, piece.size())) {
      connection.Receive(SSH2::SSH_MSG_CHANNEL_DATA, 0, piece.substr(0, size));
    }
  }

  // Runs the server until the client has received a message that begins so. Returns all messages
  // since the last call.
  SSH2::Lines RunUntil(const std::string& beginning) {
    const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(20);
    SSH2::Lines lines;
    while (std::chrono::steady_clock::now() < end) {
      for (std::string& line : connection.TakeSent()) lines.push_back(std::move(line));
      const auto isMeant = [&](const std::string& line) { return line.starts_with(beginning); };
      if (std::ranges::any_of(lines, isMeant)) return lines;
      loop.selector->RunOnce(nullptr, 10);
      siginfo_t ended = {};
      waitid(P_ALL, 0, &ended, WEXITED | WNOHANG | WNOWAIT);
      if (ended.si_pid != 0) server.ReapChild();
    }
    ADD_FAILURE() << "no «" << beginning << "»";
    return lines;
  }

  const std::string utmp = folder / "utmp", wtmp = folder / "wtmp";
  struct ProcessLoop {
    ProcessLoop() { SetProcessLoop(selector.Get(), nullptr); }
    ~ProcessLoop() { SetProcessLoop(nullptr, nullptr); }
    const VUnknownPointer<VSelector> selector = MakeObject<VSelector>();
  };
  const ProcessLoop loop;
  SSH2::FakeConnection connection;
};
