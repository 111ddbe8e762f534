#include <algorithm>

#include "KeyTools.h"

using namespace SSH2;

static std::vector<uint8_t> Copy(const SSHPacket& packet) {
  return {packet.GetView().begin(), packet.GetView().end()};
}

// Tries every beginning of the bytes, and then all of them with four set to FF, so that any length
// among them becomes the largest there is.
template <class IsRefused>
static void Damage(const std::vector<uint8_t>& whole, IsRefused isRefused) {
  for (size_t length = 0; length < whole.size(); ++length) {
    EXPECT_TRUE(isRefused(SSHPacket::Bytes(whole).first(length))) << "cut to " << length;
  }
  for (size_t i = 0; i + 4 <= whole.size(); i += 3) {
    std::vector<uint8_t> damaged = whole;
    std::fill_n(damaged.begin() + static_cast<ptrdiff_t>(i), 4, 0xFF);
    EXPECT_TRUE(damaged == whole || isRefused(damaged)) << "changed at " << i;
  }
}

// Every private value is tied to the others, so none can change alone.
TEST(DamagedKey, PrivateValuesAreRefused) {
  for (const KeyKind& kind : kKinds) {
    SCOPED_TRACE(kind.algorithm);
    const auto key = CreatePrivateKey(kind.algorithm);
    ASSERT_TRUE(key->Generate(kind.bits));
    SSHPacket values;
    key->ExportOpenSSHPrivate(values);
    Damage(Copy(values), [&](SSHPacket::Bytes bytes) {
      SSHPacket packet = SSHPacket::View(bytes);
      return !CreatePrivateKey(kind.algorithm)->ImportOpenSSHPrivate(packet);
    });
  }
}

// A public value that changed mostly makes another key, which must be written as it was read.
TEST(DamagedKey, PublicBlobsAreRefusedOrConsistent) {
  TemporaryFolder folder;
  const std::string path = folder / "key";
  for (const KeyKind& kind : kKinds) {
    if (!IsInOpenSSH("key", kind.algorithm)) continue;
    SCOPED_TRACE(kind.algorithm);
    Shell("rm -f " + path + "*; ssh-keygen -q -N '' -f " + path + " -t " + kind.options +
          "; ssh-keygen -q -s " + path + " -h -I id -n host " + path + ".pub");
    for (const char* ending : {".pub", "-cert.pub"}) {
      const auto key = LoadPublicKey(path + ending);
      SSHPacket blob;
      key->GetBlob(blob);
      Damage(Copy(blob), [&](SSHPacket::Bytes bytes) {
        VReportMessageParams error;
        const auto other = ReadPublicKey(bytes, error);
        if (!other) return true;
        SSHPacket written;
        other->GetBlob(written);
        return bytes.size() == blob.GetLength() && other->MatchesBlobCompat(written.GetView());
      });
    }
  }
}

TEST(DamagedKey, CutFilesGiveNoKey) {
  TemporaryFolder folder;
  const std::string path = folder / "key";
  static constexpr const char* kCommands[] = {
      "ssh-keygen -q -t ed25519 -N '' -f ",
      "ssh-keygen -q -t ecdsa -m PEM -N '' -f ",
      "puttygen -q -t ed25519 --new-passphrase /dev/null --ppk-param version=2 -O private -o ",
      "puttygen -q -t rsa1 -b 1024 --new-passphrase /dev/null -O private -o ",
  };
  for (const char* command : kCommands) {
    SCOPED_TRACE(command);
    Shell("rm -f " + path + "*; " + command + path + " 2>/dev/null");
    const std::string whole = ReadTestFile(path);
    ASSERT_TRUE(LoadPrivateKey(path));
    // Without the last line feed it is whole.
    for (size_t length = 0; length + 1 < whole.size(); ++length) {
      VReportMessageParams error;
      const auto file =
          ParseKeyFile(L"", VString(std::string_view(whole).substr(0, length)), error);
      EXPECT_FALSE(file && file->GetPrivateKey(nullptr)) << "cut to " << length;
    }
  }
}
