// Rates of the suite's own cryptographic primitives beside those of known libraries on this
// machine.

#include <cryptopp/chacha.h>
#include <cryptopp/hmac.h>
#include <cryptopp/poly1305.h>
#include <cryptopp/sha.h>
#include <openssl/evp.h>

#include <algorithm>
#include <chrono>
#include <cstdint>
#include <cstdio>
#include <cstdlib>

#include "CommonCrypto/curves/Ed25519.h"
#include "CommonCrypto/curves/X25519.h"
#include "CommonCrypto/primitives/ChaCha20.h"
#include "CommonCrypto/primitives/DigestContext.h"
#include "CommonCrypto/primitives/Poly1305.h"

namespace {

// Runs the operation in batches of 16 until at least 0.05 seconds have passed, then divides the
// calls by the time they took. The clock is read once a batch, so that reading it weighs little
// beside a short operation. The first batch runs in any case, since elapsed starts at zero, and
// the divisor can't be below 0.05. A single batch that takes 0.08 seconds gives 16 / 0.08 = 200
// calls per second.
template <class Operation>
double CallsPerSecond(Operation&& operation) {
  using Clock = std::chrono::steady_clock;
  const auto start = Clock::now();
  std::chrono::duration<double> elapsed{};
  int calls = 0;
  for (; elapsed.count() < 0.05; elapsed = Clock::now() - start) {
    for (int i = 0; i < 16; ++i, ++calls) operation();
  }
  return calls / elapsed.count();
}

// Prints one row. Both sides take turns, and the best turn of each counts: a busy machine only ever
// slows them down. `unit` is what one call achieves, in the row's own measure.
template <class Ours, class Theirs>
void Compare(const char* name, double unit, const char* measure, Ours&& ours, Theirs&& theirs) {
  double oursBest = 0, theirsBest = 0;
  // Seven turns of two sides at 0.05 seconds or more make each row last at least 0.7 seconds.
  for (int turn = 0; turn < 7; ++turn) {
    oursBest = std::max(oursBest, CallsPerSecond(ours));
    theirsBest = std::max(theirsBest, CallsPerSecond(theirs));
  }
  // The ratio needs no unit, which would cancel out; above 1 means that the suite's own code is
  // faster. With a unit of 0.032768 MB, 100,000 calls per second print as 3277 MB/s.
  std::printf("%-28s %12.0f %12.0f %-6s %6.2f\n", name, oursBest * unit, theirsBest * unit, measure,
              oursBest / theirsBest);
}

void Check(bool done) {
  if (done) return;
  std::fprintf(stderr, "An operation failed; its rate would mean nothing.\n");
  std::exit(1);
}

// The caller owns the key and frees it with EVP_PKEY_free.
EVP_PKEY* OpensslKey(int type, const uint8_t secret[32]) {
  return EVP_PKEY_new_raw_private_key(type, nullptr, secret, 32);
}

// These two stand in wherever a row needs input: kSeed as private key, cipher key and MAC key,
// kMessage as message, nonce and the peer's X25519 secret. Both sides of a row thus get equal
// work.
const uint8_t kSeed[32] = {1, 2, 3};
const uint8_t kMessage[200] = {};  // about what a log-in signs

// Makes and frees the context within the timed call, so that this counts in OpenSSL's rate. The
// key pointer must start as null, which tells EVP_PKEY_keygen to allocate the key.
void OpensslGenerate(int type) {
  EVP_PKEY* key = nullptr;
  EVP_PKEY_CTX* context = EVP_PKEY_CTX_new_id(type, nullptr);
  Check(EVP_PKEY_keygen_init(context) == 1 && EVP_PKEY_keygen(context, &key) == 1);
  EVP_PKEY_free(key);
  EVP_PKEY_CTX_free(context);
}

void X25519KeyPair() {
  uint8_t secret[32], publicValue[32];
  Compare(
      "X25519 key pair", 1, "op/s",
      [&] {
        // A new seed for each call, because OpenSSL's key generation also has to draw its own
        // random bytes.
        Check(Ed25519CreateSeed(secret));
        X25519PublicValue(publicValue, secret);
      },
      [] { OpensslGenerate(EVP_PKEY_X25519); });
}

void X25519SharedSecret() {
  uint8_t peer[32], secret[32];
  // The peer gets a real public value, made from the first 32 bytes of kMessage, so both sides
  // multiply the same point by kSeed.
  X25519PublicValue(peer, kMessage);
  EVP_PKEY* key = OpensslKey(EVP_PKEY_X25519, kSeed);
  EVP_PKEY* peerKey = EVP_PKEY_new_raw_public_key(EVP_PKEY_X25519, nullptr, peer, 32);
  EVP_PKEY_CTX* context = EVP_PKEY_CTX_new(key, nullptr);
  // Done before the row starts, so that only the derivation itself is timed.
  Check(EVP_PKEY_derive_init(context) == 1 && EVP_PKEY_derive_set_peer(context, peerKey) == 1);
  Compare(
      "X25519 shared secret", 1, "op/s", [&] { Check(X25519ScalarMult(secret, kSeed, peer)); },
      [&] {
        // OpenSSL reads the room in the buffer from size and writes the length back, so it is set
        // anew for each call.
        size_t size = sizeof secret;
        Check(EVP_PKEY_derive(context, secret, &size) == 1);
      });
  EVP_PKEY_CTX_free(context);
  EVP_PKEY_free(peerKey);
  EVP_PKEY_free(key);
}

void Ed25519KeyPair() {
  uint8_t seed[32], publicKey[32], privateKey[64];
  Compare(
      "Ed25519 key pair", 1, "op/s",
      [&] {
        Check(Ed25519CreateSeed(seed));
        Ed25519CreateKeyPair(publicKey, privateKey, seed);
      },
      [] { OpensslGenerate(EVP_PKEY_ED25519); });
}

// The sign row has to come first, as it fills the signature that the verify row reads. OpenSSL's
// side writes it last, so our own verification also shows that the two libraries agree on a
// signature.
void Ed25519SignAndVerify() {
  uint8_t publicKey[32], privateKey[64], signature[64];
  Ed25519CreateKeyPair(publicKey, privateKey, kSeed);
  EVP_PKEY* key = OpensslKey(EVP_PKEY_ED25519, kSeed);
  EVP_MD_CTX* signer = EVP_MD_CTX_new();
  EVP_MD_CTX* verifier = EVP_MD_CTX_new();
  Compare(
      "Ed25519 sign", 1, "op/s",
      [&] { Ed25519Sign(signature, kMessage, sizeof kMessage, privateKey); },
      [&] {
        size_t size = sizeof signature;
        // OpenSSL 3.5 wants this before each signature.
        Check(EVP_DigestSignInit(signer, nullptr, nullptr, nullptr, key) == 1 &&
              EVP_DigestSign(signer, signature, &size, kMessage, sizeof kMessage) == 1);
      });
  Compare(
      "Ed25519 verify", 1, "op/s",
      [&] { Check(Ed25519Verify(signature, kMessage, sizeof kMessage, publicKey)); },
      [&] {
        Check(EVP_DigestVerifyInit(verifier, nullptr, nullptr, nullptr, key) == 1 &&
              EVP_DigestVerify(verifier, signature, 64, kMessage, sizeof kMessage) == 1);
      });
  EVP_MD_CTX_free(verifier);
  EVP_MD_CTX_free(signer);
  EVP_PKEY_free(key);
}

// What an SSH connection sends while it moves a file.
constexpr size_t kPacketLength = 32768;
// 32,768 bytes are 0.032768 MB, in units of a million bytes.
constexpr double kPacketMegabytes = kPacketLength / 1e6;
// Shared by the packet rows, which encrypt it in place again and again. Only the work counts; no
// row looks at the contents.
uint8_t packet[kPacketLength];
uint8_t tag[16];

// Neither side starts the keystream anew for a packet, so this is the rate of the bare stream
// without the set-up that Seal does.
void ChaCha20Packet() {
  ChaCha20State state;
  ChaCha20KeySetup(state, kSeed, 32);
  CryptoPP::ChaCha::Encryption theirs;
  theirs.SetKeyWithIV(kSeed, 32, kMessage);
  Compare(
      "ChaCha20", kPacketMegabytes, "MB/s",
      [&] { ChaCha20Crypt(state, packet, packet, kPacketLength); },
      [&] { theirs.ProcessData(packet, packet, kPacketLength); });
}

// Ours takes the key with every call, while theirs got it once before the row.
void Poly1305Packet() {
  CryptoPP::Poly1305TLS theirs(kSeed, 32);
  Compare(
      "Poly1305", kPacketMegabytes, "MB/s", [] { Poly1305Auth(tag, packet, kPacketLength, kSeed); },
      [&] { theirs.CalculateDigest(tag, packet, kPacketLength); });
}

// All that the packet cipher does: the length under its own key, a new authentication key, the
// body.
void Seal(ChaCha20State& body, ChaCha20State& header, size_t length) {
  // Encrypting zeros in place leaves the keystream itself, which becomes the key for Poly1305.
  uint8_t key[32] = {};
  ChaCha20SetNonce(body, kMessage);
  ChaCha20Crypt(body, key, key, sizeof key);
  // Block 0 of the body's stream went into the authentication key, so the data starts at block 1.
  ChaCha20SetCounter(body, 1);
  ChaCha20SetNonce(header, kMessage);
  ChaCha20Crypt(header, packet, packet, 4);
  // The first 4 bytes are the length and went through the header's stream, so a packet must have
  // at least 4 bytes; with fewer, the unsigned subtraction would wrap.
  ChaCha20Crypt(body, packet + 4, packet + 4, length - 4);
  // Comes last because the tag covers the encrypted length and the encrypted body.
  Poly1305Auth(tag, packet, length, key);
}

// OpenSSL has the construction of RFC 8439, which does the same work.
void ChaCha20Poly1305BesideOpenSsl() {
  ChaCha20State body, header;
  ChaCha20KeySetup(body, kSeed, 32);
  ChaCha20KeySetup(header, kSeed, 32);
  EVP_CIPHER_CTX* theirs = EVP_CIPHER_CTX_new();
  // Sets the cipher and its key once; each packet then brings only its nonce.
  Check(EVP_EncryptInit_ex(theirs, EVP_chacha20_poly1305(), nullptr, kSeed, nullptr) == 1);
  Compare(
      "ChaCha20-Poly1305, 32 KiB", kPacketMegabytes, "MB/s",
      [&] { Seal(body, header, kPacketLength); },
      [&] {
        int length;
        // Null for cipher and key keeps those already set. EVP_EncryptFinal_ex finishes the tag
        // inside the context but writes no bytes for a stream cipher, so tag merely gives it
        // somewhere to point.
        Check(EVP_EncryptInit_ex(theirs, nullptr, nullptr, nullptr, kSeed) == 1 &&
              EVP_EncryptUpdate(theirs, packet, &length, packet, kPacketLength) == 1 &&
              EVP_EncryptFinal_ex(theirs, tag, &length) == 1);
      });
  EVP_CIPHER_CTX_free(theirs);
}

// Does the steps of Seal with Crypto++. The length must be from 4 to kPacketLength, the size of
// the shared buffer. Short packets show the cost of the set-up, which long ones hide.
void ChaCha20Poly1305Packet(const char* name, size_t length) {
  ChaCha20State body, header;
  ChaCha20KeySetup(body, kSeed, 32);
  ChaCha20KeySetup(header, kSeed, 32);
  CryptoPP::ChaCha::Encryption theirBody, theirHeader;
  theirBody.SetKeyWithIV(kSeed, 32, kMessage);
  theirHeader.SetKeyWithIV(kSeed, 32, kMessage);
  CryptoPP::Poly1305TLS theirTag(kSeed, 32);
  Compare(
      name, length / 1e6, "MB/s", [&] { Seal(body, header, length); },
      [&] {
        // A whole block of 64 bytes, though Poly1305 takes 32. The body's stream then stands at
        // block 1 by itself, where Seal has to set the counter.
        uint8_t key[64] = {};
        theirBody.Resynchronize(kMessage);
        theirBody.ProcessData(key, key, sizeof key);
        theirHeader.Resynchronize(kMessage);
        theirHeader.ProcessData(packet, packet, 4);
        theirBody.ProcessData(packet + 4, packet + 4, length - 4);
        theirTag.SetKey(key, 32);
        theirTag.CalculateDigest(tag, packet, length);
      });
}

// Beside the code that a connection without UMAC would use.
void UmacPacket(const char* name, int type) {
  DigestContext* context = nullptr;
  Check(DigestContextCreate(&context, type, kSeed) == 0);
  CryptoPP::HMAC<CryptoPP::SHA256> theirs(kSeed, 32);
  // HMAC-SHA-256 gives 32 bytes, too many for the shared tag of 16.
  uint8_t theirTag[32];
  Compare(
      name, kPacketMegabytes, "MB/s",
      [&] {
        // Set anew each time, since DigestContextFinal takes a pointer to it and may change it.
        size_t length = sizeof tag;
        DigestContextUpdate(context, packet, kPacketLength);
        Check(DigestContextFinal(context, tag, &length, kMessage) == 0);
      },
      [&] { theirs.CalculateDigest(theirTag, packet, kPacketLength); });
  DigestContextFree(context);
}

}  // namespace

int main() {
  std::printf("%-28s %12s %12s %-6s %6s\n", "", "ours", "OpenSSL", "", "ratio");
  X25519KeyPair();
  X25519SharedSecret();
  Ed25519KeyPair();
  Ed25519SignAndVerify();
  ChaCha20Poly1305BesideOpenSsl();

  // From here on the second column belongs to another library, so the heading is printed again.
  std::printf("\n%-28s %12s %12s %-6s %6s\n", "", "ours", "Crypto++", "", "ratio");
  ChaCha20Packet();
  Poly1305Packet();
  ChaCha20Poly1305Packet("ChaCha20-Poly1305, 32 KiB", kPacketLength);
  ChaCha20Poly1305Packet("ChaCha20-Poly1305, 64 bytes", 64);
  UmacPacket("UMAC-64 (HMAC-SHA-256)", kDigestUmac64);
  UmacPacket("UMAC-128 (HMAC-SHA-256)", kDigestUmac128);
}
