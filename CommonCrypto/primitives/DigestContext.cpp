/*
 * Holds one of five algorithms in a variant and passes each call on to it. DigestContextCreate
 * allocates the context first and then puts the algorithm in, so a bad type or missing key leaves
 * it empty. WithAlgorithm turns a null or empty context into -1, which DigestContextFinal hands to
 * the caller, while Reset and Update answer 0 regardless.
 */
#include "CommonCrypto/primitives/DigestContext.h"

#include <new>
#include <type_traits>
#include <variant>

#include "CommonCrypto/primitives/BlockDigest.h"
#include "CommonCrypto/primitives/Umac.h"

struct DigestContext {
  // std::monostate comes first, so that a new context starts without an algorithm.
  std::variant<std::monostate, Md4, Md5, Sha1, Umac64, Umac128> algorithm;
};

namespace {

// Calls `use` with the context's algorithm; -1 when it has none.
template <typename Use>
int WithAlgorithm(DigestContext* context, Use use) {
  if (!context) return -1;
  return std::visit(
      [&use](auto& algorithm) {
        // Decided at compile time, since std::monostate has none of the methods that `use` calls.
        if constexpr (std::is_same_v<decltype(algorithm), std::monostate&>) {
          return -1;
        } else {
          return use(algorithm);
        }
      },
      context->algorithm);
}

}  // namespace

int DigestContextCreate(DigestContext** context, int type, const unsigned char* key) {
  if (!context) return -1;
  *context = new (std::nothrow) DigestContext;
  if (!*context) return -1;

  auto& algorithm = (*context)->algorithm;
  switch (type) {
    case kDigestMd4:
      algorithm.emplace<Md4>();
      return 0;
    case kDigestMd5:
      algorithm.emplace<Md5>();
      return 0;
    case kDigestSha1:
      algorithm.emplace<Sha1>();
      return 0;
    case kDigestUmac64:
      if (key) algorithm.emplace<Umac64>(key);
      return key ? 0 : -1;
    case kDigestUmac128:
      if (key) algorithm.emplace<Umac128>(key);
      return key ? 0 : -1;
    default:
      return -1;
  }
}

int DigestContextReset(DigestContext* context) {
  WithAlgorithm(context, [](auto& algorithm) { return algorithm.Reset(), 0; });
  return 0;
}

int DigestContextUpdate(DigestContext* context, const void* data, size_t length) {
  WithAlgorithm(context, [&](auto& algorithm) {
    return algorithm.Update(static_cast<const unsigned char*>(data), length), 0;
  });
  return 0;
}

int DigestContextFinal(DigestContext* context, unsigned char* out, size_t* length,
                       const unsigned char* nonce) {
  if (!out || !length) return -1;
  return WithAlgorithm(context, [&](auto& algorithm) {
    // Checked before Final, which would start the message over; the caller can try again with more
    // room.
    if (*length < algorithm.kSize) return -1;
    // Sorts out at compile time the algorithms whose Final takes a nonce. For the others `nonce`
    // is ignored and may be null.
    if constexpr (requires { algorithm.Final(out, nonce); }) {
      if (!nonce) return -1;
      algorithm.Final(out, nonce);
    } else {
      algorithm.Final(out);
    }
    *length = algorithm.kSize;
    return 0;
  });
}

void DigestContextFree(DigestContext* context) {
  // A null context is fine, as delete then does nothing.
  delete context;
}
