/*
 * Checks keys and signatures against outside references: ssh-keygen, the RSA verifier of Crypto++
 * and answers worked out in the test. The sshsig helpers build the data that ssh-keygen signs and
 * read or write its signature file, so that each side can verify what the other made. The later
 * tests take a signature apart into its two strings, the algorithm's name and the value, and put
 * it together again through Join with one part altered. The private key tests cover the limits of
 * generation and the challenge of SSH-1.
 */
#include <cryptopp/integer.h>
#include <cryptopp/rsa.h>
#include <cryptopp/sha.h>

#include "CommonCrypto/Hasher.h"
#include "KeyTools.h"
#include "Library/VUtils/messages/PlatformMessages.h"
#include "Library/VUtils/text/Tokenize.h"
#include "ssh/keys/Armour.h"
#include "ssh/keys/DSAPublicKey.h"
#include "ssh/keys/ECDSAPublicKey.h"
#include "ssh/keys/RSAPrivateKey.h"
#include "ssh/keys/RsaAdapter.h"

using namespace SSH2;
using CryptoPP::Integer;

static constexpr char kMessage[] = "what is signed";

// What «ssh-keygen -Y» signs for a message, and the file that it keeps the signature in.
namespace sshsig {

static constexpr Armour kArmour = {"-----BEGIN SSH SIGNATURE-----", "-----END SSH SIGNATURE-----",
                                   Armour::Headers::None};

// The namespace, an empty reserved field and the hash's name, which stand both in the signed data
// and in the file. The namespace has to match the "-n file" given to ssh-keygen.
static void PutHeader(SSHPacket& out) {
  out.PutString("file");
  out.PutString("");
  out.PutString("sha512");
}

// The signature covers the message's digest, not the message. The magic goes in as bare bytes
// without a length, and unlike the file this data has no version after it.
static SSHPacket MakeSignedData() {
  uint8_t digest[64];
  size_t length = sizeof digest;
  EXPECT_TRUE(ComputeDigest(kMessage, strlen(kMessage), "sha512", digest, &length));
  SSHPacket data;
  data.PutBytes("SSHSIG", 6);
  PutHeader(data);
  data.PutString(digest);
  return data;
}

static SSHPacket Read(const std::string& path) {
  const std::string file = ReadTestFile(path);
  std::string_view text = file;
  ArmouredBlock block;
  EXPECT_TRUE(ReadArmour(text, kArmour, block));
  SSHPacket packet = SSHPacket::View(AsBytes(block.body));
  packet.Skip(10);  // the magic and the version
  SSHPacket::Bytes field;
  // Key, namespace, reserved field, hash name and signature follow one another. Each read replaces
  // `field`, so the fifth one leaves the signature there.
  for (int i = 0; i < 5; ++i) packet.GetStringInPlace(&field);
  // `packet` is a view of `block`, which ends with this function, so the signature is copied into
  // a packet of its own.
  SSHPacket signature;
  signature.PutBytes(field);
  return signature;
}

static void Write(const std::string& path, const PublicKey& key, const SSHPacket& signature) {
  SSHPacket blob, body;
  key.GetBlob(blob);
  body.PutBytes("SSHSIG", 6);
  body.PutUInt32(1);
  body.PutPacket(blob);
  PutHeader(body);
  body.PutPacket(signature);
  VString text;
  AppendArmour(text, kArmour, {}, body.GetView());
  WriteTestFile(path, std::string(text));
}

}  // namespace sshsig

TEST(Signature, OpenSSHAndWeAgree) {
  TemporaryFolder folder;
  const std::string path = folder / "key", message = folder / "message";
  const SSHPacket data = sshsig::MakeSignedData();
  WriteTestFile(message, kMessage);
  for (const KeyKind& kind : kKinds) {
    if (!IsInOpenSSH("key", kind.algorithm)) continue;
    SCOPED_TRACE(kind.algorithm);
    // Old files go first, because ssh-keygen asks before it overwrites a key. `allowed` lists the
    // signer "me" with the public key, as verification needs later, and signing leaves its result
    // in message.sig.
    Shell("cd " + folder.GetPath() +
          "; rm -f key key.pub message.sig; ssh-keygen -q -N '' -f key -t " + kind.options +
          "; (printf 'me '; cat key.pub) >allowed" +
          "; ssh-keygen -q -Y sign -f key -n file message 2>/dev/null");
    const auto key = LoadPrivateKey(path);
    ASSERT_TRUE(key);
    const auto publicKey = LoadPublicKey(path + ".pub");
    EXPECT_TRUE(publicKey->Verify(data.GetView(), sshsig::Read(message + ".sig").GetView()));

    VArray<VString> names;
    VSplitString(key->GetSignatureAlgorithms(false).c_str(), names, ',');
    for (const VString& name : names) {
      SSHPacket signature;
      // The key is given the name used with certificates, yet ssh-keygen must accept the signature
      // for the plain key.
      key->SetSignatureAlgorithm((name + kCertificateEnding.data()).c_str());
      ASSERT_TRUE(key->Sign(data.GetView(), signature));
      sshsig::Write(message + ".sig", *publicKey, signature);
      Shell("cd " + folder.GetPath() +
            "; ssh-keygen -q -Y verify -f allowed -I me -n file -s message.sig <message");
    }
  }
}

static SSHPacket::Bytes Data() {
  return AsBytes(std::string_view(kMessage));
}

static SSHPacket Join(const VString& name, SSHPacket::Bytes value) {
  SSHPacket signature;
  signature.PutString(name);
  signature.PutString(value);
  return signature;
}

TEST(Signature, RefusesWhatIsMalformed) {
  for (const KeyKind& kind : kKinds) {
    SCOPED_TRACE(kind.algorithm);
    const auto key = CreatePrivateKey(kind.algorithm);
    ASSERT_TRUE(key->Generate(kind.bits));
    SSHPacket signature;
    ASSERT_TRUE(key->Sign(Data(), signature));
    const auto publicKey = key->GetPublicKey().Clone();
    EXPECT_TRUE(publicKey->Verify(Data(), signature.GetView()));
    EXPECT_FALSE(publicKey->Verify(AsBytes("else"), signature.GetView()));
    EXPECT_FALSE(publicKey->Verify({}, signature.GetView()));
    EXPECT_EQ(publicKey->GetLastError().GetMessageId(), msg::SignatureInvalid);

    SSHPacket ofNothing;
    ASSERT_TRUE(key->Sign({}, ofNothing));
    EXPECT_TRUE(publicKey->Verify({}, ofNothing.GetView()));

    // Both strings are still whole here, so the extra byte can be noticed just by checking that
    // nothing follows them.
    SSHPacket longer = signature;
    longer.PutByte(0);
    EXPECT_FALSE(publicKey->Verify(Data(), longer.GetView()));
    // Steps of 7, starting from nothing at all, cut the signature at various places in its fields
    // without trying each length.
    for (size_t length = 0; length < signature.GetLength(); length += 7) {
      EXPECT_FALSE(publicKey->Verify(Data(), signature.GetView().first(length)));
    }
    // Once an algorithm is set, a signature under another name fails, however right its numbers
    // are. Setting the name it was made under lets it pass again.
    publicKey->SetSignatureAlgorithm("rsa-sha2-256");
    EXPECT_FALSE(publicKey->Verify(Data(), signature.GetView()));
    publicKey->SetSignatureAlgorithm(kind.algorithm);
    EXPECT_TRUE(publicKey->Verify(Data(), signature.GetView()));
    // This key has been created but never given any numbers, so it has to refuse rather than
    // calculate with them.
    EXPECT_FALSE(CreatePublicKey(kind.algorithm)->Verify(Data(), signature.GetView()));
  }
}

// A signature may lack its leading zero. It may not have another one, or the modulus added to it.
TEST(Signature, RsaTakesOneNumberOnly) {
  RSAPrivateKey key;
  ASSERT_TRUE(key.Generate(1024, {}));
  RSAPublicKey publicKey = static_cast<const RSAPublicKey&>(key.GetPublicKey());
  EXPECT_EQ(publicKey.GetExponent(), 65537);

  CryptoPP::RSASS<CryptoPP::PKCS1v15, CryptoPP::SHA1>::Verifier reference(publicKey.GetModulus(),
                                                                          publicKey.GetExponent());
  std::string message;
  SSHPacket::Bytes name, value;
  SSHPacket signature;
  // Looks for a signature whose first byte is zero. With a modulus of 1024 bits that takes between
  // 128 and 256 attempts on average. This kind of signature is the same each time for the same
  // message, so the message has to grow to give a new one.
  do {
    message += 'x';
    signature.Clear();
    ASSERT_TRUE(key.Sign(AsBytes(message), signature));
    signature.GetStringInPlace(&name);
    signature.GetStringInPlace(&value);
  } while (value[0] != 0);
  const auto data = AsBytes(message);
  EXPECT_EQ(AsText(name), "ssh-rsa");
  EXPECT_TRUE(reference.VerifyMessage(data.data(), data.size(), value.data(), value.size()));
  EXPECT_TRUE(publicKey.Verify(data, Join("ssh-rsa", value.subspan(1)).GetView()));

  std::vector<uint8_t> bytes(value.begin(), value.end());
  bytes.insert(bytes.begin(), 0);
  EXPECT_FALSE(publicKey.Verify(data, Join("ssh-rsa", bytes).GetView()));
  // Adding the modulus changes nothing in the verifying calculation, as s + n and s leave the same
  // remainder. The sum nearly always still fits the usual 128 bytes, so it takes a comparison with
  // the modulus, not a check of the length, to refuse it.
  const Integer sum = Integer(value.data(), value.size()) + publicKey.GetModulus();
  bytes.resize(sum.ByteCount());
  sum.Encode(bytes.data(), bytes.size());
  EXPECT_FALSE(publicKey.Verify(data, Join("ssh-rsa", bytes).GetView()));
}

TEST(Signature, DsaAndEcdsaNumbersStayBelowTheOrder) {
  for (const char* algorithm : {"ssh-dss", "ecdsa-sha2-nistp521"}) {
    SCOPED_TRACE(algorithm);
    const auto key = CreatePrivateKey(algorithm);
    ASSERT_TRUE(key->Generate(0));
    const auto publicKey = key->GetPublicKey().Clone();
    const auto* dsa = dynamic_cast<const DSAPublicKey*>(publicKey.get());
    const Integer order = dsa ? dsa->GetQ()
                              : static_cast<const ECDSAPublicKey&>(*publicKey)
                                    .GetCurve()
                                    .getParameters()
                                    .GetSubgroupOrder();
    // Puts r and s into the form of the algorithm: for DSA two fields of 20 bytes with leading
    // zeros kept, for ECDSA two integers that carry their own lengths.
    const auto isValid = [&](const Integer& r, const Integer& s) {
      SSHPacket value;
      if (dsa) {
        r.Encode(value.PutRoom(20), 20);
        s.Encode(value.PutRoom(20), 20);
      } else {
        value.PutMPInt(r);
        value.PutMPInt(s);
      }
      return publicKey->Verify(Data(), Join(algorithm, value.GetView()).GetView());
    };
    SSHPacket signature;
    ASSERT_TRUE(key->Sign(Data(), signature));
    SSHPacket::Bytes name, value;
    signature.GetStringInPlace(&name);
    signature.GetStringInPlace(&value);
    // The halves are r and s for DSA alone. For ECDSA they mean nothing and are replaced below.
    Integer r(value.data(), value.size() / 2), s(value.data() + value.size() / 2, value.size() / 2);
    if (!dsa) {
      SSHPacket numbers = SSHPacket::View(value);
      numbers.GetMPInt(&r);
      numbers.GetMPInt(&s);
    }
    // The unchanged pair has to pass first, or the refusals below could come from a mistake in
    // `isValid`.
    EXPECT_TRUE(isValid(r, s));
    EXPECT_FALSE(isValid(0, s));
    EXPECT_FALSE(isValid(r, 0));
    EXPECT_FALSE(isValid(r, order));
    // s + order equals s in the group, so the equation still holds and just the range check can
    // refuse it.
    EXPECT_FALSE(isValid(r, s + order));
  }
}

TEST(PrivateKey, GenerationObeys) {
  RSAPrivateKey key;
  int calls = 0;
  // Returning false asks for an end, and a single call shows that generation stops at once.
  const auto cancel = [&] {
    ++calls;
    return false;
  };
  EXPECT_FALSE(key.Generate(2048, cancel));
  EXPECT_EQ(key.GetLastError().GetMessageId(), msg::OperationAborted);
  EXPECT_EQ(calls, 1);
  EXPECT_FALSE(key.Generate(1023, {}));
  EXPECT_FALSE(key.Generate(16385, {}));
  // The curve fixes the size of an ECDSA key, so 256 bits contradict nistp384. The 0 used
  // elsewhere leaves the size to the algorithm.
  EXPECT_FALSE(CreatePrivateKey("ecdsa-sha2-nistp384")->Generate(256));
  EXPECT_FALSE(CreatePrivateKey("ssh-dss")->Generate(2048));
  EXPECT_FALSE(CreatePrivateKey("x509v3-sign-rsa"));
}

// The server's half of protocol version 1: its challenge is enciphered for the key.
TEST(PrivateKey, AnswersSsh1Challenge) {
  RSAPrivateKey key;
  ASSERT_TRUE(key.Generate(1024, {}));
  SSH1::RsaAdapter adapter, received;
  static_cast<const RSAPublicKey&>(key.GetPublicKey()).ExportToAdapter(adapter);
  SSHPacket message;
  message.PutUInt32(1024);
  SSH1::PutInteger(message, adapter.GetExponent());
  SSH1::PutInteger(message, adapter.GetModulus());
  ASSERT_TRUE(received.ReadSsh1PublicKey(message));
  RSAPublicKey publicKey;
  ASSERT_TRUE(publicKey.ImportFromAdapter(received));

  // The plain text is as long as the modulus, and its zero first byte keeps its number below it,
  // as RSA requires. The challenge is the last 32 bytes, all 7; the answer is the MD5 of these
  // followed by the session's identifier.
  std::vector<uint8_t> plain(received.GetModulusLength(), 7), challenge(plain.size());
  plain[0] = 0;
  ASSERT_TRUE(publicKey.ApplyRaw(challenge.data(), plain));
  const std::string sessionId(16, 'i'), hashed = std::string(32, 7) + sessionId;
  uint8_t expected[16];
  size_t length = sizeof expected;
  ASSERT_TRUE(ComputeDigest(hashed.data(), hashed.size(), "md5", expected, &length));

  SSHPacket answer;
  ASSERT_TRUE(key.AnswerSsh1Challenge(AsBytes(sessionId), challenge, answer));
  // The comparison includes the length, so the answer must be the 16 bytes of the digest with
  // nothing around them.
  EXPECT_TRUE(std::ranges::equal(answer.GetView(), expected));
}
