/*
 * Turns what OpenSSL tells about ciphers into names, bit counts and a protocol mask. Description
 * cuts single values out of OpenSSL's one-line cipher text. DescribeCurrentCipher applies it to
 * the cipher in use, and DescribeProtocolSupport to the whole list of a session, which it combines
 * with the disabling options to find the protocols.
 */
#include "OpenSSL/CipherDescription.h"

#include <algorithm>
#include <cstring>

#include "Library/VUtils/messages/PlatformMessages.h"
#include "Library/VUtils/text/Tokenize.h"
#include "OpenSSL/ProtocolVersions.h"
#include "OpenSSL/TlsMessages.h"

using OpenSSL::kProtocolVersions;

namespace {

// A cipher suite in OpenSSL's words: «AES256-SHA SSLv3 Kx=RSA Au=RSA Enc=AES(256) Mac=SHA1».
class Description {
 public:
  explicit Description(const SSL_CIPHER* cipher) : name_(SSL_CIPHER_get_name(cipher)) {
    // An empty text stands for a failure, which IsEmpty then reports.
    if (!SSL_CIPHER_description(cipher, text_, sizeof text_)) text_[0] = '\0';
  }

  bool IsEmpty() const { return text_[0] == '\0'; }
  VUnicodeString GetKeyExchange() const { return GetValue("Kx="); }
  VUnicodeString GetCipher() const {
    const VUnicodeString cipher = GetValue("Enc=");
    // Without an "Enc=" value the name of the whole suite serves instead.
    return cipher.IsEmpty() ? VUnicodeString(name_.data(), name_.size()) : cipher;
  }
  VUnicodeString GetMac() const {
    const VUnicodeString mac = GetValue("Mac=");
    if (mac.IsEmpty() || mac == L"AEAD") return mac;
    // The hash is the last part of the suite's name: ECDHE-RSA-AES128-SHA256 gives SHA256. In a
    // name without a separator, npos + 1 wraps to 0 and the whole name is taken.
    const std::string_view last = name_.substr(name_.find_last_of("-_") + 1);
    return last == "SHA" ? L"SHA1" : VUnicodeString(last.data(), last.size());
  }

 private:
  // The value runs from behind the key to the next blank or line end: "Enc=" finds AES(256) in the
  // sample above. A missing key gives an empty text.
  VUnicodeString GetValue(const char* key) const {
    const char* value = strstr(text_, key);
    if (!value) return {};
    value += strlen(key);
    return VUnicodeString(value, strcspn(value, " \n"));
  }

  const std::string_view name_;
  char text_[512];
};

uint32_t GetMacBits(const VUnicodeString& mac) {
  constexpr std::pair<const wchar_t*, uint32_t> kBits[] = {{L"MD5", 128},    {L"SHA1", 160},
                                                           {L"SHA224", 224}, {L"SHA256", 256},
                                                           {L"SHA384", 384}, {L"SHA512", 512}};
  for (const auto& [name, bits] : kBits) {
    if (mac == name) return bits;
  }
  return 0;
}

}  // namespace

// Names follow the order of kProtocolVersions, and bits without an entry there are left out.
VUnicodeString FormatProtocolMask(uint32_t mask) {
  VArray<VUnicodeString> names;
  for (const auto& version : kProtocolVersions) {
    if (mask & version.flag) names.Add(VUnicodeString(version.name));
  }
  return VJoinStrings(names, L",");
}

VReportMessageParams OpenSSL::DescribeCurrentCipher(const SSL* ssl, CipherInfo& info) {
  const SSL_CIPHER* cipher = SSL_get_current_cipher(ssl);
  if (!cipher) return VReportMessageParams(msg::SslNoCurrentCipher);
  const Description description(cipher);
  if (description.IsEmpty()) {
    VReportMessageParams error(msg::SslCipherNotDescribed);
    error.AddMessageInsert(msg::CauseUnknown);
    return error;
  }
  // Nothing is written to `info` before both checks have passed, so a failure leaves it unchanged.
  info.protocol = SSL_get_version(ssl);
  info.cipher = description.GetCipher();
  info.cipherBits = SSL_CIPHER_get_bits(cipher, nullptr);
  info.mac = description.GetMac();
  info.macBits = GetMacBits(info.mac);
  info.keyExchange = description.GetKeyExchange();
  // The server's certificate in either role: its own on a server, the peer's on a client. Neither
  // call adds a reference, so nothing is freed here. The bits below are those of this
  // certificate's key, even if the key exchange used an ephemeral one.
  const X509* server =
      SSL_is_server(ssl) ? SSL_get_certificate(ssl) : SSL_get0_peer_certificate(ssl);
  info.keyExchangeBits = server ? EVP_PKEY_get_bits(X509_get0_pubkey(server)) : 0;
  return VReportMessageParams();
}

VReportMessageParams OpenSSL::DescribeProtocolSupport(const SSL* ssl, ProtocolSupport& support) {
  support = {};
  const STACK_OF(SSL_CIPHER)* ciphers = SSL_get_ciphers(ssl);
  VArray<VUnicodeString> algorithms;
  uint32_t withCiphers = 0;  // the protocols that introduced one of them
  for (int i = 0; i < sk_SSL_CIPHER_num(ciphers); ++i) {
    const SSL_CIPHER* cipher = sk_SSL_CIPHER_value(ciphers, i);
    for (const auto& version : kProtocolVersions) {
      if (strcmp(version.name, SSL_CIPHER_get_version(cipher)) == 0) withCiphers |= version.flag;
    }
    const Description description(cipher);
    for (const VUnicodeString& name : {description.GetCipher(), description.GetMac()}) {
      if (std::ranges::count(algorithms, name) == 0) algorithms.Add(name);
    }
    const uint32_t bits = SSL_CIPHER_get_bits(cipher, nullptr);
    // The first cipher sets the minimum, since the initial 0 would win every comparison. Ciphers
    // of 256 and 128 bits give 256, then 128.
    support.minBits = i == 0 ? bits : std::min(support.minBits, bits);
    support.maxBits = std::max(support.maxBits, bits);
  }

  bool hasCiphers = false;  // a protocol also has the ciphers of older ones
  for (const auto& version : kProtocolVersions) {
    // Relies on kProtocolVersions running from old to new, as the flag stays set once a protocol
    // has brought in a cipher. A protocol without new ciphers thus still counts, unless its option
    // disables it.
    hasCiphers |= (withCiphers & version.flag) != 0;
    if (hasCiphers && !(SSL_get_options(ssl) & version.disablingOption)) {
      support.mask |= version.flag;
    }
  }
  support.protocols = FormatProtocolMask(support.mask);
  support.algorithms = VJoinStrings(algorithms, L",");
  // `support` is already filled in here, so a caller also has the partial result beside the
  // message.
  if (support.protocols.IsEmpty()) return VReportMessageParams(msg::SslNoProtocol);
  return VReportMessageParams(support.algorithms.IsEmpty() ? msg::SslNoCipherAlgorithms : 0);
}
