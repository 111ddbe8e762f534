#include "CommonCrypto/SharedStringKey.h"

#include <cstring>
#include <mutex>

#include "CommonCrypto/EncryptedString.h"
#include "Library/VUtils/system/VSharedMemoryCache.h"

namespace {

// A protected string with nothing in it but its salt and random padding. Its whole text is the pass
// phrase of the processes' key, as only those that inherit the record know it; the salt alone can
// be read in every text that the key enciphers.
struct KeyRecord {
  char text[256];
  uint8_t isMade;
};

VSharedMemoryCache& SharedBlock() {
  static VSharedMemoryCache& block = *new VSharedMemoryCache;
  return block;
}

// The first process to ask makes the record. Without shared memory each makes its own.
VEncryptedString LoadKeyRecord() {
  VEncryptedString text;
  auto* record = static_cast<KeyRecord*>(SharedBlock().GetData());
  if (!record || SharedBlock().Lock() != 0) {
    text.SetPlainTextWithPassphrase(L"", L"");
    return text;
  }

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
  if (!key) {
    const VEncryptedString record = LoadKeyRecord();
    key = record.DeriveKey(record.GetEncryptedText());
  }
  return key;
}
