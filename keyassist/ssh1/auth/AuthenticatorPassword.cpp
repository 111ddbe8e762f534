#include "keyassist/ssh1/auth/AuthenticatorPassword.h"

#include "CommonCrypto/RandomSource.h"
#include "ssh/client/ClientMessages.h"

namespace SSH1 {

// A packet's length travels in clear. Servers read a password up to its NUL, so random bytes behind
// that hide how long it is.
static void PutFiller(SSHPacket& request) {
  constexpr size_t kLongest = 31;
  request.PutByte(0);
  uint8_t filler[1 + kLongest];
  const auto random = GetRandomSource();
  if (!random || !random->GenerateNonZeroBlock(filler, sizeof filler)) return;
  request.PutBytes(filler + 1, filler[0] % kLongest + 1);
}

void AuthenticatorPassword::Start() {
  GetUI().PromptForPassword(VReportMessageParams(), this);
}

void AuthenticatorPassword::OnFailure() {
  GetUI().PromptForPassword(VReportMessageParams(msg::PasswordLoginFailed), this);
}

void AuthenticatorPassword::SubmitPassword(const wchar_t*, const wchar_t* password) {
  const SSHPacketPointer request = SSHPacket::Message(SSH_CMSG_AUTH_PASSWORD, /*sensitive=*/true);
  const size_t lengthField = request->GetLength();
  request->PutUTF8String(password, &GetPacketPump());
  PutFiller(*request);
  const size_t length = request->GetLength() - lengthField - sizeof(uint32_t);
  request->PutUInt32At(lengthField, static_cast<uint32_t>(length));
  Send(request);
}

}  // namespace SSH1
