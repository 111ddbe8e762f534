#include "ssh/client/ClientPasswordCache.h"

#include <strings.h>

#include <algorithm>
#include <cstring>

#include "CommonCrypto/EncryptedString.h"
#include "CommonCrypto/SharedStringKey.h"
#include "Library/VUtils/system/VSharedMemoryCache.h"
#include "Library/VUtils/text/Encoding.h"

namespace SSH2::ClientPasswordCache {

namespace {

using Field = char[256];

struct Entry {
  Field host;    // UTF-8
  Field user;    // enciphered; empty in a free entry
  Field secret;  // enciphered
};

struct Table {
  Entry entries[32];
};

VUnknownPointer<VSharedMemoryCache> segment;

// The table for one scope; false when there is none to be had.
class LockedTable {
 public:
  LockedTable() {
    if (segment && segment->Lock() == 0) table_ = static_cast<Table*>(segment->GetData());
  }
  ~LockedTable() {
    if (table_) segment->Unlock();
  }
  LockedTable(const LockedTable&) = delete;
  LockedTable& operator=(const LockedTable&) = delete;

  explicit operator bool() const { return table_ != nullptr; }
  Table* operator->() const { return table_; }

 private:
  Table* table_ = nullptr;
};

bool Fill(Field& field, const VString& text) {
  if (text.length() >= sizeof field) return false;
  memcpy(field, text.c_str(), text.length() + 1);
  return true;
}

bool Encipher(Field& field, const wchar_t* plain) {
  const auto key = GetEncryptedStringKey();
  VEncryptedString text;
  return key && text.SetPlainText(plain, key.Get()) &&
         Fill(field, VString(text.GetEncryptedText()));
}

bool Decipher(const Field& field, VUnicodeString& plain) {
  const auto key = GetEncryptedStringKey();
  VEncryptedString text;
  text.SetEncryptedText(VUnicodeString(field));
  return key && text.GetPlainText(plain, key.Get());
}

bool IsFree(const Entry& entry) {
  return entry.user[0] == '\0';
}

Entry* Find(const LockedTable& table, const wchar_t* host, const wchar_t* user) {
  if (!table) return nullptr;
  const VString name = VUnicodeToUTF8(host);
  for (Entry& entry : table->entries) {
    if (IsFree(entry) || strcasecmp(entry.host, name.c_str()) != 0) continue;
    VUnicodeString stored;
    if (Decipher(entry.user, stored) && stored == user) return &entry;
  }
  return nullptr;
}

}  // namespace

void Open() {
  InitializeProtectedStrings();  // children must agree on the key, too
  segment = MakeObject<VSharedMemoryCache>();
  if (!segment->Create(sizeof(Table), nullptr, nullptr)) Close();
}

void Close() {
  segment.Release();
}

bool Store(const wchar_t* host, const wchar_t* user, const wchar_t* secret) {
  Entry made = {};
  if (!segment || !Fill(made.host, VUnicodeToUTF8(host)) || !Encipher(made.user, user) ||
      !Encipher(made.secret, secret)) {
    return false;
  }
  const LockedTable table;
  if (!table) return false;
  Entry* place = Find(table, host, user);
  if (!place) place = std::ranges::find_if(table->entries, IsFree);
  if (place == std::end(table->entries)) return false;
  *place = made;
  return true;
}

bool Lookup(const wchar_t* host, const wchar_t* user, VUnicodeString& secret) {
  const LockedTable table;
  const Entry* entry = Find(table, host, user);
  secret.MakeSecure();
  return entry && Decipher(entry->secret, secret);
}

void Remove(const wchar_t* host, const wchar_t* user) {
  const LockedTable table;
  if (Entry* entry = Find(table, host, user)) *entry = {};
}

}  // namespace SSH2::ClientPasswordCache
