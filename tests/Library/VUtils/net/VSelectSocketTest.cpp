/*
 * Tests the socket that works from the loop: connecting, streams, datagrams, closing, forking and
 * host names. Most tests queue requests with numbered contexts, turn the loop and compare the
 * complete list of events, so a missing, doubled or misplaced completion shows up. Transfer is a
 * sink of its own that keeps several reads and writes going and checks each byte. FakeResolver and
 * Observer take the place of real look-ups and write down when their answers come.
 */
#include "Library/VUtils/net/VSelectSocket.h"

#include <fcntl.h>

#include <algorithm>
#include <cstring>

#include "Library/VUtils/messages/PlatformMessages.h"
#include "Library/VUtils/net/NetMessages.h"
#include "Library/VUtils/net/ProcessNetwork.h"
#include "tests/Library/VUtils/net/SocketFixture.h"
#include "tests/support/ChildProcess.h"

namespace {

std::string Number(uint32_t status) {
  return std::to_string(status);
}

// Sends a stream of numbers and checks the one that arrives, with several requests at once.
class Transfer : public VUnknown<ISocketSink> {
 public:
  // Divisible by 8, so the stream consists of 12,500,000 whole numbers. The sizes below differ so
  // that reads and writes don't end at the same places.
  static constexpr uint64_t kBytes = 100'000'000;
  static constexpr size_t kWriteSize = 6 * 1024, kReadSize = 4 * 1000;

  explicit Transfer(ISocket* socket) : socket_(SocketPointer::Retain(socket)) {
    // Replaces the sink the socket had, so a RecordingSink hears nothing of the transfer.
    socket_->SetSink(this);
    const int small = 3 * 1024;  // so that most writes take several turns
    EXPECT_EQ(socket_->SetOption(SO_SNDBUF, &small, sizeof small, SOL_SOCKET), 0u);
    // Three buffers circulate in each direction: a completed request passes its buffer on to the
    // next one. The temporary pointers let go at once, so from here on the request keeps the
    // buffer alive.
    for (int i = 0; i < 3; ++i) {
      socket_->Read(nullptr, Space(kReadSize).Get());
      WriteMore(Space(kWriteSize).Get());
    }
  }

  uint64_t written = 0, received = 0;
  int ends = 0;  // of the peer's stream: one for each read

 private:
  void WriteMore(IBuffer* buffer) {
    // Counts bytes handed to Write, not bytes sent, so the three requests in flight never cover
    // the same part of the stream.
    if (queued_ == kBytes) return;
    // A full write holds 768 numbers. After 16,276 of them 256 bytes remain, so the last one holds
    // 32.
    const size_t size = std::min<uint64_t>(kWriteSize, kBytes - queued_);
    auto* numbers = static_cast<uint64_t*>(buffer->GetData());
    // Each number is its own position in the stream, counted in numbers. Lost, doubled or swapped
    // data therefore can't match.
    for (size_t i = 0; i < size / 8; ++i) numbers[i] = queued_ / 8 + i;
    buffer->SetDataLength(size);
    queued_ += size;
    socket_->Write(nullptr, buffer);
  }
  void OnWrite(void*, SocketStatus status, IBuffer* buffer, uint64_t bytes) override {
    ASSERT_EQ(status, 0u);
    // A write completes once, with its whole length, however many turns it took.
    ASSERT_EQ(bytes, buffer->GetDataLength());
    written += bytes;
    // Only when the last write has completed, so that the end follows the data. WriteMore then
    // finds everything queued and does nothing.
    if (written == kBytes) socket_->Shutdown(SHUT_WR);
    WriteMore(buffer);
  }
  void OnRead(void*, SocketStatus status, IBuffer* buffer) override {
    ASSERT_EQ(status, 0u);
    const size_t length = buffer->GetDataLength();
    // A length of 0 with status 0 is the end of the stream. The read isn't repeated, so the other
    // two pending reads bring ends to 3.
    if (length == 0) {
      ++ends;
      return;
    }
    const auto* bytes = static_cast<const uint8_t*>(buffer->GetData());
    for (size_t i = 0; i < length; ++i) {
      const uint64_t at = received + i;
      // Byte at % 8 of number at / 8, lowest byte first, as a little-endian machine stores it. At
      // 2,049 that is byte 1 of number 256, and 256 >> 8 gives 1. A read may end inside a number,
      // so the check goes by bytes. It also needs the reads to complete in the order of the data.
      ASSERT_EQ(bytes[i], static_cast<uint8_t>(at / 8 >> at % 8 * 8)) << at;
    }
    received += length;
    socket_->Read(nullptr, buffer);
  }
  void OnConnect(void*, SocketStatus) override {}

  const SocketPointer socket_;
  uint64_t queued_ = 0;
};

class VSelectSocketTest : public SocketFixture, public testing::WithParamInterface<const char*> {};

TEST_P(VSelectSocketTest, ConnectsAndMovesDataBothWaysAtOnce) {
  const auto accepted = MakeObject<AcceptingSink>();
  const auto listener = NewSocket();
  const AddressPointer address = Listen(*listener, GetParam(), accepted.Get());
  listener->Accept(nullptr);
  const auto sink = MakeObject<RecordingSink>();
  const auto client = NewSocket(sink.Get());
  ASSERT_EQ(client->Create(address.Get()), 0u);
  client->Connect(Context(7), address.Get());
  ASSERT_TRUE(TurnUntil([&] { return !sink->events.empty() && !accepted->sockets.empty(); }));
  EXPECT_EQ(sink->events, Events{"connect 7 0"});
  AddressPointer peer, local;
  ASSERT_EQ(client->GetPeerAddress(peer.Receive()), 0u);
  ASSERT_EQ(client->GetLocalAddress(local.Receive()), 0u);
  EXPECT_TRUE(peer->IsEqual(address.Get()));
  // The listener's view of the peer has to be the client's own address.
  EXPECT_TRUE(local->IsEqual(accepted->peers[0].Get()));

  const auto up = MakeObject<Transfer>(client.Get());
  const auto down = MakeObject<Transfer>(accepted->sockets[0].Get());
  // Waits for the ends and not for a byte count, so surplus data would still be noticed below.
  EXPECT_TRUE(TurnUntil([&] { return up->ends == 3 && down->ends == 3; }));
  EXPECT_EQ(up->received, Transfer::kBytes);
  EXPECT_EQ(down->received, Transfer::kBytes);
  client->Close();
  listener->Close();
}

TEST_P(VSelectSocketTest, ReportsARefusedConnection) {
  const auto listener = NewSocket();
  const AddressPointer address = Listen(*listener, GetParam(), nullptr);
  // Leaves an address at which nobody listens; for "unix", the socket's file remains in the
  // folder.
  listener->Close();
  const auto sink = MakeObject<RecordingSink>();
  const auto client = NewSocket(sink.Get());
  client->Create(address.Get());
  client->Connect(Context(1), address.Get());
  ASSERT_TRUE(TurnUntil([&] { return !sink->events.empty(); }));
  EXPECT_EQ(sink->events, Events{"connect 1 " + Number(ECONNREFUSED)});
  client->Close();
}

INSTANTIATE_TEST_SUITE_P(Families, VSelectSocketTest, testing::Values("127.0.0.1", "::1", "unix"));

class SocketTest : public SocketFixture {
 protected:
  // Two sockets with a connection between them.
  void Connect(VSelectSocket& a, VSelectSocket& b) {
    // A connected pair needs no listener. Adopt takes a descriptor that is already open, and both
    // ends are made non-blocking beforehand.
    int ends[2];
    ASSERT_EQ(socketpair(AF_UNIX, SOCK_STREAM | SOCK_NONBLOCK | SOCK_CLOEXEC, 0, ends), 0);
    ASSERT_TRUE(a.Adopt(ends[0]));
    ASSERT_TRUE(b.Adopt(ends[1]));
  }
};

TEST_F(SocketTest, FullUnixBacklogIsAFailure) {
  const auto listener = NewSocket();
  const AddressPointer address = Listen(*listener, "unix", nullptr, 0);
  const auto sink = MakeObject<RecordingSink>();
  std::vector<VUnknownPointer<VSelectSocket>> clients;
  while (clients.size() < 5) {
    clients.push_back(NewSocket(sink.Get()));
    clients.back()->Create(address.Get());
    clients.back()->Connect(nullptr, address.Get());
  }
  ASSERT_TRUE(TurnUntil([&] { return sink->events.size() == clients.size(); }));
  // On Linux a backlog of 0 still lets one connection wait. Nobody accepts it, so of the five
  // clients one connects and four fail with EAGAIN.
  EXPECT_EQ(std::ranges::count(sink->events, "connect 0 " + Number(EAGAIN)), 4);
  for (const auto& client : clients) client->Close();
  listener->Close();
}

TEST_F(SocketTest, CloseCompletesWhatIsQueued) {
  const auto sink = MakeObject<RecordingSink>();
  const auto socket = NewSocket(sink.Get()), peer = NewSocket();
  Connect(*socket, *peer);
  socket->Read(Context(1), Space(8).Get());
  socket->ReadFrom(Context(2), Space(8).Get());
  // Nothing is sent before the loop turns, so both writes are still whole when the socket closes.
  socket->Write(Context(3), Buffer("never sent").Get());
  socket->Write(Context(4), Buffer("nor this").Get());
  const std::string gone = Number(msg::SocketClosed);
  socket->Close();
  // The events are there as soon as Close returns, without a turn of the loop: the writes come
  // first, then the reads, each kind in the order of its requests.
  EXPECT_EQ(sink->events, (Events{"write 3 " + gone + " 0", "write 4 " + gone + " 0",
                                  "read 1 " + gone + " ", "from 2 " + gone + " "}));
  sink->events.clear();

  // Later requests fail from the loop.
  socket->Read(Context(1), Buffer("stale").Get());
  socket->Write(Context(2), Buffer("too late").Get());
  socket->ConnectByName(Context(3), "localhost", 1, nullptr);
  // A request must not call its sink before it returns, not even to report a failure that is
  // certain.
  EXPECT_EQ(sink->events, Events());
  Settle();
  EXPECT_EQ(sink->events,
            (Events{"read 1 " + gone + " ", "write 2 " + gone + " 0", "connect 3 " + gone}));
  sink->events.clear();

  // A connection that is still on its way.
  const auto listener = NewSocket();
  const AddressPointer address = Listen(*listener, "127.0.0.1", nullptr);
  const auto client = NewSocket(sink.Get());
  client->ConnectByName(Context(5), "127.0.0.1", address->GetPort(), nullptr);
  client->Close();
  // An unfinished connection ends with another status than the queued reads and writes, also from
  // within Close.
  EXPECT_EQ(sink->events, Events{"connect 5 " + Number(msg::OperationAborted)});
  peer->Close();
  listener->Close();
}

TEST_F(SocketTest, EveryReadHearsOfTheEnd) {
  const auto sink = MakeObject<RecordingSink>();
  const auto socket = NewSocket(sink.Get()), peer = NewSocket();
  Connect(*socket, *peer);
  for (int i = 1; i <= 3; ++i) socket->Read(Context(i), Space(8).Get());
  peer->Write(nullptr, Buffer("last").Get());
  // Lets the peer send its bytes first; a write still queued at Close would fail instead.
  loop_->RunOnce(nullptr, 1000);
  peer->Close();
  ASSERT_TRUE(TurnUntil([&] { return sink->events.size() == 3; }));
  // The first read gets the four bytes and the other two an empty one with status 0.
  EXPECT_EQ(sink->events, (Events{"read 1 0 last", "read 2 0 ", "read 3 0 "}));
  sink->events.clear();
  socket->Write(Context(4), Buffer("x").Get());
  ASSERT_TRUE(TurnUntil([&] { return !sink->events.empty(); }));
  // The failure comes as a status; a plain write to such a socket would raise SIGPIPE, which by
  // default ends the process.
  EXPECT_EQ(sink->events, Events{"write 4 " + Number(EPIPE) + " 0"});
  socket->Close();
}

TEST_F(SocketTest, Datagrams) {
  const auto sink = MakeObject<RecordingSink>(), peerSink = MakeObject<RecordingSink>();
  const auto socket = NewSocket(sink.Get()), peer = NewSocket(peerSink.Get());
  const AddressPointer any = FreeAddress("127.0.0.1");
  // The type and protocol have to be set before Create, which takes the kind of socket from the
  // address.
  any->SetSocketType(SOCK_DGRAM);
  any->SetProtocol(IPPROTO_UDP);
  AddressPointer here, there;
  for (VSelectSocket* each : {socket.Get(), peer.Get()}) {
    ASSERT_EQ(each->Create(any.Get()), 0u);
    // Both bind with port 0 and get different ports, which the two calls below find out.
    ASSERT_EQ(each->Bind(nullptr, any.Get()), 0u);
  }
  socket->GetLocalAddress(here.Receive());
  peer->GetLocalAddress(there.Receive());
  peer->ReadFrom(Context(1), Space(100).Get());
  socket->WriteTo(Context(2), there.Get(), Buffer("hello").Get());
  ASSERT_TRUE(TurnUntil([&] { return !peerSink->events.empty(); }));
  EXPECT_EQ(peerSink->events, Events{"from 1 0 hello"});
  EXPECT_TRUE(peerSink->sender->IsEqual(here.Get()));

  // A refusal is reported to the next request, and the loop doesn't spin meanwhile.
  peer->Close();
  socket->Connect(Context(3), there.Get());
  // Completes with its four bytes, because sending a datagram succeeds before the refusal can come
  // back.
  socket->Write(Context(4), Buffer("lost").Get());
  ASSERT_TRUE(TurnUntil([&] { return sink->events.size() == 3; }));
  // Gives the refusal time to arrive. It must add no event of its own; the next write carries it.
  Settle();
  socket->Write(Context(5), Buffer("refused").Get());
  ASSERT_TRUE(TurnUntil([&] { return sink->events.size() == 4; }));
  EXPECT_EQ(sink->events, (Events{"write 2 0 5", "connect 3 0", "write 4 0 4",
                                  "write 5 " + Number(ECONNREFUSED) + " 0"}));
  socket->Close();
}

TEST_F(SocketTest, AForkedProcessLeavesTheDescriptorAsItIs) {
  const auto accepted = MakeObject<AcceptingSink>();
  const auto listener = NewSocket();
  const AddressPointer address = Listen(*listener, "127.0.0.1", accepted.Get());
  listener->Accept(nullptr);
  const auto client = NewSocket();
  client->ConnectByName(nullptr, "127.0.0.1", address->GetPort(), nullptr);
  ASSERT_TRUE(TurnUntil([&] { return !accepted->sockets.empty(); }));

  const int descriptors[] = {
      listener->GetDescriptor(), client->GetDescriptor(),
      static_cast<VSelectSocket*>(accepted->sockets[0].Get())->GetDescriptor()};
  EXPECT_EQ(RunInChild([&] {
              loop_->ResetAfterFork();
              // Closes the new process's copies only; the connection must stay usable for the
              // parent.
              for (const auto& socket : {listener, client}) socket->Close();
              accepted->sockets[0]->Close();
              return true;
            }),
            0);
  for (int descriptor : descriptors) {
    // Unlike the close-on-exec flag, O_NONBLOCK belongs to the open file that both processes
    // share, so a change made in the child would show here.
    EXPECT_TRUE(fcntl(descriptor, F_GETFL) & O_NONBLOCK);
    EXPECT_TRUE(fcntl(descriptor, F_GETFD) & FD_CLOEXEC);
  }
  client->Close();
  listener->Close();
}

// Knows one name.
class FakeResolver : public VUnknown<IHostnameResolver> {
 public:
  void ResolveName(IHostnameResolverSink* sink, void* context, const char* host, uint16_t port,
                   int protocol, IDeferredProcedureDispatcher* dispatcher) override {
    EXPECT_EQ(protocol, IPPROTO_TCP);
    HostnameResolution result;
    // Compared right away, so the name needn't live until the queued call runs.
    if (strcmp(host, "here") == 0) {
      result.addresses.push_back(CreateInternetAddressFromText("127.0.0.1", port));
    }
    // The answer comes from the loop, never from within ResolveName. The call holds a reference to
    // the sink, which may have no other owner by then, and a copy of the result.
    dispatcher->QueueCall(
        [held = VUnknownPointer<IHostnameResolverSink>::Retain(sink), context, result] {
          const VReportMessageParams status(result.addresses.empty() ? msg::HostNotFound : 0);
          held->OnResolved(context, &status, &result);
        });
  }
  void ResolveAddress(IHostnameResolverSink*, void*, const IInternetAddress*,
                      IDeferredProcedureDispatcher*) override {}
};

class Observer : public VUnknown<IHostnameResolverSink> {
 public:
  explicit Observer(RecordingSink* sink) : sink_(sink) {}
  void OnResolved(void* context, const IReportMessageParams*,
                  const HostnameResolution* result) override {
    sink_->events.push_back("resolved " + std::to_string(reinterpret_cast<uintptr_t>(context)) +
                            " " + std::to_string(result->addresses.size()));
  }

 private:
  RecordingSink* const sink_;
};

TEST_F(SocketTest, ConnectsByName) {
  const auto resolver = MakeObject<FakeResolver>();
  // Applies to the whole process, hence the reset at the end, before the resolver goes away.
  SetServerHostnameResolver(resolver.Get());
  const auto accepted = MakeObject<AcceptingSink>();
  const auto listener = NewSocket();
  const AddressPointer address = Listen(*listener, "127.0.0.1", accepted.Get());
  const auto sink = MakeObject<RecordingSink>();
  const auto observer = MakeObject<Observer>(sink.Get());
  // All three write into one list, which therefore also shows the order between them.
  const auto client = NewSocket(sink.Get()), lost = NewSocket(sink.Get()),
             closed = NewSocket(sink.Get());
  lost->ConnectToHost(Context(1), "nowhere", 1, observer.Get());
  client->ConnectToHost(Context(2), "here", address->GetPort(), observer.Get());
  closed->ConnectToHost(Context(3), "here", address->GetPort(), nullptr);
  // Its look-up is still pending, so an answer follows that must neither connect nor report again.
  closed->Close();
  ASSERT_TRUE(TurnUntil([&] { return sink->events.size() == 5; }));
  // Time for surplus events, which the comparison below would reveal.
  Settle();
  // The observer hears of each look-up before the socket reports its connection. No Accept is
  // needed for the last event, since the kernel completes connections that fit the backlog.
  EXPECT_EQ(sink->events,
            (Events{"connect 3 " + Number(msg::OperationAborted), "resolved 1 0",
                    "connect 1 " + Number(msg::HostNotFound), "resolved 2 1", "connect 2 0"}));
  client->Close();
  listener->Close();
  SetServerHostnameResolver(nullptr);
}

}  // namespace
