/*
 * Lets a test drive code that uses asynchronous sockets, with no network and no event loop.
 * Connects and writes are reported to the sink before the call returns, and written bytes gather
 * in a string. A read stays open, as a stored buffer, until the test delivers bytes, ends the
 * stream or the socket is closed.
 */
#pragma once

#include <algorithm>
#include <cerrno>
#include <string>

#include "Library/VUtils/messages/PlatformMessages.h"
#include "Library/VUtils/net/ISocket.h"
#include "Library/VUtils/objects/VUnknown.h"

// A socket whose peer is the test. It connects and writes at once.
class ScriptedSocket final : public VUnknown<ISocket> {
 public:
  // The peer sends these bytes, `piece` at a time, for as long as they are read.
  void Deliver(std::string bytes, size_t piece = SIZE_MAX) {
    // Each round uses up the open read, so the loop continues only if the sink asks for another
    // one in OnRead. Bytes left over then are dropped.
    while (!bytes.empty() && buffer_) {
      // Ten bytes with a piece of 4 and a buffer of 3 arrive as 3, 3, 3 and 1.
      const size_t size = std::min({bytes.size(), piece, buffer_->GetCapacity()});
      bytes.copy(static_cast<char*>(buffer_->GetData()), size);
      bytes.erase(0, size);
      CompleteRead(0, size);
    }
  }
  // A successful read of no bytes means the end of the stream.
  void EndStream() { CompleteRead(0, 0); }

  SocketStatus connectStatus = 0;
  bool wasConnected = false;
  std::string written;

  void Read(void*, IBuffer* buffer) override { buffer_ = buffer; }
  void Write(void* context, IBuffer* buffer) override {
    written.append(static_cast<const char*>(buffer->GetData()), buffer->GetDataLength());
    // The temporary pointer keeps the sink alive during the call, even if the sink closes this
    // socket.
    VUnknownPointer(sink_)->OnWrite(context, 0, buffer, buffer->GetDataLength());
  }
  void Close() override {
    // Must come before the release, as without a sink the open read would end unreported.
    CompleteRead(msg::SocketClosed, 0);
    sink_.Release();
  }
  void Connect(void* context, IInternetAddress*) override {
    wasConnected = true;
    VUnknownPointer(sink_)->OnConnect(context, connectStatus);
  }
  void ConnectByName(void* context, const char*, uint16_t, IHostnameResolverSink*) override {
    // The name isn't looked up, and the resolver's sink hears nothing.
    Connect(context, nullptr);
  }
  void SetSink(ISocketSink* sink) override { sink_ = sink; }
  SocketStatus Create(IInternetAddress*) override { return 0; }

  void ConnectToHost(void*, const char*, uint16_t, IHostnameResolverSink*) override {}
  void SetListenSink(IListenSocketSink*) override {}
  SocketStatus Bind(void*, IInternetAddress*) override { return ENOSYS; }
  SocketStatus Listen(int) override { return ENOSYS; }
  void Accept(void*) override {}
  SocketStatus Shutdown(int) override { return 0; }
  SocketStatus SetInheritable(bool) override { return 0; }
  SocketStatus SetOption(int, const void*, socklen_t, int) override { return 0; }
  SocketStatus GetOption(int, void*, socklen_t*, int) override { return ENOSYS; }
  SocketStatus GetPeerAddress(IInternetAddress**) override { return ENOSYS; }
  SocketStatus GetLocalAddress(IInternetAddress**) override { return ENOSYS; }
  void WriteTo(void*, IInternetAddress*, IBuffer*) override {}
  void ReadFrom(void*, IBuffer*) override {}

 private:
  void CompleteRead(SocketStatus status, size_t size) {
    // Taken out before the call, because OnRead may open the next read, which stores its buffer in
    // the same member.
    const auto buffer = std::move(buffer_);
    const auto sink = sink_;
    if (!buffer || !sink) return;
    buffer->SetDataLength(size);
    sink->OnRead(nullptr, status, buffer.Get());
  }

  VUnknownPointer<ISocketSink> sink_;
  VUnknownPointer<IBuffer> buffer_;  // of the open read
};
