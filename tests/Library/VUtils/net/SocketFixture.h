/*
 * Gives the socket tests a loop to turn, sinks that keep what they are told, and short ways to
 * make buffers, addresses and listening sockets. A test makes its requests, turns the loop with
 * TurnUntil or Settle, and then compares what the sinks have stored as text or as retained
 * pointers. Nothing here takes a lock, so the callbacks must come on the thread that turns the
 * loop.
 */
#pragma once

#include <gtest/gtest.h>
#include <unistd.h>

#include <chrono>
#include <string>
#include <string_view>
#include <vector>

#include "Library/VUtils/loop/VSelector.h"
#include "Library/VUtils/net/InternetAddress.h"
#include "Library/VUtils/net/VSelectSocket.h"
#include "Library/VUtils/objects/VBasicBuffer.h"
#include "tests/support/TemporaryFolder.h"

// Writes down what a socket reports, each as «name context status», with the bytes where there are
// any.
class RecordingSink : public VUnknown<IReadFromSocketSink> {
 public:
  uint32_t QueryInterface(const InterfaceId& id, void** out) override {
    // Other ids go to the base class, so the sink still answers for what that supports.
    if (id != IReadFromSocketSink::kInterfaceId) return VUnknown::QueryInterface(id, out);
    // The caller receives a reference of its own and has to release it.
    AddRef();
    *out = static_cast<IReadFromSocketSink*>(this);
    return 0;
  }
  void OnRead(void* context, SocketStatus status, IBuffer* buffer) override {
    Add("read", context, status);
    // Extends the entry that Add has just pushed. A read without bytes therefore ends in a space,
    // as in "read 2 0 ".
    events.back() += " " + Text(buffer);
  }
  void OnReadFrom(void* context, SocketStatus status, IBuffer* buffer,
                  IInternetAddress* from) override {
    Add("from", context, status);
    events.back() += " " + Text(buffer);
    sender = from;
  }
  void OnWrite(void* context, SocketStatus status, IBuffer*, uint64_t bytes) override {
    Add("write", context, status);
    events.back() += " " + std::to_string(bytes);
  }
  void OnConnect(void* context, SocketStatus status) override { Add("connect", context, status); }

  std::vector<std::string> events;
  AddressPointer sender;

 private:
  // Context(7) and status 0 give "connect 7 0", so tests can compare whole lists of plain strings,
  // order included.
  void Add(const char* name, void* context, SocketStatus status) {
    events.push_back(std::string(name) + " " +
                     std::to_string(reinterpret_cast<uintptr_t>(context)) + " " +
                     std::to_string(status));
  }
  static std::string Text(IBuffer* buffer) {
    return std::string(static_cast<const char*>(buffer->GetData()), buffer->GetDataLength());
  }
};

// Keeps the connections that a listening socket accepts, and the statuses of those it doesn't.
class AcceptingSink : public VUnknown<IListenSocketSink> {
 public:
  ~AcceptingSink() override {
    for (const SocketPointer& socket : sockets) socket->Close();
  }
  void OnAccept(void*, SocketStatus status, ISocket* socket, IInternetAddress*,
                IInternetAddress* peer) override {
    // A failed accept leaves only its status; the socket and the peer aren't looked at.
    if (status != 0) return failures.push_back(status);
    sockets.push_back(SocketPointer::Retain(socket));
    peers.push_back(AddressPointer::Retain(peer));
  }

  std::vector<SocketPointer> sockets;
  std::vector<AddressPointer> peers;
  std::vector<SocketStatus> failures;
};

using Events = std::vector<std::string>;

inline void* Context(uintptr_t number) {
  return reinterpret_cast<void*>(number);
}

inline VUnknownPointer<IBuffer> Buffer(std::string_view text) {
  auto buffer = MakeObject<VBasicBuffer>(text.size());
  // Appending also sets the data length, so the buffer is exactly full.
  buffer->AppendChars(text.data(), text.size());
  return VUnknownPointer<IBuffer>(buffer.Detach());
}

inline VUnknownPointer<IBuffer> Space(size_t size) {
  return VUnknownPointer<IBuffer>(new VBasicBuffer(size));
}

class SocketFixture : public testing::Test {
 protected:
  // Turns the loop until the condition holds, 20 seconds at most.
  template <class Condition>
  bool TurnUntil(const Condition& holds) {
    const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(20);
    while (!holds()) {
      // The limit is checked between turns only, after the condition has had its chance.
      if (std::chrono::steady_clock::now() > end) return false;
      loop_->RunOnce(nullptr, 100);
    }
    return true;
  }

  // Turns the loop until nothing more happens.
  void Settle() {
    // One turn can queue work for the next, so a single quiet turn would prove little.
    for (int quiet = 0; quiet < 3; ++quiet) loop_->RunOnce(nullptr, 1);
  }

  VUnknownPointer<VSelectSocket> NewSocket(ISocketSink* sink = nullptr) {
    auto socket = MakeObject<VSelectSocket>(loop_.Get());
    socket->SetSink(sink);
    return socket;
  }

  // A free port of the host; "unix" is a socket in a folder of the test.
  AddressPointer FreeAddress(const std::string& host) {
    // With port 0 the system picks the port at Bind; only GetLocalAddress tells which.
    if (host != "unix") return CreateInternetAddressFromText(host.c_str(), 0);
    AddressPointer address = CreateInternetAddressOfFamily(AF_UNIX);
    address->FromString((folder_ / "socket").c_str());
    return address;
  }

  // Makes the socket listen, and returns its address. Each connection needs a call of Accept.
  AddressPointer Listen(VSelectSocket& listener, const std::string& host, IListenSocketSink* sink,
                        int backlog = 8) {
    const AddressPointer address = FreeAddress(host);
    AddressPointer bound;
    listener.SetListenSink(sink);
    EXPECT_EQ(listener.Create(address.Get()), 0u);
    EXPECT_EQ(listener.Bind(nullptr, address.Get()), 0u);
    EXPECT_EQ(listener.Listen(backlog), 0u);
    // Asked for after Bind, because the address passed in still has port 0 and no client could
    // connect to it.
    EXPECT_EQ(listener.GetLocalAddress(bound.Receive()), 0u);
    return bound;
  }

  // Lives in the base class, so it outlasts the sockets and sinks that derived fixtures hold as
  // members.
  const VUnknownPointer<VSelector> loop_ = MakeObject<VSelector>();

 private:
  const TemporaryFolder folder_;
};
