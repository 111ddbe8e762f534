#pragma once

#include "Library/VUtils/net/ISocket.h"
#include "Library/VUtils/reports/VReportMessageParams.h"

// The option word of a TLS socket. The protocol bits are those of "Enabled TLS Versions".
namespace tls_flag {
inline constexpr uint32_t kVerifyNone = 0x1;  // a client accepts any certificate unchecked
// A server asks for a certificate and accepts any; GetPeerCertificateStatus has the verdict.
inline constexpr uint32_t kRequestClientCertificate = 0x2;
inline constexpr uint32_t kProtocolSsl3 = 0x10;
inline constexpr uint32_t kProtocolTls10 = 0x20;
inline constexpr uint32_t kProtocolTls11 = 0x40;
inline constexpr uint32_t kProtocolTls12 = 0x80;
inline constexpr uint32_t kProtocolTls13 = 0x100;
// A client accepts any certificate; GetPeerCertificateStatus has the verdict.
inline constexpr uint32_t kVerifyReportOnly = 0x1000;
// For a server whose client may never read: if the client closed with a TLS 1.3 session ticket
// unread, its system would reset the connection, and the end of what it sent would be lost.
inline constexpr uint32_t kNoSessionTickets = 0x2000;
// For a server of another protocol, if web sites use the same certificate: an attacker in the
// network could redirect a browser here, and read or answer its requests by way of this server.
inline constexpr uint32_t kRefuseHttp = 0x4000;
}  // namespace tls_flag

// The bits of ShutdownSsl.
namespace tls_shutdown {
inline constexpr uint32_t kSendAlert = 0x1;
inline constexpr uint32_t kDropRecords = 0x2;  // those that the peer still sends
}  // namespace tls_shutdown

// What the owner of a TLS socket hears of the TLS layer itself.
class ISslSocketSink : public IUnknown {
 public:
  virtual void OnSslShutdown(void* context, SocketStatus status) = 0;  // ShutdownSsl has completed
  virtual void OnCloseNotify() = 0;  // every close alert of the peer
  virtual void OnTrace(const IReportMessageParams& /*message*/, int /*level*/) {}
  virtual void OnTraceData(const IReportMessageParams& /*message*/, int /*level*/,
                           const void* /*bytes*/, size_t /*length*/) {}
};

class ISocketCredentials;

// TLS over a connected socket, of which it becomes the sink. To its owner it is a socket like any
// other: SetSink, Negotiate, then reads and writes of plain text once OnConnect has told success.
//
// The peer's close alert ends what can be read, and so does a plain end of the stream between two
// records; writing may go on. Shutdown and Close send this side's alert first and give the peer two
// minutes to take it: Shutdown answers msg::IoPending and ends in IShutdownSocketSink::OnShutdown.
// A failed handshake closes the connection, unless there is a TLS sink: then the owner may still
// write, in clear, to a peer that spoke no TLS. Any other peer has been sent an alert.
class ISslSocket : public ISocket {
 public:
  virtual void Negotiate(void* context) = 0;  // ends in the sink's OnConnect
  virtual bool Renegotiate() = 0;             // no program calls this yet
  // Right before a server's write, which takes the ticket along. Does nothing before TLS 1.3.
  virtual void SendSessionTicket() = 0;
  // Ends TLS and keeps the connection, which carries clear text from then on.
  virtual void ShutdownSsl(void* context, uint32_t how) = 0;
  virtual void SetSslSink(ISslSocketSink* sink) = 0;
  virtual bool IsConfidential() const = 0;           // no program calls this yet
  virtual ISocketCredentials& GetCredentials() = 0;  // valid as long as the socket
};

using SslSocketPointer = VUnknownPointer<ISslSocket>;
