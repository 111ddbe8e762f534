#pragma once

#include <functional>

#include "Library/VUtils/net/IHostnameResolver.h"
#include "Library/VUtils/net/IInternetAddress.h"
#include "Library/VUtils/objects/IBuffer.h"

// Outcomes of socket operations: 0, an errno, or a message identifier.
using SocketStatus = uint32_t;

class ISocket;

// Receives the completions of a socket's requests, each with the context of its request.
class ISocketSink : public IUnknown {
 public:
  static constexpr InterfaceId kInterfaceId = {1};
  // Status 0 with an empty buffer is the end of the stream.
  virtual void OnRead(void* context, SocketStatus status, IBuffer* buffer) = 0;
  virtual void OnWrite(void* context, SocketStatus status, IBuffer* buffer, uint64_t bytes) = 0;
  virtual void OnConnect(void* context, SocketStatus status) = 0;
};

// A sink that also receives datagrams with their sender. Sockets find it with QueryInterface.
class IReadFromSocketSink : public ISocketSink {
 public:
  static constexpr InterfaceId kInterfaceId = {2};
  virtual void OnReadFrom(void* context, SocketStatus status, IBuffer* buffer,
                          IInternetAddress* from) = 0;
};

// A sink that receives the result of Bind, which then answers msg::IoPending. Sockets find it
// with QueryInterface.
class IBindSocketSink : public IUnknown {
 public:
  static constexpr InterfaceId kInterfaceId = {3};
  virtual void OnBind(void* context, SocketStatus status) = 0;
};

class IListenSocketSink : public IUnknown {
 public:
  static constexpr InterfaceId kInterfaceId = {4};
  // The pointers are borrowed: add a reference to keep one.
  virtual void OnAccept(void* context, SocketStatus status, ISocket* socket,
                        IInternetAddress* local, IInternetAddress* peer) = 0;
};

// An asynchronous socket. Every implementation (plain, throttled, TLS, proxy) keeps this contract:
//
// - Every Read, Write, Connect and Accept completes exactly once, by a call of the sink with the
//   request's context. Reads complete in the order of their requests, and so do writes. The socket
//   holds a reference to the buffer until then.
// - Read stores at most GetCapacity() bytes at GetData() and then calls SetDataLength with their
//   count, which is 0 at the end of the stream and on failure. It ignores the length that the
//   buffer had and never calls Append: the SSH transport's buffer starts at full length and can't
//   grow.
// - Write sends the first GetDataLength() bytes, all of them unless it fails, and leaves the buffer
//   unchanged.
// - A sink may make requests, close the socket and release it from inside a callback.
// - Close completes pending reads, writes and accepts with msg::SocketClosed, and a pending
//   connect with msg::OperationAborted.
// - Close drops the socket's reference to the sink, so a closed socket that the sink still holds is
//   no reference cycle.
// - A request made after Close fails with msg::SocketClosed in a later turn of the event loop.
//   Only the sink, or an object that it owns, may make one: nothing else keeps the sink alive.
class ISocket : public IUnknown {
 public:
  virtual void Read(void* context, IBuffer* buffer) = 0;
  virtual void Write(void* context, IBuffer* buffer) = 0;
  virtual void Close() = 0;
  virtual void SetSink(ISocketSink* sink) = 0;
  virtual void SetListenSink(IListenSocketSink* sink) = 0;
  virtual SocketStatus Create(IInternetAddress* address) = 0;
  virtual SocketStatus Bind(void* context, IInternetAddress* address) = 0;
  virtual SocketStatus Listen(int backlog) = 0;
  virtual void Accept(void* context) = 0;
  virtual void Connect(void* context, IInternetAddress* address) = 0;
  // Both also take a numeric address; ConnectToHost may need a Create before it then, ConnectByName
  // never does. The observer, which may be null, gets the outcome of the name's look-up.
  virtual void ConnectToHost(void* context, const char* host, uint16_t port,
                             IHostnameResolverSink* observer) = 0;
  virtual void ConnectByName(void* context, const char* host, uint16_t port,
                             IHostnameResolverSink* observer) = 0;
  virtual SocketStatus Shutdown(int how) = 0;
  virtual SocketStatus SetInheritable(bool inheritable) = 0;  // no program calls this yet
  virtual SocketStatus SetOption(int option, const void* value, socklen_t length, int level) = 0;
  virtual SocketStatus GetOption(int option, void* value, socklen_t* length, int level) = 0;
  virtual SocketStatus GetPeerAddress(IInternetAddress** out) = 0;
  virtual SocketStatus GetLocalAddress(IInternetAddress** out) = 0;
  virtual void WriteTo(void* context, IInternetAddress* to, IBuffer* buffer) = 0;
  virtual void ReadFrom(void* context, IBuffer* buffer) = 0;
};

using SocketPointer = VUnknownPointer<ISocket>;
using SocketFactory = std::function<SocketPointer()>;
