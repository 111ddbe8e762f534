#include "ssh/keys/KeyFile.h"

#include "Library/VUtils/messages/PlatformMessages.h"
#include "ssh/keys/KeyErrors.h"
#include "ssh/keys/KeyFileFormats.h"
#include "ssh/packet/SshMessages.h"

namespace SSH2 {

bool KeyFile::MoveNext() {
  if (next_ >= GetKeyCount()) return Fail(KeyError(msg::ObjectNotFound));
  ++next_;
  return true;
}

std::unique_ptr<PublicKey> KeyFile::GetKey() {
  const size_t index = next_ > 0 ? next_ - 1 : 0;
  if (index >= GetKeyCount()) {
    Fail(KeyError(msg::ObjectNotFound));
    return nullptr;
  }
  auto key = ReadKey(index);
  if (!key || !certificate_ || !certificate_->Equals(*key)) return key;

  SSHPacket blob;  // Clone would give the plain key
  certificate_->GetBlob(blob);
  VReportMessageParams error;
  auto certificate = ReadPublicKey(blob.GetView(), error);
  certificate->CopyAttributes(*key);
  return certificate;
}

bool KeyFile::SetCertificateFile(const wchar_t* path) {
  VReportMessageParams error;
  const auto file = OpenKeyFile(path, error);
  certificate_ = file ? file->GetKey() : nullptr;
  return certificate_ || Fail(file ? file->GetLastError() : error);
}

KeyAttributes KeyFile::JoinAttributes(const KeyBase& key) const {
  KeyAttributes attributes = GetAttributes();
  attributes.AddMissing(key.GetAttributes());
  return attributes;
}

bool KeyFile::Save(const VString& contents, KeyFileSecrecy secrecy) {
  VReportMessageParams error;
  if (!WriteKeyFile(GetName().c_str(), contents, secrecy, error)) return Fail(error);
  return Parse(contents);
}

KeyFilePointer ParseKeyFile(const wchar_t* path, const VString& contents,
                            VReportMessageParams& error) {
  KeyFilePointer file = CreateKeyFileFor(contents, path);
  if (!file) {
    error = KeyError(msg::FileFormatIncorrect);
  } else if (!file->Parse(contents)) {
    error = file->GetLastError();
    file.Release();
  }
  return file;
}

KeyFilePointer OpenKeyFile(const wchar_t* path, VReportMessageParams& error) {
  VString contents;
  if (!ReadKeyFile(path, contents, error)) return {};
  return ParseKeyFile(path, contents, error);
}

}  // namespace SSH2
