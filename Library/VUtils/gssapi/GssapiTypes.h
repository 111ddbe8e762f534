#pragma once

#include <cstddef>
#include <cstdint>

// The types and numbers of GSSAPI's C binding (RFC 2744), as far as the suite uses them. The
// provider is loaded at run time, so the build needs none of its headers.
namespace gss {

using Status = uint32_t;
inline constexpr Status kComplete = 0;
inline constexpr Status kNoCredentials = 7 << 16;
inline constexpr Status kNoContext = 8 << 16;
inline constexpr uint32_t kIndefinite = 0xFFFFFFFF;  // a lifetime

// The low 16 bits of a major status only inform, for example that another round is needed.
constexpr bool IsError(Status major) {
  return major > 0xFFFF;
}

enum ContextFlags : uint32_t { kDelegation = 1, kMutualAuthentication = 2, kIntegrity = 32 };
enum CredentialUsage : int { kInitiate = 1, kAccept = 2 };
enum StatusKind : int { kMajorCode = 1, kMechanismCode = 2 };

struct Buffer {
  size_t length = 0;
  const void* value = nullptr;
};

// The contents of a DER object identifier, without tag and length.
struct Oid {
  uint32_t length = 0;
  const void* elements = nullptr;
};

struct OidSet {
  size_t count;
  Oid* elements;
};

// The provider's own objects.
struct Name;
struct Credential;
struct Context;

}  // namespace gss
