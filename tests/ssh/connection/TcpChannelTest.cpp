/*
 * Checks how TcpChannel carries bytes between a local socket and an SSH channel, and how each side
 * slows the other down. The fixture joins two sockets: the test reads and writes one end as the
 * program, and the channel works on the other. Messages from the peer take effect at once in
 * Receive, while what the program writes is picked up only when Run turns the event loop. Open
 * starts a channel from our side; Serve registers a type, so that the peer can open one, which
 * then appears in served.
 */
#include "ssh/connection/TcpChannel.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/socket.h>
#include <unistd.h>

#include "Library/VUtils/net/InternetAddress.h"
#include "Library/VUtils/net/VSelectSocket.h"
#include "tests/ssh/connection/FakeConnection.h"
#include "tests/support/TestClock.h"

using namespace SSH2;

namespace {

// Answers no request.
struct Owner final : VUnknown<ITcpChannelSink> {
  void OnConnectRequest(TcpChannel& channel) override {
    source = channel.GetSourceHost() + " " + std::to_string(channel.GetSourcePort()).c_str();
    wanted = std::string(channel.GetTargetHost().c_str()) + " " +
             std::to_string(channel.GetTargetPort());
  }
  void OnOpenFailed(TcpChannel&, uint32_t, const wchar_t*) override { isRefused = true; }

  std::string wanted;
  VString source;
  bool isRefused = false;
};

// A program whose connection is forwarded to the peer. The peer's number for the channel is 7.
class TcpChannelTest : public testing::Test {
 protected:
  TcpChannelTest() {
    int ends[2];
    EXPECT_EQ(socketpair(AF_UNIX, SOCK_STREAM, 0, ends), 0);
    program = ends[0];
    // Reads and writes that can't go on return -1 instead of hanging the test.
    fcntl(program, F_SETFL, O_NONBLOCK);
    socket->Adopt(ends[1]);
  }
  ~TcpChannelTest() override {
    socket->Close();
    // A test that closes its end sets -1, so that the number isn't closed twice; it could belong
    // to another file by then.
    if (program != -1) close(program);
  }

  // The window is what the peer lets us send. Settings such as SetWindowSize must come before, as
  // our own window is announced in the opening message.
  void Open(uint32_t window) {
    channel->OpenAgent(*socket);
    connection.Receive(SSH_MSG_CHANNEL_OPEN_CONFIRMATION, 0, 7, window, 32'768);
    connection.TakeSent();
  }
  void Serve(const char* type) {
    connection.service->RegisterChannelType(
        type, [this](ITransportSink*, IPacketPump& pump, IChannelProcessor& opened) {
          served = MakeObject<TcpChannel>(pump, *owner);
          served->Serve(opened);
          // The detour through IChannelSink settles which base the IUnknown pointer is taken from.
          return VUnknownPointer<IUnknown>(VUnknownPointer<IChannelSink>(served));
        });
  }
  // Runs the event loop. Answers what the peer was sent.
  Lines Run() {
    // A fixed number of turns leaves time for several steps in a row, and ends even if nothing
    // happens.
    for (int turn = 0; turn < 100; ++turn) selector->RunOnce(nullptr, 0);
    return connection.TakeSent();
  }
  void Send(const std::string& data) { connection.Receive(SSH_MSG_CHANNEL_DATA, 0, data); }
  void SendFromProgram(std::string_view data) {
    // Only for short texts, which the socket takes in one go.
    EXPECT_EQ(write(program, data.data(), data.size()), static_cast<ssize_t>(data.size()));
  }
  // What has arrived; a dot stands for the end.
  std::string Read() {
    std::string data(1 << 20, 0);
    const ssize_t size = read(program, data.data(), data.size());
    // Nothing to read yet gives -1 and so an empty text; only 0 means the end.
    data.resize(std::max<ssize_t>(size, 0));
    return size == 0 ? "." : data;
  }

  const VUnknownPointer<VSelector> selector = MakeObject<VSelector>();
  int program;
  const VUnknownPointer<VSelectSocket> socket = MakeObject<VSelectSocket>(selector.Get());
  FakeConnection connection;
  const VUnknownPointer<Owner> owner = MakeObject<Owner>();
  const VUnknownPointer<TcpChannel> channel = MakeObject<TcpChannel>(connection, *owner);
  VUnknownPointer<TcpChannel> served;
};

TEST_F(TcpChannelTest, EndsEachDirectionByItself) {
  Open(/*window=*/5);
  SendFromProgram("hello world");
  // Ends only the program's output; it can still read. The EOF must wait until the window has let
  // " world" through.
  shutdown(program, SHUT_WR);
  EXPECT_EQ(Run(), Lines{"data 7 hello"});
  connection.Receive(SSH_MSG_CHANNEL_WINDOW_ADJUST, 0, 100);
  EXPECT_EQ(connection.TakeSent(), (Lines{"data 7  world", "eof 7"}));

  Send("I see");
  EXPECT_EQ(Run(), Lines());
  EXPECT_EQ(Read(), "I see");
  Send("bye");
  connection.Receive(SSH_MSG_CHANNEL_EOF, 0);
  // Both directions have ended now, so the channel closes.
  EXPECT_EQ(Run(), Lines{"close 7"});
  EXPECT_EQ(Read(), "bye");
  EXPECT_EQ(Read(), ".");
}

TEST_F(TcpChannelTest, ClosesWhenTheSocketFails) {
  Open(/*window=*/1000);
  SendFromProgram("last words");
  close(std::exchange(program, -1));
  // To the reading side this looks like a plain end of output. Only the write below finds out that
  // nobody is there.
  EXPECT_EQ(Run(), (Lines{"data 7 last words", "eof 7"}));
  Send("hello?");
  EXPECT_EQ(Run(), Lines{"close 7"});
}

TEST_F(TcpChannelTest, HoldsThePeerWhileTheProgramDoesNotRead) {
  channel->SetWindowSize(10'000'000);
  Open(/*window=*/1000);
  const std::string piece(30'000, 'x');
  for (int i = 0; i < 300; ++i) Send(piece);
  // The 9,000,000 bytes fit in the window but not in the socket, so they pile up in the channel,
  // and the peer gets no new window.
  EXPECT_EQ(Run(), Lines());
  connection.Receive(SSH_MSG_CHANNEL_CLOSE, 0);  // what was sent before still arrives
  EXPECT_EQ(Run(), Lines());
  EXPECT_TRUE(PendingOutput::KeepsProcessAlive());
  {
    // Output that nobody reads keeps the process alive only for a limited time; after 61 seconds
    // it no longer does.
    const TestClock muchLater(VGetSystemTimeAsFileTime() + 61 * kFileTimeSecond);
    EXPECT_FALSE(PendingOutput::KeepsProcessAlive());
  }
  size_t size = 0;
  Lines sent;
  for (std::string data; (data = Read()) != "."; size += data.size()) {
    // Each read makes room in the socket, and the loop must turn to fill it again.
    for (const std::string& line : Run()) sent.push_back(line);
  }
  EXPECT_EQ(size, 300 * piece.size());
  EXPECT_EQ(sent, Lines{"close 7"});
  EXPECT_TRUE(connection.service->GetChannels().empty());
  EXPECT_FALSE(PendingOutput::KeepsProcessAlive());
}

TEST_F(TcpChannelTest, AcknowledgesWhatIsWrittenOnceItIsHalfTheWindow) {
  channel->SetWindowSize(20'000);
  Open(/*window=*/1000);
  Send(std::string(10'000, 'x'));
  EXPECT_EQ(Run(), Lines());
  // 10,000 bytes are exactly half of the window and not enough; one more makes 10,001.
  Send("x");
  EXPECT_EQ(Run(), Lines{"adjust 7 10001"});
}

TEST_F(TcpChannelTest, HoldsTheProgramWhileTheConnectionIsSlow) {
  // With such a window only the stuck connection can hold the program back.
  Open(/*window=*/UINT32_MAX);
  connection.isStuck = true;
  const std::string piece(10'000, 'x');
  size_t size = 0;
  // Ends when the socket is full, which shows that the channel has stopped reading from it.
  for (ssize_t written; (written = write(program, piece.data(), piece.size())) > 0; Run()) {
    size += static_cast<size_t>(written);
  }
  EXPECT_LT(size, 1'000'000u);
  connection.Unstick();
  Run();
  EXPECT_EQ(connection.data.size(), size);
}

TEST_F(TcpChannelTest, TellsThatThePeerRefuses) {
  channel->OpenAgent(*socket);
  connection.Receive(SSH_MSG_CHANNEL_OPEN_FAILURE, 0, 1, "no", "");
  EXPECT_TRUE(owner->isRefused);
  // The program learns of the refusal by the end of its connection.
  EXPECT_EQ(Read(), ".");
}

TEST_F(TcpChannelTest, ConnectsOnlyToWhatCanBeWanted) {
  Serve("direct-tcpip");
  const auto open = [&](int port, const std::string& host = "host") {
    connection.Receive(SSH_MSG_CHANNEL_OPEN, "direct-tcpip", 7, 1000, 32'768, host, port,
                       "127.0.0.1", 1);
    return connection.TakeSent();
  };
  // Cut to 16 bits this port would be 22. It is refused before the owner is asked.
  EXPECT_EQ(open(65'536 + 22), Lines{"refuse 7 2"});
  EXPECT_EQ(owner->wanted, "");
  EXPECT_EQ(open(22, std::string(100'000, 'x')), Lines{"refuse 7 2"});
  // The highest port is passed on; no answer goes out until Refuse is called.
  EXPECT_EQ(open(65'535), Lines());
  EXPECT_EQ(owner->wanted, "host 65535");
  served->Refuse(OpenFailure::AdministrativelyProhibited, VReportMessageParams());
  EXPECT_EQ(connection.TakeSent(), Lines{"refuse 7 1"});
}

TEST_F(TcpChannelTest, AsksAServerForAConnection) {
  channel->OpenDirectTcpip(*socket, "host", 80, *CreateInternetAddressFromText("127.0.0.1", 5));
  EXPECT_EQ(connection.TakeSent(), Lines{"open direct-tcpip 0 4194304 32768"});
  EXPECT_EQ(channel->GetDescription(), "127.0.0.1:5");
  EXPECT_EQ(channel->GetPeerDescription(), "host:80");
  connection.Receive(SSH_MSG_CHANNEL_OPEN_CONFIRMATION, 0, 7, 1000, 32'768);
  SendFromProgram("hello");
  EXPECT_EQ(Run(), Lines{"data 7 hello"});
}

TEST_F(TcpChannelTest, LeavesToItsOwnerWhereAServersChannelsLead) {
  Serve("forwarded-tcpip");
  connection.Receive(SSH_MSG_CHANNEL_OPEN, "forwarded-tcpip", 7, 1000, 32'768, "localhost", 8080,
                     "192.0.2.7", 5);
  // The address in the message tells which listener was reached, so it counts as the source and
  // not as a target.
  EXPECT_EQ(owner->source, "localhost 8080");
  EXPECT_EQ(owner->wanted, " 0");  // a server can't choose the target
  EXPECT_EQ(served->GetPeerDescription(), "192.0.2.7:5");

  Serve("auth-agent@openssh.com");
  connection.Receive(SSH_MSG_CHANNEL_OPEN, "auth-agent@openssh.com", 8, 1000, 32'768);
  EXPECT_EQ(connection.TakeSent(), Lines{"refuse 8 1"});  // this owner has no agent
}

}  // namespace
