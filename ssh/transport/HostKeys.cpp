/*
 * Keeps the server's host keys in one process-wide list, with at most one key for each algorithm
 * name. Functions that take a path read the file anew and compare its key with the list or put it
 * there. Callers get pointers and references into the list itself, so a key they found lasts only
 * until it is replaced, unloaded or cleared.
 */
#include "ssh/transport/HostKeys.h"

#include <algorithm>
#include <utility>

#include "Library/VUtils/log/Report.h"
#include "Library/VUtils/text/Tokenize.h"
#include "ssh/algorithms/AlgorithmLists.h"
#include "ssh/keys/KeyStore.h"
#include "ssh/packet/SshMessages.h"

namespace SSH2 {
namespace {

using HostKeyList = std::vector<std::unique_ptr<PrivateKey>>;

HostKeyList& GetKeys() {
  static HostKeyList keys;
  return keys;
}

HostKeyList::iterator FindAlgorithm(const VString& name) {
  return std::ranges::find_if(GetKeys(),
                              [&](const auto& key) { return key->GetAlgorithmName() == name; });
}

std::unique_ptr<PrivateKey> ReadHostKey(const wchar_t* path) {
  VReportMessageParams error;
  const KeyStorePointer store = OpenKeyStore(path, error);
  // Takes the first key of the store; null if the store can't be opened or has no key.
  return store && store->MoveNext() ? store->GetPrivateKey(L"") : nullptr;
}

}  // namespace

bool LoadHostKey(const wchar_t* path) {
  auto key = ReadHostKey(path);
  if (!key) return false;
  if (key->HasPublicExponentThree()) Report(topic::kWarning, msg::HostKeyHasExponentThree, path);
  if (const auto old = FindAlgorithm(key->GetAlgorithmName()); old != GetKeys().end()) {
    // The new key goes to the end, not into the old one's place: reloading A into A, B gives B, A.
    GetKeys().erase(old);
  }
  GetKeys().push_back(std::move(key));
  return true;
}

bool UnloadHostKey(const wchar_t* path) {
  const auto key = ReadHostKey(path);
  if (!key) return false;
  const auto loaded = FindAlgorithm(key->GetAlgorithmName());
  // Having no key of this algorithm counts as success, but a different key of the same algorithm
  // stays loaded and gives false.
  if (loaded == GetKeys().end()) return true;
  if (!(*loaded)->GetPublicKey().Equals(key->GetPublicKey())) return false;
  GetKeys().erase(loaded);
  return true;
}

bool IsHostKeyLoaded(const wchar_t* path) {
  const auto key = ReadHostKey(path);
  return key && FindHostKey(key->GetAlgorithmName().c_str());
}

bool IsHostKeyFileUsable(const wchar_t* path, bool allowSshRsa) {
  const auto key = ReadHostKey(path);
  if (!key) return false;
  const VString algorithms = key->GetSignatureAlgorithms(allowSshRsa);
  return !SSH::IntersectAlgorithmList(algorithms, GetAlgorithmTables().serverHostKey).IsEmpty();
}

void ClearHostKeys() {
  GetKeys().clear();
}

const std::vector<std::unique_ptr<PrivateKey>>& GetHostKeys() {
  return GetKeys();
}

PrivateKey* FindHostKey(const char* algorithm) {
  for (const auto& key : GetKeys()) {
    VArray<VString> names;
    VSplitString(key->GetSignatureAlgorithms(/*allowSshRsa=*/true).c_str(), names, ',');
    if (std::ranges::none_of(names, [&](const VString& name) {
          return name.CompareNoCase(VString::View(algorithm)) == 0;
        })) {
      continue;
    }
    // One key can sign under several names, as RSA does with rsa-sha2-256 and rsa-sha2-512. The
    // choice is stored in the shared key, so a later call with another name changes it for all
    // holders.
    key->SetSignatureAlgorithm(algorithm);
    return key.get();
  }
  return nullptr;
}

}  // namespace SSH2
