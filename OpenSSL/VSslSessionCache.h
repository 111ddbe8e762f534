#pragma once

#include <array>

#include "Library/VUtils/objects/VUnknown.h"
#include "OpenSSL/Owned.h"

namespace OpenSSL {

// A server resumes only sessions that were made under the same random name.
using SessionScope = std::array<uint8_t, 16>;

// What a second connection needs to resume the session of a first, which it may outlive.
class VSslSessionCache final : public VUnknown<IUnknown> {
 public:
  Owned<SSL_CTX> context;
  Owned<ssl_session_st> session;
  SessionScope scope = {};
};

}  // namespace OpenSSL
