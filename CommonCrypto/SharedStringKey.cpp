#include "CommonCrypto/SharedStringKey.h"

#include <cstring>
#include <mutex>

#include "CommonCrypto/EncryptedString.h"
#include "Library/VUtils/system/VSharedMemoryCache.h"

namespace {

// A protected string whose salt makes the key. Its secret and its pass phrase are empty: only the
// processes that inherit the record know the salt.
struct KeyRecord {
  char text[256];
  uint8_t isMade;
};

VSharedMemoryCache& SharedBlock() {
  static VSharedMemoryCache& block = *new VSharedMemoryCache;
  return block;
}

// The first process to ask makes the record. Empty without one.
VEncryptedString LoadKeyRecord() {
  VEncryptedString text;
  auto* record = static_cast<KeyRecord*>(SharedBlock().GetData());
  if (!record || SharedBlock().Lock() != 0) return text;

  if (record->isMade) {
    text.SetEncryptedText(VUnicodeString(record->text));
  } else if (text.SetPlainTextWithPassphrase(L"", L"")) {
    const VString narrow(text.GetEncryptedText());
    memcpy(record->text, narrow.c_str(), narrow.length() + 1);
    record->isMade = 1;
  }
  SharedBlock().Unlock();
  return text;
}

}  // namespace

bool InitializeProtectedStrings() {
  static const bool isCreated = SharedBlock().Create(sizeof(KeyRecord), nullptr, nullptr);
  return isCreated;
}

VEncryptedStringKeyData::Pointer GetEncryptedStringKey() {
  static std::mutex mutex;
  static VEncryptedStringKeyData::Pointer key;
  const std::lock_guard lock(mutex);
  if (!key) key = LoadKeyRecord().DeriveKey(L"");
  if (!key) key = VEncryptedStringKeyData::Create(L"", nullptr);
  return key;
}
