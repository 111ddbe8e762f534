#include "server/tervoxd/auth/Authentication.h"
#include "tests/server/tervoxd/auth/LoginClient.h"

using namespace SSH2;

// As a first key may be saved, a client that proves any key gets as far as it can without a
// password. There is no PAM, which keyboard-interactive would need.
static void Configure() {
  const auto config = std::make_shared<KovelConfig>();
  config->AuthenticationsAllowed.SetValue({L"publickey", L"password", L"none"});
  config->AllowAutomaticPublicKeySaving.SetValue(true);
  config->PublicKeyFolder.SetValue(L"/dev/null/keys");
  SetServerConfig(config);
  RegisterAuthenticators();
}

// The input is a row of strings, each a message of a client that logs in.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  static const FakeServer server;
  static const bool isConfigured = (Configure(), true);
  (void)isConfigured;

  LoginClient client;
  SSHPacket input = SSHPacket::View({data, size});
  const SSHPacketNoThrowScope noThrow(input);
  SSHPacket::Bytes message;
  while (!client.isDisconnected && input.GetStringInPlace(&message) && !message.empty()) {
    const auto packet = MakeObject<SSHPacket>();
    packet->PutBytes(message);
    try {
      client.Send(packet);
    } catch (const SSHPacketError&) {
      break;  // the transport disconnects a client whose message ends early
    }
  }
  return 0;
}
