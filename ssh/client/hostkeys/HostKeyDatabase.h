#pragma once

#include <vector>

#include "ssh/client/hostkeys/HostKeyEntry.h"
#include "ssh/keys/PublicKey.h"

namespace SSH2 {

// The host keys and certificate authorities that a client trusts: a folder with an index,
// HostKeyDB.txt, and a public-key file for each of its lines. Every look-up reads the index anew.
//
// The index is replaced as a whole, so that other processes can read it meanwhile. What fails says
// why in GetLastError.
class HostKeyDatabase {
 public:
  using Entries = std::vector<HostKeyEntry>;
  struct Fingerprints {
    VString sha1, md5, sha256, sha256Base64;
  };

  // The folder is a file-name template. It is created, with mode 0700, on first use.
  explicit HostKeyDatabase(const VUnicodeString& folder);

  const VUnicodeString& GetFolder() const { return folder_; }
  const VReportMessageParams& GetLastError() const { return lastError_; }

  // Entries whose key file is gone are left out.
  Entries Find(HostKeyKind kind, const KnownHost& host);
  Entries ListAllEntries();

  bool EntryHasKey(const HostKeyEntry& entry, const PublicKey& key);   // its file may have several
  std::unique_ptr<PublicKey> LoadEntryKey(const HostKeyEntry& entry);  // the first of them
  // No program calls this yet.
  bool GetEntryFingerprints(const HostKeyEntry& entry, Fingerprints& out);
  // No program calls this yet.
  bool ReadEntryKeyFile(const HostKeyEntry& entry, VString& contents);
  // Copies the key file into a folder. 0 or an errno. No program calls this yet.
  int ExportEntryKeyFile(const HostKeyEntry& entry, const wchar_t* folder, bool overwrite);

  bool AddEntry(const PublicKey& key, HostKeyKind kind, const KnownHost& host);
  // No program calls this yet.
  bool AddCertificateAuthority(const PublicKey& key, const VString& pattern);  // «*.domain»
  bool SaveEntryKey(const HostKeyEntry& entry, const PublicKey& key);
  // No program calls this yet.
  bool RemoveEntry(const HostKeyEntry& entry);  // and its key file, unless another line names it

 private:
  struct Index {
    std::vector<VUnicodeString> lines;
    const char* lineEnd = "\n";
  };

  VUnicodeString GetPath(std::wstring_view name) const;
  void CreateFolder() const;
  bool ReadIndex(Index& index);
  bool WriteIndex(const Index& index);
  bool ReserveKeyFile(HostKeyEntry& entry);
  bool Fail(uint32_t id, const VUnicodeString& path, const VReportMessageParams& cause);
  bool FailWithLastError(uint32_t id, const VUnicodeString& path);

  const VUnicodeString folder_;
  VReportMessageParams lastError_;
};

}  // namespace SSH2
