#include "config/accounts/VSecurityIdentifier.h"

#include "CommonCrypto/AccountNames.h"

static constexpr uint64_t kOwnAuthority = 3506335685;

VSecurityIdentifier VSecurityIdentifier::FromAuthority(
    uint64_t authority, const std::array<uint32_t, 4>& subAuthorities) {
  VSecurityIdentifier identifier;
  identifier.text_.FormatMessage(L"S-1-%1!I64u!-%2!u!-%3!u!-%4!u!-%5!u!", authority,
                                 subAuthorities[0], subAuthorities[1], subAuthorities[2],
                                 subAuthorities[3]);
  return identifier;
}

VSecurityIdentifier VSecurityIdentifier::FromGuid(const std::array<uint8_t, 16>& guid) {
  std::array<uint32_t, 4> words = {};
  for (size_t i = 0; i < guid.size(); ++i) words[i / 4] |= uint32_t{guid[i]} << i % 4 * 8;
  return FromAuthority(kOwnAuthority, words);
}

VSecurityIdentifier VSecurityIdentifier::NewUnique() {
  std::array<uint8_t, 16> guid;
  GenerateUuid(guid.data());
  return FromGuid(guid);
}
