#include "ssh/algorithms/AlgorithmTables.h"

#include <span>

namespace {

enum class Use { Recommended, Allowed, Disabled };
using enum Use;

struct Row {
  const char* name;
  const char* display = nullptr;  // the same as the name
  Use use = Recommended;
};

constexpr Row kKex[] = {
    {"curve25519-sha256"},
    {"ecdh-sha2-nistp521"},
    {"ecdh-sha2-nistp384"},
    {"ecdh-sha2-nistp256"},
    {"diffie-hellman-group-exchange-sha256"},
    {"diffie-hellman-group18-sha512"},
    {"diffie-hellman-group17-sha512"},
    {"diffie-hellman-group16-sha512"},
    {"diffie-hellman-group15-sha512"},
    {"diffie-hellman-group14-sha256"},
    {"diffie-hellman-group14-sha1", "diffie-hellman-group14"},
    {"diffie-hellman-group-exchange-sha1", "diffie-hellman-group"},
    {"diffie-hellman-group1-sha1", "diffie-hellman", Allowed},
};

constexpr Row kCiphers[] = {
    {"aes256-gcm@openssh.com", "AES-256-GCM"},
    {"aes128-gcm@openssh.com", "AES-128-GCM"},
    {"chacha20-poly1305@openssh.com", "ChaCha20-Poly1305"},
    {"aes256-ctr", "AES-256-CTR"},
    {"aes192-ctr", "AES-192-CTR"},
    {"aes128-ctr", "AES-128-CTR"},
    {"aes256-cbc", "AES-256"},
    {"aes192-cbc", "AES-192"},
    {"aes128-cbc", "AES-128"},
    {"twofish-cbc", "Twofish"},
    {"3des-cbc", "3DES", Allowed},
    {"none", "None", Allowed},
    {"serpent256-cbc", "Serpent-256", Disabled},
    {"serpent192-cbc", "Serpent-192", Disabled},
    {"serpent128-cbc", "Serpent-128", Disabled},
    {"idea-cbc", "IDEA", Disabled},
    {"blowfish-cbc", "Blowfish", Disabled},
    {"arcfour", "RC4", Disabled},
};

constexpr Row kMacs[] = {
    {"umac-128-etm@openssh.com", "UMAC-128-EtM"},
    {"umac-64-etm@openssh.com", "UMAC-64-EtM"},
    {"hmac-sha2-512-etm@openssh.com", "SHA2-512-EtM"},
    {"hmac-sha2-256-etm@openssh.com", "SHA2-256-EtM"},
    {"hmac-sha1-etm@openssh.com", "SHA1-EtM"},
    {"umac-128@openssh.com", "UMAC-128"},
    {"umac-64@openssh.com", "UMAC-64"},
    {"hmac-sha2-512", "SHA2-512"},
    {"hmac-sha2-256", "SHA2-256"},
    {"hmac-sha1", "SHA1"},
    {"hmac-md5", "MD5", Allowed},
    {"hmac-sha1-96", "SHA1-96", Allowed},
    {"hmac-md5-96", "MD5-96", Allowed},
    {"none", "None", Allowed},
};

constexpr Row kCompressions[] = {
    {"zlib@openssh.com"},
    {"zlib"},
    {"none", "None"},
};

constexpr Row kAuthMethods[] = {
    {"publickey", "PublicKey"},
    {"keyboard-interactive", "Keyboard Interactive"},
    {"password", "Password"},
    {"gssapi", "GSSAPI"},
    {"hostbased", "rhosts RSA", Disabled},
};

constexpr Row kHashes[] = {
    {"sha1", "SHA-1"},
    {"sha224", "SHA-224"},
    {"sha256", "SHA-256"},
    {"sha384", "SHA-384"},
    {"sha512", "SHA-512"},
    {"md5", "MD5"},
    {"crc32", "CRC32", Disabled},
};

// Clients know all of them, servers only the plain keys.
constexpr struct HostKeyRow : Row {
  bool isPlain = false;
} kHostKeys[] = {
    {{"rsa-sha2-512-cert-v01@openssh.com", "RSA"}},
    {{"rsa-sha2-256-cert-v01@openssh.com", "RSA"}},
    {{"rsa-sha2-512", "RSA"}, true},
    {{"rsa-sha2-256", "RSA"}, true},
    {{"ecdsa-sha2-nistp256-cert-v01@openssh.com", "ECDSA"}},
    {{"ecdsa-sha2-nistp384-cert-v01@openssh.com", "ECDSA"}},
    {{"ecdsa-sha2-nistp521-cert-v01@openssh.com", "ECDSA"}},
    {{"ecdsa-sha2-nistp256", "ECDSA"}, true},
    {{"ecdsa-sha2-nistp384", "ECDSA"}, true},
    {{"ecdsa-sha2-nistp521", "ECDSA"}, true},
    {{"ssh-ed25519-cert-v01@openssh.com", "Ed25519"}},
    {{"ssh-ed25519", "Ed25519"}, true},
    {{"null", "By Kex"}},
    {{"ssh-rsa-cert-v01@openssh.com", "RSA"}},
    {{"ssh-rsa", "RSA"}, true},
    {{"ssh-dss-cert-v01@openssh.com", "DSA"}},
    {{"ssh-dss", "DSA"}, true},
    {{"pgp", "OpenPGP", Disabled}},
};

constexpr Row kSSH1Kex[] = {{"rsa-ssh1"}};
constexpr Row kSSH1Ciphers[] = {
    {"blowfish-cbc", "Blowfish"}, {"idea-cbc", "IDEA", Disabled},
    {"3des-cbc", "3DES"},         {"arcfour", "RC4"},
    {"des-cbc", "DES"},           {"none", "None"},
};
constexpr Row kSSH1Integrity[] = {{"crc32", "32-bit CRC"}};
constexpr Row kSSH1Compressions[] = {{"none", "None"}, {"zlib"}};
constexpr Row kSSH1AuthMethods[] = {
    {"password", "Password"},
    {"publickey", "RSA"},
    {"tis-firewall", "TIS"},
    {"gssapi", "GSSAPI", Disabled},
    {"hostbased", "rhosts RSA", Disabled},
};
constexpr Row kSSH1HostKeys[] = {{"ssh-rsa", "RSA"}};

SSH::AlgorithmEntry MakeEntry(const Row& row) {
  return {row.name, row.display ? row.display : row.name, row.use != Disabled,
          row.use == Recommended};
}

SSH::AlgorithmTable MakeTable(std::span<const Row> rows) {
  SSH::AlgorithmTable table;
  for (const Row& row : rows) table.push_back(MakeEntry(row));
  return table;
}

enum class HostKeys { All, Plain };

SSH::AlgorithmTable MakeHostKeyTable(HostKeys which) {
  SSH::AlgorithmTable table;
  for (const HostKeyRow& row : kHostKeys) {
    if (row.isPlain || which == HostKeys::All) table.push_back(MakeEntry(row));
  }
  return table;
}

SSH::AlgorithmTables MakeSSH2Tables() {
  return {
      .kex = MakeTable(kKex),
      .cipher = MakeTable(kCiphers),
      .mac = MakeTable(kMacs),
      .compression = MakeTable(kCompressions),
      .authMethod = MakeTable(kAuthMethods),
      .hash = MakeTable(kHashes),
      .serverHostKey = MakeHostKeyTable(HostKeys::Plain),
      .serverUserKey = MakeHostKeyTable(HostKeys::Plain),
      .clientUserKey = MakeHostKeyTable(HostKeys::All),
      .clientHostKey = MakeHostKeyTable(HostKeys::All),
  };
}

SSH::AlgorithmTables& SSH2Tables() {
  static SSH::AlgorithmTables tables = MakeSSH2Tables();
  return tables;
}

}  // namespace

const SSH::AlgorithmTables& SSH1::GetAlgorithmTables() {
  static const SSH::AlgorithmTables tables = {
      .kex = MakeTable(kSSH1Kex),
      .cipher = MakeTable(kSSH1Ciphers),
      .mac = MakeTable(kSSH1Integrity),
      .compression = MakeTable(kSSH1Compressions),
      .authMethod = MakeTable(kSSH1AuthMethods),
      .hash = MakeTable(kHashes),
      .serverHostKey = MakeTable(kSSH1HostKeys),
      .serverUserKey = MakeTable(kSSH1HostKeys),
      .clientUserKey = MakeTable(kSSH1HostKeys),
      .clientHostKey = MakeTable(kSSH1HostKeys),
  };
  return tables;
}

const SSH::AlgorithmTables& SSH2::GetAlgorithmTables() {
  return SSH2Tables();
}

void SSH2::AddKexAlgorithm(const char* name, const char* display) {
  SSH2Tables().kex.push_back({name, display, true, true, true});
}

void SSH2::SetHostKeyAvailability(const VStringArray& names) {
  for (SSH::AlgorithmEntry& entry : SSH2Tables().serverUserKey) {
    entry.isEnabled = names.Find(VUnicodeString(entry.name).c_str()) != VStringArray::npos;
  }
}

void SSH2::ResetAlgorithmTables() {
  SSH2Tables() = MakeSSH2Tables();
}
