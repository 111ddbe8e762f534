/*
 * Feeds the input to the client side as a server's words, first to the two SOCKS reply parsers and
 * then, message by message, to a scripted login. Once the login has brought up the connection
 * service, a public-key channel is opened on it, and the messages that follow can reach that as
 * well. The keys come from a store made here, so no key files are needed and the same input meets
 * the same key each time.
 */
#include "keyassist/KeyassistMessages.h"
#include "keyassist/PublicKeyChannel.h"
#include "keyassist/proxy/SocksProtocol.h"
#include "ssh/client/ClientMessages.h"
#include "ssh/connection/ConnectionService.h"
#include "ssh/keys/KeyFileMessages.h"
#include "ssh/keys/KeyStore.h"
#include "ssh/packet/SshMessages.h"
#include "tests/ssh/client/ScriptedLogin.h"

using namespace SSH2;

namespace {

// The key whose blob the seeds name: Ed25519, from a secret of zeros.
constexpr char kIdentity[] =
    "\0\0\0\13ssh-ed25519"
    "\0\0\0\40\x3b\x6a\x27\xbc\xce\xb6\xa4\x2d\x62\xa3\xa8\xd0\x2a\x6f\x0d\x73"
    "\x65\x32\x15\x77\x1d\xe2\x43\xa6\x3a\xc0\x48\xa1\x8b\x59\xda\x29";

struct OneKey final : KeyStore {
  static KeyStorePointer Open(const wchar_t*, KeyStoreOptions, VReportMessageParams&) {
    return MakeObject<OneKey>();
  }
  bool MoveNext() override {
    // The first call finds the key. The next ones return what Fail gives for ENOENT, which marks
    // the end of the list.
    return !std::exchange(wasVisited, true) || Fail(VReportMessageParams(ENOENT));
  }
  std::unique_ptr<PublicKey> GetKey() override { return GetPrivateKey({})->GetPublicKey().Clone(); }
  std::unique_ptr<PrivateKey> GetPrivateKey(const wchar_t*) override {
    constexpr size_t kSize = 32;
    // The blob contains zero bytes, so its length is passed, less the literal's own terminator.
    const std::string blob(kIdentity, sizeof kIdentity - 1);
    SSHPacket values;
    values.PutBytes(blob.data(), blob.size());
    // The private half is 64 bytes: the 32 zeros of the secret, then the public key, which is the
    // last 32 bytes of the blob.
    values.PutString(std::string(kSize, '\0') + blob.substr(blob.size() - kSize));
    auto key = CreatePrivateKey("ssh-ed25519");
    if (!key->ImportOpenSSHPrivate(values)) abort();
    return key;
  }

  bool wasVisited = false;
};

// Lists the keys, and sends each one back.
struct KeyUser final : VUnknown<IPublicKeyChannelSink> {
  void OnReady() override { channel->List(); }
  // The text is built only to run the formatting on what the server sent.
  void OnStatus(const VReportMessageParams& failure) override { failure.GetText(); }
  void OnPublicKey(std::unique_ptr<PublicKey> key) override { channel->Add(*key); }
  void OnUnsupportedKeyType(const VString&) override {}
  void OnServerText(const VString&) override {}
  void OnClosed(const VReportMessageParams& reason) override { reason.GetText(); }

  // Not owned, and null until the fuzzer has made the channel. It must be set before Open, as
  // OnReady and OnPublicKey use it unchecked.
  PublicKeyChannel* channel = nullptr;
};

void Configure() {
  CarryMessages({kSshMessages, kSshClientMessages, kKeyFileMessages, kKeyassistMessages});
  RegisterKeyStoreOpener(OneKey::Open);
}

}  // namespace

// The input is a row of strings, each a message of a server: to a client that logs in, and then
// uses the public-key subsystem. As a whole it is a proxy's reply, too.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  // Being static, this runs once per process, so the messages and the opener aren't registered
  // again for each input.
  [[maybe_unused]] static const bool isConfigured = (Configure(), true);
  const std::string_view text(reinterpret_cast<const char*>(data), size);
  socks::ReadReply4(text);
  socks::ReadReply5(text);

  const auto user = MakeObject<KeyUser>();
  VUnknownPointer<PublicKeyChannel> channel;
  ScriptedLogin login;
  login.Start();
  SSHPacket input = SSHPacket::View({data, size});
  const SSHPacketNoThrowScope noThrow(input);
  SSHPacket::Bytes message;
  while (!login.end && input.GetStringInPlace(&message)) {
    login.Receive(message);
    // Goes on to the next message while the login is under way, and also once the channel exists,
    // so just one is made.
    if (channel || !dynamic_cast<ConnectionService*>(login.service.Get())) continue;
    channel = MakeObject<PublicKeyChannel>(login, user.Get());
    user->channel = channel.Get();
    channel->Open();
  }
  return 0;
}
