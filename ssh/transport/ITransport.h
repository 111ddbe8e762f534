#pragma once

#include <functional>

#include "Library/VUtils/net/ISocket.h"
#include "Library/VUtils/system/VTime.h"
#include "ssh/packet/IRemoteCapabilities.h"
#include "ssh/transport/ITransportConfig.h"
#include "ssh/transport/ITransportSink.h"

class IWrapperSocket;

namespace SSH2 {

class IPacketPump;
class Service;
using ServiceFactory = std::function<VUnknownPointer<Service>(IPacketPump& pump)>;

}  // namespace SSH2

namespace SSH {

// One SSH connection, as its owner sees it; SSH-1 and SSH-2 alike.
class ITransport : public IUnknown {
 public:
  virtual bool IsServer() const = 0;
  // Only ask for the peer's algorithm lists, then close.
  virtual void SetProbeOnly(bool on) = 0;  // no program calls this yet
  // A server is given the accepted socket, a client one that it connects itself.
  virtual void Start(ISocket* socket, SSH2::ITransportSink* sink,
                     SSH2::ITransportConfig* config) = 0;
  // Waits for a busy service, unless forced.
  virtual void Close(bool force) = 0;
  virtual void SendIgnore(size_t size) = 0;
  // No program calls this yet.
  virtual void SendDebug(bool alwaysDisplay, const wchar_t* message, const char* language) = 0;

  // True once the peer's host name was looked up; `name` is empty if it has none. Otherwise `sink`
  // is called later.
  virtual bool GetRemoteFQDN(IHostnameResolverSink* sink, void* context, VString& name) = 0;
  virtual SocketStatus GetRemoteAddress(IInternetAddress** out) = 0;
  virtual SocketStatus GetLocalAddress(IInternetAddress** out) = 0;
  virtual uint64_t GetBytesSent() const = 0;
  virtual uint64_t GetBytesReceived() const = 0;
  virtual bool GetCiphers(VString* send, VString* receive) const = 0;
  virtual bool GetRemoteIdentification(VString& out) const = 0;
  // No program calls this yet.
  virtual bool GetRemoteSoftware(VString& name, VString& version) const = 0;
  virtual bool GetServerSigAlgs(VString& out) const = 0;
  virtual void SetIdentification(const char* text) = 0;
  // The object that a client asks for passwords and about host keys.
  virtual void SetClientObject(IUnknown* object) = 0;

  // Call before Start. Each returns the value that is used, after clamping.
  virtual size_t SetWriteBufferSize(size_t bytes) = 0;
  virtual unsigned SetWriteBufferCount(unsigned count) = 0;
  virtual size_t SetReadBufferSize(size_t bytes) = 0;
  virtual unsigned SetReadBufferCount(unsigned count) = 0;

  // Call after Start: wraps the connection's socket.
  virtual void WrapSocket(IWrapperSocket* wrapper) = 0;
};

}  // namespace SSH

namespace SSH2 {

class ITransport : public SSH::ITransport {
 public:
  virtual bool GetPeerKexAlgorithms(VString& out) const = 0;
  virtual bool GetPeerHostKeyAlgorithms(VString& out) const = 0;
  virtual bool GetPeerCiphers(VString* send, VString* receive) const = 0;
  virtual bool GetPeerMacs(VString* send, VString* receive) const = 0;
  virtual bool GetPeerCompressions(VString* send, VString* receive) const = 0;
  virtual bool GetKexMethod(VString& out) const = 0;
  virtual bool GetHostKeyAlgorithm(VString& out) const = 0;
  virtual bool GetMacs(VString* send, VString* receive) const = 0;
  virtual bool GetCompressions(VString* send, VString* receive) const = 0;
  virtual void Rekey() = 0;
  virtual void SendRequestSuccess() = 0;  // no program calls this yet
  virtual void SendRequestFailure() = 0;  // no program calls this yet
  virtual uint64_t GetIdleSeconds() const = 0;
  // The finished GSSAPI context of the key exchange, or null.
  virtual IUnknown* GetKexGssapiContext() const = 0;
  // A service of this transport alone; the first one hides all process-wide services.
  virtual void RegisterService(const char* name, ServiceFactory factory) = 0;
  virtual IPacketPump& GetPacketPump() = 0;
};

using TransportPointer = VUnknownPointer<ITransport>;

// `loopCheck` refuses a peer that turns out to be this very server.
TransportPointer CreateServerTransport(bool loopCheck);
TransportPointer CreateClientTransport();

}  // namespace SSH2
