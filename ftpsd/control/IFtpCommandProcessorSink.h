#pragma once

#include "Library/VUtils/net/IWrapperSocket.h"
#include "OpenSSL/ISocketCredentials.h"
#include "OpenSSL/ISslSocket.h"

class VirtualFileSystem;

enum class EncryptionLevel { None, Login, All };  // what must be protected
enum class ClientCertificateMode { None, Requested, Required };

// The settings of a listen address. A session keeps those that held when it began.
struct FtpsListenSocketInfo {
  bool isImplicit = false;  // TLS begins with the connection, not with AUTH
  EncryptionLevel encryption = EncryptionLevel::All;
  ClientCertificateMode clientCertificates = ClientCertificateMode::None;
  CertificatePointer certificate;  // null: TLS can't begin
  uint32_t tlsVersions = 0;

  uint32_t GetControlTlsFlags() const {
    const bool asks = clientCertificates != ClientCertificateMode::None;
    return GetTlsFlags() | (asks ? tls_flag::kRequestClientCertificate : 0);
  }
  // Data connections get no session tickets. A client that only uploads would never read them, and
  // its close would then reset the connection.
  uint32_t GetDataTlsFlags() const { return GetTlsFlags() | tls_flag::kNoSessionTickets; }

 private:
  // An attacker in the network could redirect browsers here from a web site with this certificate.
  uint32_t GetTlsFlags() const { return tlsVersions | tls_flag::kRefuseHttp; }
};

// What the protocol needs of its session, beyond what IClientSession has.
class IFtpCommandProcessorSink {
 public:
  // Both end with a call of the processor's OnLoggedIn or OnLoginRefused, or close the connection.
  virtual void Login(const VUnicodeString& user, const VString& password) = 0;
  virtual void LoginWithCertificate(const VUnicodeString& user,
                                    const PeerCertificateStatus& certificate) = 0;
  // Counts the refusal, unless the server was at fault (LoginResult::CountsAsFailure). Returns true
  // if the client can't try again.
  virtual bool OnLoginFailed() = 0;
  virtual void Logout() = 0;
  // Null unless a user is logged in.
  virtual VirtualFileSystem* GetVirtualFileSystem() const = 0;

  virtual VUnknownPointer<IWrapperSocket> CreateThrottle() = 0;  // null without a limit
  virtual void ReportTlsNegotiation(ISslSocket& socket) = 0;
  virtual void OnCommandProcessorClosed(uint32_t error) = 0;  // once; 0 for a normal end

 protected:
  ~IFtpCommandProcessorSink() = default;
};
