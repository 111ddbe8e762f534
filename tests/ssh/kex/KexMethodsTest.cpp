/*
 * Checks the key exchange methods by passing messages between a server and a client in a KexPair,
 * or by handing one side a message made by the test. The KexMethods fixture sets up the registered
 * methods, the host keys and a table of two groups once for the suite, because these are shared by
 * the whole process. Its tests cover that both sides get equal keys, that unsound values, groups
 * and host keys are refused, and that messages count only in their turn. The last tests compare
 * the built-in primes with those of OpenSSL and check how the file of groups is read.
 */
#include <gtest/gtest.h>
#include <openssl/bn.h>

#include "ssh/kex/GexModuli.h"
#include "ssh/kex/IDiffieHellmanGroupExchange.h"
#include "ssh/kex/KexMethods.h"
#include "ssh/kex/StandardPrimes.h"
#include "ssh/packet/SshMessages.h"
#include "ssh/transport/HostKeys.h"
#include "tests/ssh/kex/KexPair.h"
#include "tests/support/TemporaryFolder.h"

namespace SSH2 {
namespace {

using CryptoPP::Integer;
using Bytes = std::vector<uint8_t>;

// The sink of a client that wants groups of certain sizes.
class GroupWish final : public VUnknown<ITransportSink> {
 public:
  // A separate object, because both it and GroupWish are reference counted and have interfaces of
  // their own.
  struct Sizes final : public VUnknown<IDiffieHellmanGroupExchange> {
    void GetGroupSizes(int32_t* minimumOut, int32_t* preferredOut) override {
      *minimumOut = minimum, *preferredOut = preferred;
    }
    void OnPrimeSize(uint32_t bits) override { chosen = bits; }

    int32_t minimum = 1024, preferred = 2048;
    // Stays 0 if no group was agreed on.
    uint32_t chosen = 0;
  };

  uint32_t QueryInterface(const InterfaceId& id, void** out) override {
    if (id != IDiffieHellmanGroupExchange::kInterfaceId) return VUnknown::QueryInterface(id, out);
    // The caller gets a reference that it will release. As sizes is a plain member, its count must
    // not drop to zero through that.
    sizes.AddRef();
    *out = static_cast<IDiffieHellmanGroupExchange*>(&sizes);
    return 0;
  }
  void OnConnected() override {}
  void OnClosed(const IReportMessageParams&, CloseInitiator, uint32_t,
                const VConfigFixupOffer*) override {}
  void OnStateChange(TransportPhase) override {}
  void OnReportMessage(const IReportMessageParams&, int, uint32_t) override {}
  bool OnDebugText(const VUnicodeString&, int, uint32_t) override { return false; }
  int GetDebugLevel() override { return 0; }

  Sizes sizes;
};

class KexMethods : public testing::Test {
 protected:
  static void SetUpTestSuite() {
    RegisterKexMethods();
    // Lives only in this function, so keys and groups must be read from it here.
    const TemporaryFolder folder;
    for (const std::string type : {"ed25519", "ecdsa", "rsa"}) {
      const std::string path = folder / type;
      // Needs ssh-keygen on the machine; without it the setup of the suite fails.
      ASSERT_EQ(system(("ssh-keygen -q -N '' -t " + type + " -f " + path).c_str()), 0);
      ASSERT_TRUE(LoadHostKey(VUnicodeString(path.c_str()).c_str()));
    }
    // Two lines of Debian's file, with 2048 and 3072 bits.
    WriteTestFile(folder / "primes", std::string(kPrimes));
    VReportMessageParams error;
    ASSERT_TRUE(LoadGexModuliTable(VUnicodeString((folder / "primes").c_str()).c_str(), error));
  }
  static void TearDownTestSuite() {
    ClearHostKeys();
    ClearKexMethods();
  }

  // The size field is one less than the number of bits, so 3071 stands for 3072. The larger group
  // comes first, so taking the first line that is large enough would be wrong for a wish of 2048.
  static constexpr std::string_view kPrimes =
      "20220714111939 2 6 100 3071 2 "
      "C60003BD3BEA8A30306CD503D00EFB4ED2BF6A45DEA568495ABAF8D2D53A1E0BA1D2C2D3648219C03F47"
      "CD52B677D72316114A3882A8A3EB62C4F002DB326C27811A36E332D121EE420DDDF830741F14AA96AC0D"
      "2AEB5A80BF31CD18D4E3C02A22BD1986A906EEC3D635669FF26DD25A73FD7650666B101D6C42B0A58D96"
      "331E0666C990B56E4F0A5649C76FC7BA599A6DBE245F3A2F16AA4A9216B3AFAA93FE40BBB1149A657C93"
      "4EC408C063B7130027EF7624C721931FECB563EF32C68E9C275A6A9F8BBF5428CBAED0987CD0EB4BF1BF"
      "7AC6F33C37FD88C7A026ABD735F0CD7395A4A22DB22B26C78823FB3BDC98150A82573259E64F407A2B3C"
      "017D2E9933E64EF5DDABDD3E748D507D21FF4F7B3450F2640E51DF3993B067DB952F8CD179BE38900093"
      "4363E209ACF6235D1E9D07D3B0E865C4F9EA6EEB91D2B46B8032B2A3890E4DCA5905E269BD5BF2810548"
      "243F13FB13691E5346533538503C9CAA0E56DBE759C182BD04663461B435B8D7A20D69DE33D98AFAA302"
      "B86A40451D63\n"
      "20220714110357 2 6 100 2047 2 "
      "E98F2A209BA9F4C8C1FFB02490E599A99FBE28F6A053E240A4BD5FEDE80B23FEA8A1476E9EF6605A4B4B"
      "41CC74CB945C7E168A91DB112424480A85CBF5853234B9B1F60F030D38F678BA80AE1461F716C463D739"
      "6151EB5F037CC88690FEEF8D16A1B67F56C11874DB5AA3D541BEFF390077C79C86434EDBC2B46821D2AE"
      "5D2FA4FFF1B086B07669B09498EA11B0FE26C773F79ACA044E085E0BA43BBE1EBE954AA1EC7A465A3232"
      "699E54958B1760AB7A04D9627EC1810970706C96B58BF84999EBED8846D8B384CB945BF782141B1BE2B7"
      "C0E04D531A2334DB41BBFD1BEA428C5FD22F50BABDBDFCC5B848F64CBA8D039636311F8D844DFFFBD77A"
      "429A9923\n";
};

// Whether what one side enciphers and authenticates is what the other side expects.
void ExpectSameKeys(IKexMethod& sender, IKexMethod& receiver) {
  // Both sides are given the same hash as session id, so a difference in the results can come only
  // from their keys.
  const SSHPacket::Bytes session = sender.GetExchangeHash();
  const Bytes plain(64, 'x');
  Bytes data = plain;
  sender.CreateSendCipher("aes256-ctr", session)->Encrypt(data.data(), data.size());
  // A cipher that changes nothing would pass the comparison below.
  EXPECT_NE(data, plain);
  receiver.CreateReceiveCipher("aes256-ctr", session)->Decrypt(data.data(), data.size());
  EXPECT_EQ(data, plain);

  const auto mac = sender.CreateSendMac("hmac-sha2-512", session);
  Bytes tag(mac->GetTagLength());
  // The 7 is the packet's sequence number, which goes into the tag; the receiver has to check with
  // the same one.
  mac->Compute(7, data.data(), data.size(), tag.data());
  EXPECT_TRUE(receiver.CreateReceiveMac("hmac-sha2-512", session)
                  ->Verify(7, data.data(), data.size(), tag.data()));
}

TEST_F(KexMethods, BothSidesGetTheSameKeys) {
  constexpr const char* kNames[] = {"diffie-hellman-group-exchange-sha256",
                                    "diffie-hellman-group-exchange-sha1",
                                    "diffie-hellman-group15-sha512",
                                    "diffie-hellman-group16-sha512",
                                    "diffie-hellman-group17-sha512",
                                    "diffie-hellman-group18-sha512",
                                    "diffie-hellman-group14-sha256",
                                    "diffie-hellman-group14-sha1",
                                    "diffie-hellman-group1-sha1",
                                    "ecdh-sha2-nistp256",
                                    "ecdh-sha2-nistp384",
                                    "ecdh-sha2-nistp521",
                                    "curve25519-sha256",
                                    "curve25519-sha256@libssh.org"};
  constexpr const char* kHostKeys[] = {"ssh-ed25519", "rsa-sha2-512", "ecdsa-sha2-nistp256"};
  size_t round = 0;
  for (const char* name : kNames) {
    SCOPED_TRACE(name);
    GroupWish wish;
    KexPair pair(name);
    pair.client.sink = &wish;
    ASSERT_EQ(pair.serverMethod->CheckAvailable(), IKexMethod::Availability::Include);
    // The host keys take turns, so that the 14 methods meet each of the three kinds at least four
    // times.
    pair.Start(kHostKeys[round++ % std::size(kHostKeys)]);
    pair.Run();

    // The server is done after its reply, but the client must wait until the user has accepted the
    // host key.
    ASSERT_TRUE(pair.server.sentNewKeys && pair.client.isReady);
    ASSERT_TRUE(pair.client.hostKey);
    EXPECT_FALSE(pair.client.sentNewKeys) << "before the user has accepted the key";
    pair.clientMethod->OnHostKeyAccepted();
    EXPECT_TRUE(pair.client.sentNewKeys);

    EXPECT_TRUE(std::ranges::equal(pair.serverMethod->GetExchangeHash(),
                                   pair.clientMethod->GetExchangeHash()));
    // Each direction has keys of its own, so both are tested.
    ExpectSameKeys(*pair.serverMethod, *pair.clientMethod);
    ExpectSameKeys(*pair.clientMethod, *pair.serverMethod);
  }
}

// Values go out as mpints, whose length depends on the number, as the Diffie-Hellman messages want
// them.
SSHPacketPointer MakeMessage(uint8_t number, std::initializer_list<Integer> values) {
  const SSHPacketPointer packet = SSHPacket::Message(number);
  for (const Integer& value : values) packet->PutMPInt(value);
  return packet;
}

TEST_F(KexMethods, PublicValuesThatGiveTheSecretAwayAreRefused) {
  const Integer p = GetStandardPrime(2048);
  // Anyone could predict the secret from the first four: 0 and p give 0, 1 gives 1, and p - 1
  // gives 1 or p - 1. The last equals 2 modulo p but lies outside the permitted range.
  for (const Integer& e : {Integer::Zero(), Integer::One(), p - 1, p, p + 2}) {
    KexPair pair("diffie-hellman-group14-sha256");
    pair.Start("ssh-ed25519");
    // Message 30 carries the client's public value. True means that the message was taken, even
    // though the exchange then fails.
    EXPECT_TRUE(pair.serverMethod->OnPacket(*MakeMessage(30, {e})));
    EXPECT_EQ(pair.server.error, msg::UnexpectedKexError) << e;
    EXPECT_FALSE(pair.server.isReady || pair.server.sentNewKeys);
  }

  // An uncompressed point on this curve has 1 + 32 + 32 = 65 bytes with a 4 in front; the ones
  // that follow are not the coordinates of a point. A compressed point has 33 bytes and starts
  // with 2 or 3.
  Bytes offCurve(65, 1), compressed(33, 2), lowOrder(32, 0);
  offCurve[0] = 4;
  // The number is little-endian, so this is 1, a point of low order: it leads to the same secret
  // whatever the private key is.
  lowOrder[0] = 1;
  const struct {
    const char* name;
    Bytes value;
  } cases[] = {{"ecdh-sha2-nistp256", offCurve},
               {"ecdh-sha2-nistp256", compressed},
               {"ecdh-sha2-nistp256", {0}},
               {"ecdh-sha2-nistp256", Bytes(65, 0)},
               {"curve25519-sha256", lowOrder},
               {"curve25519-sha256", Bytes(32, 0)},
               {"curve25519-sha256", Bytes(31, 9)},
               {"curve25519-sha256", Bytes(33, 9)},
               {"curve25519-sha256", {}}};
  for (const auto& [name, value] : cases) {
    KexPair pair(name);
    pair.Start("ssh-ed25519");
    const SSHPacketPointer packet = SSHPacket::Message(30);
    // Points travel as strings, not as mpints. For curve25519 exactly 32 bytes are right, hence
    // the cases with 31 and 33.
    packet->PutString(value);
    EXPECT_TRUE(pair.serverMethod->OnPacket(*packet));
    EXPECT_EQ(pair.server.error, msg::UnexpectedKexError) << name << " of " << value.size();
    EXPECT_FALSE(pair.server.isReady || pair.server.sentNewKeys);
  }
}

TEST_F(KexMethods, AClientRefusesUnsoundGroups) {
  const Integer p = GetStandardPrime(2048);
  const struct {
    const char* what;
    // The second prime has 8193 bits, one more than is allowed. A generator of 1 yields nothing
    // but 1, and p - 1 yields only 1 and p - 1, so the secret could be guessed.
    Integer prime, generator;
  } cases[] = {{"too small", GetStandardPrime(1024), 2},
               {"too large", Integer::Power2(8192) + 1, 2},
               {"even", p - 1, 2},
               {"no generator", p, 0},
               {"one element", p, 1},
               {"two elements", p, p - 1}};
  for (const auto& [what, prime, generator] : cases) {
    GroupWish wish;
    // This minimum is what makes the prime of 1024 bits too small.
    wish.sizes.minimum = 2048;
    KexPair pair("diffie-hellman-group-exchange-sha256");
    pair.client.sink = &wish;
    pair.Start("ssh-ed25519");
    // Removes the client's request, so that anything found here later would be an answer to the
    // bad group.
    pair.client.sent.clear();
    // In a group exchange, message 31 brings the server's prime and generator.
    EXPECT_TRUE(pair.clientMethod->OnPacket(*MakeMessage(31, {prime, generator})));
    EXPECT_EQ(pair.client.error, msg::UnexpectedKexError) << what;
    EXPECT_TRUE(pair.client.sent.empty()) << what;
  }
}

TEST_F(KexMethods, TheGroupFollowsTheRequest) {
  const struct {
    int32_t minimum, preferred;
    // The table holds 2048 and 3072 bits. A wish for 2049 gets the next larger group, 3072; a wish
    // for 8192 gets the largest there is, as long as it reaches the minimum. With a minimum of
    // 4096 nothing fits, and a wish for 8193 is refused although groups exist.
    uint32_t capabilities, chosen;  // 0: refused
  } cases[] = {{1024, 2048, IRemoteCapabilities::kDefault, 2048},
               {1024, 2049, IRemoteCapabilities::kDefault, 3072},
               {2049, 8192, IRemoteCapabilities::kDefault, 3072},
               {4096, 8192, IRemoteCapabilities::kDefault, 0},
               {4096, 2048, IRemoteCapabilities::kDefault, 0},
               {1024, 8193, IRemoteCapabilities::kDefault, 0},
               {1024, 3000, 0, 3072}};  // in the old form, which names no bounds
  for (const auto& [minimum, preferred, capabilities, chosen] : cases) {
    SCOPED_TRACE(testing::Message() << minimum << " to " << preferred);
    GroupWish wish;
    wish.sizes.minimum = minimum, wish.sizes.preferred = preferred;
    KexPair pair("diffie-hellman-group-exchange-sha256");
    pair.client.sink = &wish;
    // Must be set before Start, which sends the request in the form that these capabilities
    // select.
    pair.client.capabilities = capabilities;
    pair.Start("ssh-ed25519");
    pair.Run();
    EXPECT_EQ(wish.sizes.chosen, chosen);
    EXPECT_EQ(pair.client.isReady, chosen != 0);
    // The refusal comes from the server, so the error is found on its side.
    EXPECT_EQ(pair.server.error, chosen != 0 ? 0 : msg::UnexpectedKexError);
  }

  KexPair pair("diffie-hellman-group-exchange-sha256");
  // No sink is set for this client.
  pair.Start("ssh-ed25519");
  EXPECT_EQ(pair.client.error, msg::InterfaceMissing) << "nobody says which sizes are wanted";
}

TEST_F(KexMethods, AServerMustProveTheNegotiatedHostKey) {
  const struct {
    const char *serverUses, *negotiated;
    // An RSA key is the same for all three RSA algorithms, so only the signature is wrong in the
    // first two cases. In the others the key itself is of a kind that was not negotiated.
    uint32_t error;
  } cases[] = {{"rsa-sha2-256", "rsa-sha2-512", msg::SignatureInvalid},
               {"ssh-rsa", "rsa-sha2-512", msg::SignatureInvalid},
               {"ssh-ed25519", "rsa-sha2-512", msg::HostKeyUnusable},
               {"ssh-ed25519", "ssh-ed25519-cert-v01@openssh.com", msg::HostKeyUnusable}};
  for (const auto& [serverUses, negotiated, error] : cases) {
    KexPair pair("curve25519-sha256");
    // The server signs with the first algorithm, while the second is taken as the negotiated one.
    pair.Start(serverUses, negotiated);
    pair.Run();
    EXPECT_EQ(pair.client.error, error) << serverUses;
    // Without a valid proof the user isn't even asked about the key.
    EXPECT_FALSE(pair.client.isReady || pair.client.hostKey) << serverUses;
  }

  // A good signature, but over another exchange.
  KexPair pair("curve25519-sha256"), other("curve25519-sha256");
  pair.Start("ssh-ed25519");
  other.Start("ssh-ed25519");
  // The server answers the first client, but its reply goes to the second one. That client sent
  // another public value, so it computes another exchange hash, and the signature doesn't match.
  KexPair::Deliver(pair.client, *pair.serverMethod);
  KexPair::Deliver(pair.server, *other.clientMethod);
  EXPECT_EQ(other.client.error, msg::SignatureInvalid);

  KexPair weak("curve25519-sha256");
  weak.Start("rsa-sha2-256");
  SSHPacket blob;
  blob.PutString("ssh-rsa");
  blob.PutMPInt(65537);
  // The modulus has 1023 bits, which is too short.
  blob.PutMPInt(Integer::Power2(1023) - 1);
  const SSHPacketPointer reply = SSHPacket::Message(31);
  reply->PutPacket(blob);
  reply->PutString(Bytes(32, 9));
  reply->PutString("");
  EXPECT_TRUE(weak.clientMethod->OnPacket(*reply));
  // The error names the key and not the signature, so the key is judged first.
  EXPECT_EQ(weak.client.error, msg::HostKeyUnusable);
}

TEST_F(KexMethods, MessagesOutOfTurnAreNotTaken) {
  KexPair pair("curve25519-sha256");
  pair.Start("ssh-ed25519");
  // 31 is the server's own reply, so a server doesn't take it. False means that the message was
  // left alone.
  EXPECT_FALSE(pair.serverMethod->OnPacket(*SSHPacket::Message(31)));
  // Kept before Run, so that the same message can be delivered a second time.
  const SSHPacketPointer init = pair.client.sent.front();
  pair.Run();
  EXPECT_FALSE(pair.serverMethod->OnPacket(*init)) << "a second value";

  KexPair cut("diffie-hellman-group-exchange-sha256");
  cut.Start("ssh-ed25519");
  // In a group exchange the client's public value is message 32, which makes sense only after a
  // group was chosen.
  EXPECT_FALSE(cut.serverMethod->OnPacket(*SSHPacket::Message(32))) << "no group yet";
  // This is the right message for this moment, but it lacks its fields: it is taken and then
  // reported as invalid.
  EXPECT_TRUE(cut.serverMethod->OnPacket(*SSHPacket::Message(34)));
  EXPECT_TRUE(cut.server.gotInvalidPacket);
}

TEST_F(KexMethods, KnowsWhenAServerGivesUpOverItsDssKey) {
  KexPair pair("curve25519-sha256");
  EXPECT_FALSE(pair.clientMethod->WasWaitingForDssHostKey());
  pair.Start("ssh-ed25519", "ssh-dss");
  // True only between the start and the server's reply, and only if a DSS key was negotiated.
  // Before Start and after Run it is false.
  EXPECT_TRUE(pair.clientMethod->WasWaitingForDssHostKey());
  pair.Run();
  EXPECT_FALSE(pair.clientMethod->WasWaitingForDssHostKey());
}

TEST(StandardPrimes, AreThoseOfTheStandards) {
  using GetPrime = BIGNUM* (*)(BIGNUM*);
  const std::pair<unsigned, GetPrime> cases[] = {
      {1024, BN_get_rfc2409_prime_1024}, {2048, BN_get_rfc3526_prime_2048},
      {3072, BN_get_rfc3526_prime_3072}, {4096, BN_get_rfc3526_prime_4096},
      {6144, BN_get_rfc3526_prime_6144}, {8192, BN_get_rfc3526_prime_8192}};
  for (const auto& [bits, getPrime] : cases) {
    // Given a null pointer, these functions allocate the number, and the caller has to free it.
    const std::unique_ptr<BIGNUM, decltype(&BN_free)> number(getPrime(nullptr), BN_free);
    Bytes bytes(bits / 8);
    // Writes big-endian bytes, which is the order that Integer reads, and pads to the full length.
    BN_bn2binpad(number.get(), bytes.data(), static_cast<int>(bytes.size()));
    EXPECT_EQ(GetStandardPrime(bits), Integer(bytes.data(), bytes.size())) << bits;
  }
}

TEST(GexModuli, UnusableLinesArePassedOver) {
  const struct {
    const char* line;
    bool isUsable;
  } cases[] = {{"20220714110357 2 6 100 7 2 E9", true},   {"  20220714110357 2 4 100 6 5 6b", true},
               {"20220714110357 2 6 100 8 2 1E9", true},  // an odd number of digits
               {"20220714110357 4 6 100 7 2 E9", false},  // no safe prime
               {"20220714110357 2 2 100 7 2 E9", false},  // only sieved
               {"20220714110357 2 7 100 7 2 E9", false},  // composite
               {"20220714110357 2 6 100 8 2 E9", false},  // of another size
               {"20220714110357 2 6 100 7 2 E9x", false}, {"20220714110357 2 6 100 7 2", false}};
  const TemporaryFolder folder;
  const VUnicodeString path((folder / "primes").c_str());
  for (const auto& [line, isUsable] : cases) {
    // The comment and the empty line are skipped without a report but still counted, so the tested
    // line is number 3. It has no line break at its end and must be read all the same.
    WriteTestFile(folder / "primes", "# Time Type Tests\n\n" + std::string(line));
    VReportMessageParams report;
    // Loading succeeds even if no line is usable; the report tells of the line. Each load replaces
    // the table, so a group from the case before doesn't remain.
    EXPECT_TRUE(LoadGexModuliTable(path.c_str(), report));
    EXPECT_EQ(HasGexModuli(), isUsable) << line;
    if (isUsable) {
      EXPECT_EQ(report.GetMessageId(), 0u) << line;
    } else {
      EXPECT_EQ(report.GetMessageId(), msg::PrimesLineUnusable) << line;
      EXPECT_EQ(report.GetInserts()[0], VUnicodeString(L"3"));
    }
  }

  VReportMessageParams report;
  EXPECT_FALSE(LoadGexModuliTable(VUnicodeString((folder / "none").c_str()).c_str(), report));
  // If the file can't be opened, the system's error number serves as the message id.
  EXPECT_EQ(report.GetMessageId(), uint32_t{ENOENT});
  // Having no path is not an error and leaves the table empty.
  EXPECT_TRUE(LoadGexModuliTable(nullptr, report));
  EXPECT_FALSE(HasGexModuli());
}

}  // namespace
}  // namespace SSH2
