/*
 * Reads, writes and edits public-key files made of armoured blocks. Parse only finds where the
 * blocks lie; ReadKey decodes one when it is asked for. Removal works on the text of the blocks,
 * so the keys that stay are written back unchanged.
 */
#include "ssh/keys/StandardKeyFile.h"

#include "Library/VUtils/messages/LastError.h"
#include "Library/VUtils/messages/PlatformMessages.h"
#include "Library/VUtils/system/FileOperations.h"
#include "ssh/keys/Armour.h"
#include "ssh/keys/KeyErrors.h"
#include "ssh/packet/SshMessages.h"

namespace SSH2 {

static constexpr Armour kStandardArmour = {"---- BEGIN SSH2 PUBLIC KEY ----",
                                           "---- END SSH2 PUBLIC KEY ----",
                                           Armour::Headers::BeforeBody};

bool StandardKeyFile::Recognises(std::string_view contents) {
  return BeginsWith(contents, kStandardArmour);
}

// The first key's headers are the file's.
bool StandardKeyFile::Parse(const VString& contents) {
  // The blocks are views into this member, so the copy has to come before the search, and the
  // views live only as long as it does.
  contents_ = contents;
  blocks_.clear();
  std::string_view rest = contents_;
  for (ArmouredBlock block; ReadArmour(rest, kStandardArmour, block);) {
    if (blocks_.empty()) SetAttributes(block.headers);
    blocks_.push_back(block.text);
  }
  return !blocks_.empty() || Fail(KeyError(msg::FileFormatIncorrect));
}

// The index must be below GetKeyCount(). The block's armour is read again here, because Parse kept
// only its text.
std::unique_ptr<PublicKey> StandardKeyFile::ReadKey(size_t index) {
  std::string_view text = blocks_[index];
  ArmouredBlock block;
  ReadArmour(text, kStandardArmour, block);
  VReportMessageParams error;
  auto key = ReadPublicKey(AsBytes(block.body), error);
  if (key) {
    key->AddMissingAttributes(block.headers);
  } else {
    Fail(error);
  }
  return key;
}

// Such a file holds public keys only, so this fails whatever the passphrase.
std::unique_ptr<PrivateKey> StandardKeyFile::GetPrivateKey(const wchar_t*) {
  Fail(KeyError(msg::FileFormatIncorrect));
  return nullptr;
}

static VString Export(const PublicKey& key, const KeyAttributes& attributes) {
  SSHPacket blob;
  key.GetBlob(blob);
  VString text;
  AppendArmour(text, kStandardArmour, attributes, blob.GetView());
  return text;
}

VString ExportPublicKeyRfc4716(const PublicKey& key) {
  return Export(key, key.GetAttributes());
}

bool StandardKeyFile::SavePublicKey(const PublicKey& key) {
  return Save(Export(key, JoinAttributes(key)), KeyFileSecrecy::Public);
}

bool StandardKeyFile::RemoveKey(const PublicKey& key) {
  VString others;
  size_t remaining = 0;
  for (size_t i = 0; i < blocks_.size(); ++i) {
    // A block that can't be decoded gives null and is kept, as it can't be shown to be the key.
    const auto present = ReadKey(i);
    if (present && present->Equals(key)) continue;
    others.Append(blocks_[i]);
    ++remaining;
  }
  // Equal counts mean that nothing matched, which also covers a file without blocks.
  if (remaining == blocks_.size()) return Fail(KeyError(msg::ObjectNotFound));
  if (remaining > 0) return Save(others, KeyFileSecrecy::Public);
  if (!VDeleteFile(GetName().c_str())) return Fail(KeyError(VGetLastError()));
  blocks_.clear();
  return true;
}

}  // namespace SSH2
