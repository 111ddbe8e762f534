/*
 * Turns constant rows, listed in order of preference, into the algorithm tables of SSH-1 and
 * SSH-2. SSH-2 takes its ciphers and MACs from the registries that also create them, so its rows
 * here cover the other kinds. Each set is built on first use and then shared by all callers. The
 * SSH-1 set is constant, while the SSH-2 set can be given more key exchanges, restricted in its
 * user keys and rebuilt. These changes happen in place and without a lock, so no other thread may
 * be reading the tables meanwhile.
 */
#include "ssh/algorithms/AlgorithmTables.h"

#include <span>

#include "ssh/algorithms/AlgorithmRegistries.h"

namespace {

using enum SSH::Use;
using Row = SSH::AlgorithmRow;

// A row without a second string is displayed under its wire name. Group 1 stays enabled but isn't
// recommended, as Allowed clears only that flag.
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

constexpr Row kCompressions[] = {
    {"zlib@openssh.com"},
    {"zlib"},
    {"none", "None"},
};

// Disabled rows still become entries, so "hostbased" can be looked up and displayed although its
// isEnabled is false.
constexpr Row kAuthMethods[] = {
    {"publickey", "PublicKey"},
    {"keyboard-interactive", "Keyboard Interactive"},
    {"password", "Password"},
    {"gssapi", "GSSAPI"},
    {"hostbased", "rhosts RSA", Disabled},
};

// Shared by both protocol versions.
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
  // Rows that leave this out, which are the certificates, "null" and "pgp", reach only the two
  // client tables.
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
// The reverse of the SSH-2 order: no compression is preferred to zlib here.
constexpr Row kSSH1Compressions[] = {{"none", "None"}, {"zlib"}};
constexpr Row kSSH1AuthMethods[] = {
    {"password", "Password"},
    {"publickey", "RSA"},
    {"tis-firewall", "TIS"},
    {"gssapi", "GSSAPI", Disabled},
    {"hostbased", "rhosts RSA", Disabled},
};
// Serves as all four key tables of SSH-1.
constexpr Row kSSH1HostKeys[] = {{"ssh-rsa", "RSA"}};

SSH::AlgorithmTable MakeTable(std::span<const Row> rows) {
  SSH::AlgorithmTable table;
  for (const Row& row : rows) table.push_back(MakeEntry(row));
  return table;
}

enum class HostKeys { All, Plain };

// Filtering keeps the order of kHostKeys, so the Plain table begins with rsa-sha2-512,
// rsa-sha2-256 and ecdsa-sha2-nistp256.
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
      .cipher = SSH2::ListCiphers(),
      .mac = SSH2::ListMacs(),
      .compression = MakeTable(kCompressions),
      .authMethod = MakeTable(kAuthMethods),
      .hash = MakeTable(kHashes),
      .serverHostKey = MakeHostKeyTable(HostKeys::Plain),
      .serverUserKey = MakeHostKeyTable(HostKeys::Plain),
      .clientUserKey = MakeHostKeyTable(HostKeys::All),
      .clientHostKey = MakeHostKeyTable(HostKeys::All),
  };
}

// The one modifiable copy. As a local static it is built by the first call, so it is ready even
// for code that runs during the static initialization of another file.
SSH::AlgorithmTables& SSH2Tables() {
  static SSH::AlgorithmTables tables = MakeSSH2Tables();
  return tables;
}

}  // namespace

// Splits the use into two flags: Recommended sets both, Allowed only isEnabled, Disabled neither.
// isGssapi keeps its default of false.
SSH::AlgorithmEntry SSH::MakeEntry(const AlgorithmRow& row) {
  return {row.name, row.display ? row.display : row.name, row.use != Disabled,
          row.use == Recommended};
}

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

// The flags are enabled, recommended and GSSAPI. Duplicates aren't looked for, so adding a name
// twice gives two entries.
void SSH2::AddKexAlgorithm(const char* name, const char* display) {
  SSH2Tables().kex.push_back({name, display, true, true, true});
}

// Sets the flag of each entry either way, so a second call replaces the first instead of narrowing
// it further. Names that the table lacks are ignored, and an empty array disables all user keys.
void SSH2::SetHostKeyAvailability(const VStringArray& names) {
  for (SSH::AlgorithmEntry& entry : SSH2Tables().serverUserKey) {
    entry.isEnabled = names.Find(VUnicodeString(entry.name).c_str()) != VStringArray::npos;
  }
}

// Assigns to the same object, so a reference from GetAlgorithmTables stays valid and shows the new
// tables. References to single entries don't survive this.
void SSH2::ResetAlgorithmTables() {
  SSH2Tables() = MakeSSH2Tables();
}
