/*
 * Runs an exchange of two messages: the client sends its public value at once, and the server
 * waits for it and answers.
 */
#include "ssh/kex/DiffieHellman.h"

namespace SSH2 {
namespace {

enum Message : uint8_t { kInit = 30, kReply = 31 };

}  // namespace

void DiffieHellman::Begin() {
  SetAgreement(createAgreement_());
  if (!transport_.IsServer()) SendPublicValue(kInit);
}

bool DiffieHellman::OnMessage(uint8_t number, SSHPacket& packet) {
  // IsAgreeing turns false once the peer's value is taken, so a second init or reply isn't
  // handled.
  if (!IsAgreeing() || number != (transport_.IsServer() ? kInit : kReply)) return false;
  if (transport_.IsServer()) {
    AnswerPublicValue(packet, kReply);
  } else {
    TakeReply(packet);
  }
  return true;
}

}  // namespace SSH2
