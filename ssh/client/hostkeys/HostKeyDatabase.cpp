/*
 * Stores trusted keys as an index whose lines name public-key files in the same folder. Look-ups
 * pass through ListAllEntries, which parses the lines from ReadIndex, and Find then narrows the
 * result. Changes load all lines, edit them in memory and hand them to WriteIndex, which swaps in
 * a new file. Adding writes the key file before the index and removing deletes it after, so that a
 * failure halfway doesn't leave a line without its key.
 */
#include "ssh/client/hostkeys/HostKeyDatabase.h"

#include <unistd.h>

#include <algorithm>

#include "Library/VUtils/messages/LastError.h"
#include "Library/VUtils/messages/PlatformMessages.h"
#include "Library/VUtils/system/DirectoryTree.h"
#include "Library/VUtils/system/FileNameTemplate.h"
#include "Library/VUtils/system/FileOperations.h"
#include "Library/VUtils/system/Paths.h"
#include "Library/VUtils/system/VFileStatus.h"
#include "Library/VUtils/system/VTextFile.h"
#include "ssh/client/hostkeys/HostKeyMessages.h"
#include "ssh/keys/KeyFileAccess.h"
#include "ssh/keys/KeyFileMessages.h"
#include "ssh/keys/StandardKeyFile.h"
#include "ssh/packet/ControlCharacters.h"

namespace SSH2 {

static constexpr wchar_t kIndexName[] = L"HostKeyDB.txt";

HostKeyDatabase::HostKeyDatabase(const VUnicodeString& folder)
    : folder_(ExpandFileNameTemplate(folder, {.lenient = true})) {}

VUnicodeString HostKeyDatabase::GetPath(std::wstring_view name) const {
  return VCombinePath(folder_, name);
}

// Returns false in every case, so that callers can record an error and return in one expression.
bool HostKeyDatabase::Fail(uint32_t id, const VUnicodeString& path,
                           const VReportMessageParams& cause) {
  lastError_ = VReportMessageParams(id).With(path).With(cause.GetTextTrimmed());
  return false;
}

// Reads the platform's last error, so it must be called before anything else that could overwrite
// that value.
bool HostKeyDatabase::FailWithLastError(uint32_t id, const VUnicodeString& path) {
  return Fail(id, path, VReportMessageParams(VGetLastError()));
}

// ---- The index. ----

// A failure isn't reported here: opening a file in the missing folder will do it.
void HostKeyDatabase::CreateFolder() const {
  const VSecurityAttributes ownerOnly(0700);
  CreateDirectoryTree(folder_.c_str(), &ownerOnly);
}

// Finds the line end in use from the first 4096 bytes, so that WriteIndex can keep it. Text with
// both characters gives "\r\n", and an empty file "\n".
static const char* FindLineEnd(VFile& file) {
  char bytes[4096];
  size_t count = 0;
  file.ReadAt(bytes, sizeof bytes, 0, &count);
  const std::string_view start(bytes, count);
  if (start.find('\r') == start.npos) return "\n";
  return start.find('\n') == start.npos ? "\r" : "\r\n";
}

bool HostKeyDatabase::ReadIndex(Index& index) {
  lastError_.Reset(0);
  const VUnicodeString path = GetPath(kIndexName);
  VTextFile file;
  if (!file.Open(path.c_str(), kGenericRead, FileDisposition::OpenExisting)) {
    // A missing index counts as an empty one, which lets the first AddEntry succeed.
    return VGetLastError() == ENOENT || FailWithLastError(msg::HostKeyIndexNotOpened, path);
  }
  index.lineEnd = FindLineEnd(file);
  for (VUnicodeString line; file.ReadLine(line);) index.lines.push_back(line);
  // ReadLine also stops on a read error. Only the end of the file counts as success; otherwise
  // AddEntry or RemoveEntry would write back a shortened index and lose the remaining entries.
  return static_cast<uint32_t>(VGetLastError()) == msg::EndOfFile ||
         FailWithLastError(msg::HostKeyIndexNotOpened, path);
}

bool HostKeyDatabase::WriteIndex(const Index& index) {
  VUnicodeString text, temporary;
  for (const VUnicodeString& line : index.lines) {
    text += line;
    text.Append(index.lineEnd);
  }
  VTextFile file;
  file.SetEncoding(TextEncoding::UTF8);
  if (!file.CreateTempFile(folder_.c_str(), L"MVX", 0, &temporary)) {
    return FailWithLastError(msg::HostKeyIndexNotOpened, temporary);
  }
  const VUnicodeString path = GetPath(kIndexName);
  // The contents are flushed to disk and the file closed before it takes the index's name, so a
  // failed write leaves the old index in place.
  const bool isWritten = file.Write(text) && fsync(file.GetDescriptor()) == 0 && file.Close();
  if (isWritten && VMoveFile(temporary.c_str(), path.c_str())) return true;
  // Recorded before the temporary file is deleted, since the deletion may change the last error.
  FailWithLastError(msg::HostKeyIndexNotWritten, isWritten ? path : temporary);
  VDeleteFile(temporary.c_str());
  return false;
}

// ---- Looking up. ----

HostKeyDatabase::Entries HostKeyDatabase::ListAllEntries() {
  CreateFolder();
  Index index;
  // The result isn't tested: lines read before a failure are still listed, and the reason stays in
  // lastError_.
  ReadIndex(index);
  Entries entries;
  for (const VUnicodeString& line : index.lines) {
    const auto entry = HostKeyEntry::Parse(line);
    if (!entry || (entry->host.name.IsEmpty() && entry->host.address.IsEmpty())) continue;
    if (VFileStatus(GetPath(entry->keyFile).c_str()).Exists()) entries.push_back(*entry);
  }
  return entries;
}

HostKeyDatabase::Entries HostKeyDatabase::Find(HostKeyKind kind, const KnownHost& host) {
  // Addresses are compared as text, so the wanted host is first brought into the form that parsed
  // entries have.
  const KnownHost wanted = host.Normalised();
  Entries entries = ListAllEntries();
  std::erase_if(entries, [&](const HostKeyEntry& entry) { return !entry.Matches(kind, wanted); });
  return entries;
}

// ---- The keys of an entry. ----

bool HostKeyDatabase::EntryHasKey(const HostKeyEntry& entry, const PublicKey& key) {
  // False can mean that the key isn't there or that the file couldn't be read. The reset lets a
  // caller tell these apart by GetLastError.
  lastError_.Reset(0);
  const KeyStorePointer store = OpenKeyStore(GetPath(entry.keyFile).c_str(), lastError_);
  while (store && store->MoveNext()) {
    const auto stored = store->GetKey();
    if (!stored) {
      lastError_ = store->GetLastError();
      return false;
    }
    if (stored->Equals(key)) return true;
  }
  return false;
}

std::unique_ptr<PublicKey> HostKeyDatabase::LoadEntryKey(const HostKeyEntry& entry) {
  const VUnicodeString path = GetPath(entry.keyFile);
  VReportMessageParams error;
  const KeyStorePointer store = OpenKeyStore(path.c_str(), error);
  if (!store) {
    Fail(msg::PublicKeyStoreNotCreated, path, error);
    return nullptr;
  }
  auto key = store->MoveNext() ? store->GetKey() : nullptr;
  // A store that opens but holds no key is a failure too, so a null result covers both cases.
  if (!key) Fail(msg::PublicKeyNotCreated, path, store->GetLastError());
  return key;
}

bool HostKeyDatabase::GetEntryFingerprints(const HostKeyEntry& entry, Fingerprints& out) {
  using enum FingerprintType;
  using enum FingerprintEncoding;
  const auto key = LoadEntryKey(entry);
  if (!key) return false;
  // Filled by position, so the order must follow the members of Fingerprints: sha1, md5, sha256,
  // sha256Base64.
  out = {key->GetFingerprint(SHA1, Hexadecimal), key->GetFingerprint(MD5, Hexadecimal),
         key->GetFingerprint(SHA256, Hexadecimal), key->GetFingerprint(SHA256, Base64)};
  return true;
}

bool HostKeyDatabase::ReadEntryKeyFile(const HostKeyEntry& entry, VString& contents) {
  const VUnicodeString path = GetPath(entry.keyFile);
  VReportMessageParams error;
  return ReadKeyFile(path.c_str(), contents, error) ||
         Fail(msg::PublicKeyFileNotLoaded, path, error);
}

int HostKeyDatabase::ExportEntryKeyFile(const HostKeyEntry& entry, const wchar_t* folder,
                                        bool overwrite) {
  VFile file;
  const bool isCopied = file.LoadContents(GetPath(entry.keyFile).c_str()) &&
                        file.SaveAs(VCombinePath(folder, entry.keyFile).c_str(), overwrite);
  return isCopied ? 0 : VGetLastError();
}

bool HostKeyDatabase::SaveEntryKey(const HostKeyEntry& entry, const PublicKey& key) {
  const VUnicodeString path = GetPath(entry.keyFile);
  StandardKeyFile file(path.c_str());
  return file.SavePublicKey(key) || Fail(msg::PublicKeySaveFailed, path, file.GetLastError());
}

// ---- Adding and removing. ----

bool HostKeyDatabase::ReserveKeyFile(HostKeyEntry& entry) {
  // Claims a name by creating the file, which fails if it exists, so two processes can't both get
  // the same one. For a base of «alpha» the names tried are «alpha.pub», «alpha(0001).pub» and so
  // on, the tenth number being «alpha(000a).pub».
  const VUnicodeString base = entry.MakeBaseFileName();
  for (uint32_t number = 0;; ++number) {
    entry.keyFile.FormatMessage(number == 0 ? L"%1.pub" : L"%1(%2!04x!).pub", base, number);
    VFile file;
    if (file.Open(GetPath(entry.keyFile).c_str(), kGenericWrite, FileDisposition::CreateNew)) {
      return true;
    }
    // Only a name that is taken justifies another round; any other error would probably recur with
    // each number and keep the loop going.
    if (VGetLastError() != EEXIST) return FailWithLastError(msg::HostKeyIndexNotWritten, base);
  }
}

// A line end or a quote within the text would begin another line or field.
static bool FitsInIndex(const VString& text) {
  return std::ranges::none_of(std::wstring_view(VUnicodeString(text)),
                              [](wchar_t c) { return IsControl(c) || c == L'"'; });
}

bool HostKeyDatabase::AddEntry(const PublicKey& key, HostKeyKind kind, const KnownHost& host) {
  if (!FitsInIndex(host.name) || !FitsInIndex(host.address)) {
    return Fail(msg::HostKeyIndexNotWritten, GetPath(kIndexName), VReportMessageParams(EINVAL));
  }
  HostKeyEntry entry{kind, host.Normalised(), {}};
  CreateFolder();
  Index index;
  // The index is read first, so that an unreadable one doesn't leave an empty key file behind.
  if (!ReadIndex(index) || !ReserveKeyFile(entry)) return false;
  // If a line already names the new key file, the user has deleted the old one to forget its key.
  std::erase_if(index.lines, [&entry](const VUnicodeString& line) {
    const auto other = HostKeyEntry::Parse(line);
    return other && other->IsSame(entry);
  });
  index.lines.push_back(entry.Format());
  // The key comes first: an entry without it would look like a host whose key has changed.
  if (SaveEntryKey(entry, key) && WriteIndex(index)) return true;
  // Runs whether the key or the index failed to be written. Without it the reserved file would
  // stay without a line and push the next attempt to a numbered name.
  VDeleteFile(GetPath(entry.keyFile).c_str());
  return false;
}

// Accepts only patterns that begin with «*.»: «*.example.com» has the domain «example.com», while
// «example.com» has none and is refused. The empty address and port 0 put no further limit on the
// hosts it matches.
bool HostKeyDatabase::AddCertificateAuthority(const PublicKey& key, const VString& pattern) {
  const HostKeyEntry entry{HostKeyKind::Authority, {pattern, {}, 0}, {}};
  return !entry.GetDomain().IsEmpty() && AddEntry(key, entry.kind, entry.host);
}

bool HostKeyDatabase::RemoveEntry(const HostKeyEntry& entry) {
  Index index;
  if (!ReadIndex(index)) return false;
  bool isKeyFileShared = false;
  // The exchange empties index.lines while the loop walks the old ones, so that the lines to keep
  // can be appended to it again.
  for (const VUnicodeString& line : std::exchange(index.lines, {})) {
    const auto other = HostKeyEntry::Parse(line);
    if (other && other->IsSame(entry)) continue;
    if (other && other->keyFile == entry.keyFile) isKeyFileShared = true;
    // Lines that don't parse, such as comments, are kept word for word; the others are written
    // anew by Format.
    index.lines.push_back(other ? other->Format() : line);
  }
  // The index goes first: if it can't be written, the key file stays, and the old line still has
  // its key.
  if (!WriteIndex(index)) return false;
  const VUnicodeString path = GetPath(entry.keyFile);
  return isKeyFileShared || VDeleteFile(path.c_str()) ||
         FailWithLastError(msg::PublicKeyFileNotDeleted, path);
}

}  // namespace SSH2
