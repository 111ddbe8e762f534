#include "server/tls/ServerTls.h"

#include "OpenSSL/ISslSocket.h"
#include "OpenSSL/TlsMessages.h"
#include "server/interfaces/SessionLog.h"
#include "server/tls/ServerTlsMessages.h"

void CarryTlsMessages() {
  CarryMessages({kTlsMessages, kServerTlsMessages});
}

bool LoadListenCertificate(const ListenAddress& address, uint32_t failureMessage,
                           CertificatePointer& certificate) {
  certificate.Release();
  if (address.certificatePath.IsEmpty()) {
    Report(topic::kWarning, msg::ListenCertificateMissing, address.address);
    return true;
  }
  VReportMessageParams result, warning;
  certificate = LoadCertificateFromFile(address.certificatePath, /*password=*/L"", result, warning);
  if (result.GetMessageId() != 0)
    ReportMessage(certificate ? topic::kInformation : topic::kError, result);
  if (warning.GetMessageId() != 0) ReportMessage(topic::kWarning, warning);
  if (certificate) return true;
  Report(topic::kError, failureMessage, address.address, address.certificatePath);
  return false;
}

uint32_t GetEnabledTlsVersions() {
  uint32_t versions = kDefaultTlsVersions;
  GetServerConfig()->EnabledTLSVersions.GetVersionMask(versions);
  return versions;
}

// The LogForSession that takes an identifier would insert the session's number as %1, which the
// texts of this room don't have.
template <class... Texts>
static void Log(const IClientSession& session, int32_t topic, uint32_t id, const Texts&... texts) {
  VReportMessageParams message(id);
  (message.AddInsert(texts), ...);
  LogForSession(session, topic, message);
}

static void LogNegotiated(const IClientSession& session, const CipherInfo& info) {
  using std::to_string;
  Log(session, topic::kDebug, msg::TlsProtocolNegotiated, info.protocol);
  Log(session, topic::kDebug, msg::TlsCipherNegotiated, info.cipher, to_string(info.cipherBits));
  if (info.macBits != 0) {
    Log(session, topic::kDebug, msg::TlsHashNegotiatedWithStrength, info.mac,
        to_string(info.macBits));
  } else {
    Log(session, topic::kDebug, msg::TlsHashNegotiated, info.mac);
  }
  Log(session, topic::kDebug, msg::TlsKeyExchangeNegotiated, info.keyExchange,
      to_string(info.keyExchangeBits));
}

void LogTlsNegotiation(const IClientSession& session, ISocketCredentials& credentials,
                       uint32_t enabledVersions) {
  if (!session.GetConfig()->LogTopicDebug && !GetServerConfig()->LogTopicDebug) return;
  const auto fail = [&](uint32_t id) {
    Log(session, topic::kError, id, credentials.GetLastError().GetSingleLineTextTrimmed());
  };
  ProtocolSupport available;
  if (!credentials.GetProtocolSupport(available)) return fail(msg::TlsAvailableUnknown);
  Log(session, topic::kDebug, msg::TlsProtocolsAvailable, available.protocols);
  constexpr uint32_t kProtocols = tls_flag::kProtocolSsl3 | kTls10 | kTls11 | kTls12 | kTls13;
  if (const uint32_t missing = enabledVersions & kProtocols & ~available.mask) {
    Log(session, topic::kDebug, msg::TlsProtocolsMissing, FormatProtocolMask(missing));
  }
  Log(session, topic::kDebug, msg::TlsAlgorithmsAvailable, available.algorithms,
      std::to_string(available.minBits), std::to_string(available.maxBits));

  CipherInfo negotiated;
  if (!credentials.GetCipherInfo(negotiated)) return fail(msg::TlsNegotiatedUnknown);
  LogNegotiated(session, negotiated);
}
