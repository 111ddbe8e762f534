// Moves data between two processes over 127.0.0.1, once through VSelectSocket and once with a plain
// poll() loop, both with buffers of 32 KiB.
//
//   socket_bench [bytes]     10 GB when none are given

#include <fcntl.h>
#include <netinet/in.h>
#include <poll.h>
#include <sys/socket.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <vector>

#include "Library/VUtils/loop/VSelector.h"
#include "Library/VUtils/net/VSelectSocket.h"
#include "Library/VUtils/objects/VBasicBuffer.h"

namespace {

constexpr size_t kBufferSize = 32 * 1024;

// Both descriptors are non-blocking once Connect returns them.
struct Connection {
  int sender, receiver;
};

[[noreturn]] void Fail(const char* what) {
  perror(what);
  exit(1);
}

// One thread can play both ends, because the kernel completes the handshake for a listening socket
// before accept is called.
Connection Connect() {
  const int listener = socket(AF_INET, SOCK_STREAM, 0);
  sockaddr_in address = {};
  // The port stays 0, so that the kernel picks a free one; getsockname then writes it into the
  // same address, which connect uses.
  address.sin_family = AF_INET;
  address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
  auto* name = reinterpret_cast<sockaddr*>(&address);
  socklen_t size = sizeof address;
  if (bind(listener, name, size) == -1 || listen(listener, 1) == -1 ||
      getsockname(listener, name, &size) == -1) {
    Fail("listen");
  }
  const int sender = socket(AF_INET, SOCK_STREAM, 0);
  if (connect(sender, name, size) == -1) Fail("connect");
  const int receiver = accept4(listener, nullptr, nullptr, SOCK_NONBLOCK);
  if (receiver == -1) Fail("accept");
  close(listener);
  // Only now, since a non-blocking connect could return before the connection stands.
  fcntl(sender, F_SETFL, O_NONBLOCK);
  return {sender, receiver};
}

// ---- With poll(). ----

void PlainSend(int socket, uint64_t bytes) {
  const std::vector<char> buffer(kBufferSize, 'x');
  pollfd record = {socket, POLLOUT, 0};
  while (bytes > 0) {
    if (poll(&record, 1, -1) == -1) Fail("poll");
    // The socket may take less than it is offered, and just what it took is subtracted. The next
    // call starts at the front of the buffer again, which is fine while all bytes are the same.
    const ssize_t sent = send(socket, buffer.data(), std::min<uint64_t>(bytes, kBufferSize), 0);
    if (sent == -1) Fail("send");
    bytes -= static_cast<uint64_t>(sent);
  }
}

void PlainReceive(int socket, uint64_t bytes) {
  std::vector<char> buffer(kBufferSize);
  pollfd record = {socket, POLLIN, 0};
  while (bytes > 0) {
    if (poll(&record, 1, -1) == -1) Fail("poll");
    const ssize_t received = recv(socket, buffer.data(), buffer.size(), 0);
    // Zero means that the sender closed before all bytes came.
    if (received <= 0) Fail("recv");
    // Can't fall below zero as long as the sender was given the same number of bytes.
    bytes -= static_cast<uint64_t>(received);
  }
}

// ---- With the event loop. ----

// Keeps one request under way until all bytes have passed.
class Mover : public VUnknown<ISocketSink> {
 public:
  Mover(ISocket* socket, uint64_t bytes) : socket_(socket), left_(bytes) {}

  // Sets the length of the next piece before it asks for it. With 40,000 bytes in all, LoopMove
  // starts a write of 32,768, and this one then writes the remaining 7,232.
  void OnWrite(void*, SocketStatus status, IBuffer* buffer, uint64_t bytes) override {
    if (status != 0) Fail("write");
    left_ -= bytes;
    buffer->SetDataLength(std::min<uint64_t>(left_, kBufferSize));
    if (left_ > 0) socket_->Write(nullptr, buffer);
  }
  void OnRead(void*, SocketStatus status, IBuffer* buffer) override {
    // A successful read without data means that the other end closed too early.
    if (status != 0 || buffer->GetDataLength() == 0) Fail("read");
    left_ -= buffer->GetDataLength();
    if (left_ > 0) socket_->Read(nullptr, buffer);
  }
  void OnConnect(void*, SocketStatus) override {}

  bool IsDone() const { return left_ == 0; }

 private:
  // Not counted as a reference; LoopMove keeps the socket alive longer than the loop runs.
  ISocket* const socket_;
  uint64_t left_;
};

// Starts the first request and lets Mover issue each later one from the completion of the one
// before. The sink is set before the descriptor is adopted, so that no completion can come without
// a receiver.
void LoopMove(int descriptor, uint64_t bytes, void (*start)(VSelectSocket&, IBuffer*)) {
  const auto loop = MakeObject<VSelector>();
  const auto socket = MakeObject<VSelectSocket>(loop.Get());
  const auto mover = MakeObject<Mover>(socket.Get(), bytes);
  const auto buffer = MakeObject<VBasicBuffer>(kBufferSize);
  // Needed for sending, where the length says how much to write; OnWrite does the same for later
  // pieces.
  buffer->SetDataLength(std::min<uint64_t>(bytes, kBufferSize));
  socket->SetSink(mover.Get());
  if (!socket->Adopt(descriptor)) Fail("register");
  start(*socket, buffer.Get());
  while (!mover->IsDone()) loop->RunOnce();
  socket->Close();
}

void LoopSend(int socket, uint64_t bytes) {
  LoopMove(socket, bytes, [](VSelectSocket& s, IBuffer* buffer) { s.Write(nullptr, buffer); });
}

void LoopReceive(int socket, uint64_t bytes) {
  LoopMove(socket, bytes, [](VSelectSocket& s, IBuffer* buffer) { s.Read(nullptr, buffer); });
}

// ---- Side by side. ----

using Work = void (*)(int socket, uint64_t bytes);

// Bytes per second.
double Measure(Work send, Work receive, uint64_t bytes) {
  const auto [sender, receiver] = Connect();
  const auto start = std::chrono::steady_clock::now();
  const pid_t pid = fork();
  if (pid == -1) Fail("fork");
  if (pid == 0) {
    close(receiver);
    send(sender, bytes);
    // Leaves without flushing the stdio buffers copied from the parent, whose text would otherwise
    // appear twice.
    _exit(0);
  }
  // While the parent held this end open, a child that died would not end the stream, and receive
  // would wait forever.
  close(sender);
  receive(receiver, bytes);
  // Taken when the last byte has arrived, so that the end of the child doesn't count.
  const std::chrono::duration<double> seconds = std::chrono::steady_clock::now() - start;
  waitpid(pid, nullptr, 0);
  return static_cast<double>(bytes) / seconds.count();
}

}  // namespace

int main(int argc, char** argv) {
  const uint64_t bytes = argc > 1 ? strtoull(argv[1], nullptr, 10) : 10'000'000'000;
  // In turns, so that both meet the same conditions; medians count.
  constexpr int kRounds = 5;
  std::vector<double> plain, loop;
  for (int round = 0; round < kRounds; ++round) {
    // Each measurement moves a fifth: 2 GB of the default 10 GB.
    plain.push_back(Measure(PlainSend, PlainReceive, bytes / kRounds));
    loop.push_back(Measure(LoopSend, LoopReceive, bytes / kRounds));
  }
  std::sort(plain.begin(), plain.end());
  std::sort(loop.begin(), loop.end());
  // The middle one of five sorted rates, at index 2.
  const double plainRate = plain[kRounds / 2], loopRate = loop[kRounds / 2];
  printf("%-28s %8.0f MB/s\n%-28s %8.0f MB/s\nratio %33.2f (at least 0.8)\n", "plain poll() loop",
         plainRate / 1e6, "VSelectSocket", loopRate / 1e6, loopRate / plainRate);
}
