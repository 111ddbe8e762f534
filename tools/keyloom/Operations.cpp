/*
 * Makes, converts, checks and lists SSH key files, one operation a run. RunOperation picks the
 * operation, which reads keys through a KeyStore, asks what it must on the terminal, and writes
 * through a KeyStore of the wanted format. Saves are chained with &&, so a second file is written
 * only after the first one succeeded. A failing step complains where it happens and passes false
 * up, so callers add no message of their own. A replacement that the user declines counts as
 * success, while a cancelled prompt is a failure.
 */
#include "tools/keyloom/Operations.h"

#include "Library/VUtils/system/DirectoryTree.h"
#include "Library/VUtils/system/Paths.h"
#include "Library/VUtils/system/Prompt.h"
#include "Library/VUtils/system/VFileStatus.h"
#include "ssh/keys/KeyFileFormats.h"
#include "ssh/keys/KeyFileMessages.h"
#include "ssh/keys/OpenSSHPublicKeyFile.h"
#include "ssh/packet/SshMessages.h"
#include "tools/keyloom/Complain.h"
#include "tools/keyloom/KeyloomMessages.h"

using namespace SSH2;

namespace {

constexpr const char* kCipher = "aes256-ctr";
constexpr const char* kOlderCipher = "aes128-cbc";  // the legacy format has no counter mode
constexpr const wchar_t* kEnterPassphrase = L"Enter passphrase: ";

// The cause goes in as the last insert of message `id`. Like Complain it yields false, so a
// failing step can end in `|| ComplainOfFile(...)`.
bool ComplainOfFile(uint32_t id, const VUnicodeString& path, const VReportMessageParams& cause) {
  return Complain(id, path, cause.GetTextTrimmed());
}

bool PrintResult(const VUnicodeString& text) {
  // The errno value itself serves as the message id, and has to be read before another call
  // changes it.
  return VWriteStdout(text.c_str()) || Complain(errno);
}

// ---- Questions. ----

enum class Answer { Yes, No, None };

// Yes takes a reply that begins with y in either case: «Yes» is cut to «Y» and matches. An empty
// reply is allowed and means No, as does any other text. None means that the prompt failed and the
// user has been told.
Answer AskToReplace(const VUnicodeString& path) {
  VUnicodeString question, answer;
  question.FormatMessage(L"File '%1!s!' already exists.\nDo you want to replace it? (n/y) ", path);
  if (!VPromptLine(question.c_str(), answer, /*hideInput=*/false, /*allowEmpty=*/true)) {
    Complain(msg::KeyloomCanceled);
    return Answer::None;
  }
  return answer.Left(1).CompareNoCase(L"y") == 0 ? Answer::Yes : Answer::No;
}

bool ReadPassphrase(const wchar_t* prompt, VUnicodeString& passphrase) {
  return VPromptLine(prompt, passphrase, /*hideInput=*/true, /*allowEmpty=*/true) ||
         Complain(msg::KeyloomCanceled);
}

// A passphrase from the options is taken without confirmation. Otherwise both prompts repeat until
// the two replies agree, so false means that one of them was cancelled.
bool GetNewPassphrase(const Options& options, const wchar_t* prompt, const wchar_t* confirmPrompt,
                      VUnicodeString& passphrase) {
  if (options.newPassphrase) {
    passphrase = *options.newPassphrase;
    return true;
  }
  VUnicodeString again;
  while (ReadPassphrase(prompt, passphrase) && ReadPassphrase(confirmPrompt, again)) {
    if (passphrase == again) return true;
    Complain(msg::PassphrasesDiffer);
  }
  return false;
}

// ---- Key files. ----

// At its first key; null after a complaint.
KeyStorePointer OpenFirstKey(const VUnicodeString& path) {
  // Two errors can apply: this one tells why the file didn't open, the store's own last error why
  // it gave no first key.
  VReportMessageParams error;
  const KeyStorePointer store = OpenKeyStore(path.c_str(), error);
  if (store && store->MoveNext()) return store;
  ComplainOfFile(msg::PublicPartNotLoaded, path, store ? store->GetLastError() : error);
  return {};
}

// The store stays with the key because ReplacePassphrase saves back into it and ConvertToOpenSsh
// copies its attributes. ConvertToOpenSsh also saves the new file with the passphrase that opened
// the old one.
struct UnlockedKey {
  KeyStorePointer store;
  std::unique_ptr<PrivateKey> key;
  VUnicodeString passphrase;
};

// Three cases share the loop. With an old passphrase in the options there is one try with it; with
// a key that needs none, one try with an empty one; otherwise the user is asked until the key
// opens, the prompt is cancelled or another kind of error comes up.
bool LoadPrivateKeyFile(const Options& options, UnlockedKey& out) {
  out.store = OpenFirstKey(options.keyFile);
  if (!out.store) return false;
  const bool asks = !options.oldPassphrase && out.store->IsLoginRequired();
  if (options.oldPassphrase) out.passphrase = *options.oldPassphrase;
  do {
    if (asks && !ReadPassphrase(kEnterPassphrase, out.passphrase)) return false;
    out.key = out.store->GetPrivateKey(out.passphrase.c_str());
    if (out.key) return true;
    // Other errors end the loop at once, since the passphrase is all that another round would
    // change.
    if (out.store->GetLastError() != msg::PassphraseIncorrect) {
      return ComplainOfFile(msg::PrivateKeyFileNotLoaded, options.keyFile,
                            out.store->GetLastError());
    }
    Complain(msg::PassphraseIncorrect);
  } while (asks);
  return false;
}

void SetComment(KeyStore& file, const VUnicodeString& comment) {
  // An empty comment means that none was given, so one that the file already has is left alone.
  if (!comment.IsEmpty()) file.SetAttribute(L"Comment", comment.c_str());
}

bool SavePrivateKey(KeyStore& file, const PrivateKey& key, const VUnicodeString& passphrase,
                    const char* cipher) {
  return file.SavePrivateKey(key, passphrase.c_str(), cipher) ||
         ComplainOfFile(msg::PrivateKeySaveFailed, file.GetName(), file.GetLastError());
}

// With the attributes of `source`, the store that the key came from, when there is one.
bool SavePublicKey(KeyFileFormat format, const VUnicodeString& path, const PublicKey& key,
                   const VUnicodeString& comment, const KeyStore* source = nullptr) {
  const KeyStorePointer file = CreateKeyFileByFormat(format, path.c_str());
  // Copied before the comment is set, so that a comment from the caller has the last word; when
  // that is empty, the source's own remains.
  for (size_t i = 0; source && i < source->GetAttributeCount(); ++i) {
    const auto& [name, value] = source->GetAttributeAt(i);
    file->SetAttribute(name.c_str(), value.c_str());
  }
  SetComment(*file, comment);
  return file->SavePublicKey(key) ||
         ComplainOfFile(msg::PublicKeySaveFailed, path, file->GetLastError());
}

// Whether writing to `path` would destroy a private key other than `kept`. Users easily take the
// name after -y and -x for that of the key to read. They are asked only about private keys, which
// can't be made again.
bool HoldsPrivateKey(const VUnicodeString& path, const PublicKey* kept = nullptr) {
  VReportMessageParams error;
  const VFileStatus file(path.c_str());
  // A path that doesn't exist or isn't a regular file has no key to lose.
  if (!file.IsRegularFile()) return false;
  const KeyStorePointer store = OpenKeyStore(path.c_str(), error);
  // keyloom can't read every kind of private key.
  if (!store || !store->MoveNext()) return file.GetSize() > 0;
  const auto key = store->GetKey();
  // Writing the same key again loses nothing: ConvertToOpenSsh passes the key that it is about to
  // save.
  if (kept && key && key->Equals(*kept)) return false;
  // A store that wants a passphrase is taken to hold a private key. One that doesn't is tried with
  // an empty passphrase, to see whether a private key comes out.
  return store->IsLoginRequired() || store->GetPrivateKey(L"");
}

bool HoldsOpenSshPublicKey(const VUnicodeString& path) {
  VReportMessageParams error;
  if (!VFileStatus(path.c_str()).IsRegularFile()) return false;
  // The cast gives null both for another format and when no store could be opened. The temporary
  // pointer lives to the end of the expression, so the store still exists while its type is
  // examined.
  return dynamic_cast<OpenSSHPublicKeyFile*>(OpenKeyStore(path.c_str(), error).Get()) != nullptr;
}

// In the format of RFC 4716. If the file was in OpenSSH's format before, the user is told.
bool ReplacePublicKey(const Options& options, const VUnicodeString& path, const PublicKey& key,
                      const KeyStore* source = nullptr) {
  // Has to be found out before the save, which overwrites the file that is examined here.
  const bool wasOpenSsh = HoldsOpenSshPublicKey(path);
  if (!SavePublicKey(KeyFileFormat::StandardPublic, path, key, options.comment, source)) {
    return false;
  }
  if (wasOpenSsh) Complain(msg::FormatReplaced, path, options.keyFile);
  return true;
}

// ---- The operations. ----

static VUnicodeString ListFingerprints(const PublicKey& key) {
  // A line that names no encoding gets hexadecimal, so SHA256 appears once in each encoding.
  constexpr struct {
    uint32_t id;
    FingerprintType type;
    FingerprintEncoding encoding = FingerprintEncoding::Hexadecimal;
  } kLines[] = {
      {msg::Md5FingerprintLine, FingerprintType::MD5},
      {msg::Sha1FingerprintLine, FingerprintType::SHA1},
      {msg::Sha2HexFingerprintLine, FingerprintType::SHA256},
      {msg::Sha2Base64FingerprintLine, FingerprintType::SHA256, FingerprintEncoding::Base64},
  };
  VUnicodeString lines;
  for (const auto& [id, type, encoding] : kLines) {
    VString fingerprint = key.GetFingerprint(type, encoding);
    // Base64 pads the 32 bytes of a SHA-256 digest to 44 characters with one «=»; without it 43
    // are shown.
    fingerprint.Remove('=');
    if (fingerprint.IsEmpty()) continue;
    const std::string bits = std::to_string(key.GetBitSize());
    lines += VReportMessageParams(id).With(bits).With(fingerprint).GetText();
  }
  return lines;
}

bool PrintKeyFingerprints(const VUnicodeString& path) {
  VReportMessageParams error;
  const KeyStorePointer store = OpenKeyStore(path.c_str(), error);
  VUnicodeString lines;
  // A file may hold several keys. From the second on, a line break and the key's comment, if it
  // has one, precede the fingerprints.
  for (bool isFirst = true; store && store->MoveNext(); isFirst = false) {
    const auto key = store->GetKey();
    if (!key) continue;
    VUnicodeString comment;
    if (!isFirst) lines += L"\n";
    if (!isFirst && key->GetAttribute(L"Comment", comment)) lines += comment + L"\n";
    lines += ListFingerprints(*key);
  }
  // Once the store has opened, having no lines means that no key gave any, and that becomes the
  // cause. Without a store, the error from opening stands.
  if (store) error.Reset(msg::FileHoldsNoPublicKey);
  if (lines.IsEmpty()) return ComplainOfFile(msg::PublicKeyFileNotLoaded, path, error);
  return PrintResult(lines);
}

bool GenerateKey(PrivateKey& key, int bits) {
  constexpr int kCallsPerDot = 20;
  int calls = 0;
  // The callback shows progress: 45 calls print two dots, at the 20th and the 40th.
  const bool generated = key.Generate(bits, [&] {
    if (++calls % kCallsPerDot == 0) VWriteStdout(".");
    return true;
  });
  // Ends the row of dots, so that a complaint starts on a new line.
  VWriteStdout("\n");
  return generated || Complain(msg::KeyPairNotCreated, key.GetLastError().GetTextTrimmed());
}

// Replacement and passphrase are settled before the slow generation starts, so the user needn't
// wait for a question. The fingerprints are read back from the .pub file just written.
bool GenerateKeyPair(const Options& options, KeyFileFormat privateFormat, const char* cipher,
                     KeyFileFormat publicFormat) {
  const VUnicodeString& path = options.keyFile;
  const VUnicodeString folder = VGetDirectoryPart(path);
  // With mode 0700, a folder made here can't be entered by other ordinary accounts.
  const VSecurityAttributes ownerOnly(0700);
  if (!folder.IsEmpty() && !CreateDirectoryTree(folder.c_str(), &ownerOnly)) {
    return Complain(msg::KeyDirectoryNotCreated, folder);
  }
  const Answer answer = VFileStatus(path.c_str()).Exists() ? AskToReplace(path) : Answer::Yes;
  if (answer != Answer::Yes) return answer == Answer::No;

  VPrintStdout(L"Generating '%1' keys...\n", path);
  const auto key = CreatePrivateKey(options.algorithm.c_str());
  if (!key) return Complain(msg::KeyTypeUnsupported, options.type);
  VUnicodeString passphrase;
  if (!GetNewPassphrase(options, kEnterPassphrase, L"Confirm passphrase: ", passphrase) ||
      !GenerateKey(*key, options.bits)) {
    return false;
  }
  const KeyStorePointer file = CreateKeyFileByFormat(privateFormat, path.c_str());
  SetComment(*file, options.comment);
  return SavePrivateKey(*file, *key, passphrase, cipher) &&
         SavePublicKey(publicFormat, path + L".pub", key->GetPublicKey(), options.comment) &&
         PrintKeyFingerprints(path + L".pub");
}

bool ReplacePassphrase(const Options& options) {
  UnlockedKey old;
  if (!LoadPrivateKeyFile(options, old)) return false;
  KeyStore& file = *old.store;
  // Checked before a new passphrase is asked for, as a store may be readable without being able to
  // save.
  if (!file.CanSavePrivateKey()) return Complain(msg::PassphraseNotChangeable);
  SetComment(file, options.comment);
  VUnicodeString format, passphrase;
  // The key goes back into the store that it came from, so that store's format decides the cipher.
  const bool isLegacy =
      file.GetAttribute(L"Format", format) && format.CompareNoCase(L"openssh-key-legacy") == 0;
  if (!GetNewPassphrase(options, L"Enter new passphrase: ", L"Confirm new passphrase: ",
                        passphrase) ||
      !SavePrivateKey(file, *old.key, passphrase, isLegacy ? kOlderCipher : kCipher)) {
    return false;
  }
  // The passphrase doesn't concern the public file, which is rewritten just for a new comment.
  return options.comment.IsEmpty() ||
         ReplacePublicKey(options, options.keyFile + L".pub", old.key->GetPublicKey());
}

bool ExportPublicKey(const Options& options) {
  const KeyStorePointer store = OpenFirstKey(options.keyFile);
  if (!store) return false;
  const auto key = store->GetKey();
  if (!key) return ComplainOfFile(msg::PublicPartNotLoaded, options.keyFile, store->GetLastError());
  const VUnicodeString path =
      options.outputFile.IsEmpty() ? options.keyFile + L".pub" : options.outputFile;
  // No key is passed as `kept`: if the path is that of the private key itself, the public key
  // written there would destroy it.
  const Answer answer = HoldsPrivateKey(path) ? AskToReplace(path) : Answer::Yes;
  if (answer != Answer::Yes) return answer == Answer::No;
  return ReplacePublicKey(options, path, *key, store.Get());
}

bool ConvertToOpenSsh(const Options& options) {
  UnlockedKey source;
  if (!LoadPrivateKeyFile(options, source)) return false;
  const VUnicodeString& path = options.outputFile;
  const PublicKey& key = source.key->GetPublicKey();
  // Converting a file in place is what was asked for and raises no question. Another spelling of
  // the same path, «./id» for «id», differs as text, but the comparison with `key` covers it.
  const bool isLoss = path != options.keyFile && HoldsPrivateKey(path, &key);
  const Answer answer = isLoss ? AskToReplace(path) : Answer::Yes;
  if (answer != Answer::Yes) return answer == Answer::No;
  const KeyStorePointer file = CreateKeyFileByFormat(KeyFileFormat::OpenSSHPrivateV1, path.c_str());
  return SavePrivateKey(*file, *source.key, source.passphrase, kCipher) &&
         SavePublicKey(KeyFileFormat::OpenSSHPublic, path + L".pub", key, /*comment=*/L"",
                       source.store.Get());
}

bool TestPrivateKey(const Options& options) {
  UnlockedKey unlocked;
  return LoadPrivateKeyFile(options, unlocked) && PrintResult(L"OK.\n");
}

}  // namespace

bool RunOperation(const Options& options) {
  using enum KeyFileFormat;
  switch (options.operation) {
    case Operation::Generate:
      return GenerateKeyPair(options, MarvossPrivate, kCipher, StandardPublic);
    case Operation::GenerateLegacyOpenSsh:
      return GenerateKeyPair(options, OpenSSHPrivate, kOlderCipher, OpenSSHPublic);
    case Operation::GenerateOpenSsh:
      return GenerateKeyPair(options, OpenSSHPrivateV1, kCipher, OpenSSHPublic);
    case Operation::ChangePassphrase:
      return ReplacePassphrase(options);
    case Operation::Export:
      return ExportPublicKey(options);
    case Operation::Convert:
      return ConvertToOpenSsh(options);
    case Operation::Test:
      return TestPrivateKey(options);
    case Operation::Fingerprints:
      return PrintKeyFingerprints(options.keyFile);
  }
  // Reached only with a value outside the enumeration, as each named one returns above.
  return false;
}
