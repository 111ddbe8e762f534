#pragma once

#include <functional>

#include "Library/VUtils/net/IHostnameResolver.h"
#include "Library/VUtils/net/IInternetAddress.h"
#include "Library/VUtils/objects/IBuffer.h"

// Outcomes of socket operations: 0, an errno, or a message identifier.
using SocketStatus = uint32_t;

class ISocket;

// Where the outcomes of a socket's requests arrive, each with the context of its request.
class ISocketSink : public IUnknown {
 public:
  static constexpr InterfaceId kInterfaceId = {1};
  // Status 0 with an empty buffer is the end of the stream.
  virtual void OnRead(void* context, SocketStatus status, IBuffer* buffer) = 0;
  virtual void OnWrite(void* context, SocketStatus status, IBuffer* buffer, uint64_t bytes) = 0;
  virtual void OnReadOob(void* context, SocketStatus status, IBuffer* buffer) = 0;
  virtual void OnWriteOob(void* context, SocketStatus status, IBuffer* buffer, uint64_t bytes) = 0;
  virtual void OnConnect(void* context, SocketStatus status) = 0;
};

// A sink that also receives datagrams with their sender (asked for with QueryInterface).
class IReadFromSocketSink : public ISocketSink {
 public:
  static constexpr InterfaceId kInterfaceId = {2};
  virtual void OnReadFrom(void* context, SocketStatus status, IBuffer* buffer,
                          IInternetAddress* from) = 0;
};

// A sink that hears the result of Bind (asked for with QueryInterface).
class IBindSocketSink : public IUnknown {
 public:
  static constexpr InterfaceId kInterfaceId = {3};
  virtual void OnBind(void* context, SocketStatus status) = 0;
};

class IListenSocketSink : public IUnknown {
 public:
  static constexpr InterfaceId kInterfaceId = {4};
  // Takes its own references to what it keeps.
  virtual void OnAccept(void* context, SocketStatus status, ISocket* socket,
                        IInternetAddress* local, IInternetAddress* peer) = 0;
};

// An asynchronous socket. Requests are queued and complete through the sink, with the context that
// came with them; Close completes those that are left with msg::NetworkNameGone.
class ISocket : public IUnknown {
 public:
  virtual void Read(void* context, IBuffer* buffer) = 0;  // fills up to the buffer's capacity
  virtual void Write(void* context, IBuffer* buffer) = 0;
  virtual void Close() = 0;
  virtual void SetSink(ISocketSink* sink) = 0;
  virtual void SetListenSink(IListenSocketSink* sink) = 0;
  virtual SocketStatus Create(IInternetAddress* address) = 0;
  virtual SocketStatus Bind(void* context, IInternetAddress* address) = 0;
  virtual SocketStatus Listen(int backlog) = 0;
  virtual void Accept(void* context) = 0;
  virtual void Connect(void* context, IInternetAddress* address) = 0;
  virtual void ConnectToHost(void* context, const char* host, uint16_t port,
                             IHostnameResolverSink* observer) = 0;
  virtual void ConnectByName(void* context, const char* host, uint16_t port,
                             IHostnameResolverSink* observer) = 0;
  virtual SocketStatus Shutdown(int how) = 0;
  virtual SocketStatus SetInheritable(bool inheritable) = 0;
  virtual SocketStatus SetOption(int option, const void* value, socklen_t length, int level) = 0;
  virtual SocketStatus GetOption(int option, void* value, socklen_t* length, int level) = 0;
  virtual SocketStatus GetPeerAddress(IInternetAddress** out) = 0;
  virtual SocketStatus GetLocalAddress(IInternetAddress** out) = 0;
  virtual void ReadOob(void* context, IBuffer* buffer) = 0;
  virtual void WriteOob(void* context, IBuffer* buffer) = 0;
  virtual void WriteTo(void* context, IInternetAddress* to, IBuffer* buffer) = 0;
  virtual void ReadFrom(void* context, IBuffer* buffer) = 0;
};

using SocketPointer = VUnknownPointer<ISocket>;
using SocketFactory = std::function<SocketPointer()>;
