#include "ssh/keys/KeyFileFormats.h"

#include "ssh/keys/MarvossSSH1PrivateKeyFile.h"
#include "ssh/keys/OpenSSHPrivateKeyFile.h"
#include "ssh/keys/OpenSSHPrivateKeyFileV1.h"
#include "ssh/keys/OpenSSHPublicKeyFile.h"
#include "ssh/keys/PuttyPrivateKeyFile.h"
#include "ssh/keys/StandardKeyFile.h"

namespace SSH2 {

template <class File>
static KeyFilePointer Create(const wchar_t* path) {
  return MakeObject<File>(path);
}

template <class File>
static constexpr auto kReader = std::pair(&File::Recognises, &Create<File>);

// Public keys in lines come last: they have no mark of their own, and a comment in another format
// may look like such a line.
static constexpr std::pair<bool (*)(std::string_view contents), KeyFilePointer (*)(const wchar_t*)>
    kReaders[] = {
        kReader<StandardKeyFile>,           kReader<MarvossPrivateKeyFile>,
        kReader<MarvossSSH1PrivateKeyFile>, kReader<OpenSSHPrivateKeyFile>,
        kReader<OpenSSHPrivateKeyFileV1>,   kReader<PuttyPrivateKeyFile>,
        kReader<OpenSSHPublicKeyFile>,
};

KeyFilePointer CreateKeyFileFor(std::string_view contents, const wchar_t* path) {
  for (const auto& [recognises, create] : kReaders) {
    if (recognises(contents)) return create(path);
  }
  return {};
}

KeyStorePointer CreateKeyFileByFormat(KeyFileFormat format, const wchar_t* path) {
  switch (format) {
    case KeyFileFormat::StandardPublic:
      return Create<StandardKeyFile>(path);
    case KeyFileFormat::OpenSSHPublic:
      return Create<OpenSSHPublicKeyFile>(path);
    case KeyFileFormat::OpenSSHPrivate:
      return Create<OpenSSHPrivateKeyFile>(path);
    case KeyFileFormat::OpenSSHPrivateV1:
      return Create<OpenSSHPrivateKeyFileV1>(path);
    case KeyFileFormat::MarvossPrivate:
      return Create<MarvossPrivateKeyFile>(path);
    case KeyFileFormat::MarvossSSH1Private:
      return Create<MarvossSSH1PrivateKeyFile>(path);
  }
  return {};
}

}  // namespace SSH2
