#include "server/tervoxd/auth/SecretText.h"

#include <cstring>

// PAM reads a secret only up to its first NUL, so it would also accept the right one with a NUL and
// any text behind it.
static bool IsWhole(const VString& secret) {
  return strlen(secret.c_str()) == secret.length();
}

bool ReadSecretText(SSH2::SSHPacket& packet, VString& secret) {
  VUnicodeString text;
  if (!packet.GetUTF8String(text, /*sanitize=*/false)) return false;
  secret = VString(text);
  return IsWhole(secret) && VUnicodeString(secret) == text;
}

bool ReadSecretBytes(SSH2::SSHPacket& packet, VString& secret) {
  return packet.GetString(secret) && IsWhole(secret);
}
