/*
 * Tests how two proposals are turned into one choice of algorithms, and what is said when there is
 * none. Each test starts from two equal proposals, changes some lists and compares the result. The
 * third argument tells whether a key exchange method proves the server without a host key.
 */
#include "ssh/transport/KexNegotiation.h"

#include <gtest/gtest.h>

#include "ssh/packet/SshMessages.h"

namespace SSH2 {
namespace {

KexProposal MakeProposal() {
  KexProposal proposal;
  proposal.kexMethods = "curve25519-sha256";
  proposal.hostKeys = "ssh-ed25519";
  proposal.toServer = {"aes128-ctr", "hmac-sha1", "none"};
  proposal.toClient = proposal.toServer;
  return proposal;
}

bool Never(const VString&) {
  return false;
}

TEST(KexNegotiationTest, TheClientsOrderDecidesEachDirection) {
  KexProposal client = MakeProposal(), server = MakeProposal();
  client.kexMethods = "ext-info-c,kex-strict-c-v00@openssh.com,b,a";
  server.kexMethods = "a,b,ext-info-c,kex-strict-c-v00@openssh.com";
  client.toServer.ciphers = "aes256-ctr,aes128-ctr";
  server.toServer.ciphers = "aes128-ctr,aes256-ctr";
  client.toClient = {"aes256-gcm@openssh.com", "only-mine", "zlib,none"};
  server.toClient = {"aes256-gcm@openssh.com", "only-yours", "none"};

  const KexNegotiation agreed(client, server, Never);
  EXPECT_TRUE(agreed.IsComplete());
  // The two markers stand in both lists but are no methods, so they're passed over; of "b" and "a"
  // the client's first wins.
  EXPECT_EQ(agreed.kexMethod, "b");
  EXPECT_EQ(agreed.toServer.cipher, "aes256-ctr");
  EXPECT_EQ(agreed.toServer.mac, "hmac-sha1");
  EXPECT_EQ(agreed.toClient.mac, "aes256-gcm@openssh.com");  // the cipher is also the MAC
  EXPECT_EQ(agreed.toClient.compression, "none");
  // A guess holds only if both sides put the same first, as in the comparison of `server` with
  // itself.
  EXPECT_TRUE(agreed.isGuessWrong);
  EXPECT_FALSE(KexNegotiation(server, server, Never).isGuessWrong);
}

TEST(KexNegotiationTest, OnlyAMethodThatProvesTheServerGoesWithoutAHostKey) {
  KexProposal proposal = MakeProposal();
  proposal.hostKeys = "null";
  EXPECT_FALSE(KexNegotiation(proposal, proposal, Never).IsComplete());
  // The "null" host key is accepted only because the chosen method itself proves the server.
  EXPECT_TRUE(KexNegotiation(proposal, proposal, [](const VString& method) {
                return method == "curve25519-sha256";
              }).IsComplete());
}

TEST(KexNegotiationTest, AFailureOffersWhatThisSideCouldDo) {
  const KexProposal own = MakeProposal();
  KexProposal peer = MakeProposal();
  peer.hostKeys = "ssh-rsa";
  peer.toClient.ciphers = "unheard-of,aes256-ctr,3des-cbc";
  peer.toClient.macs = "hmac-sha2-256";
  const KexNegotiation agreed(own, peer, Never);
  EXPECT_FALSE(agreed.IsComplete());

  VConfigFixupOffer offer;
  const VReportMessageParams error = agreed.DescribeFailure(peer, offer);
  EXPECT_EQ(error, msg::NoCommonAlgorithms);
  EXPECT_EQ(error.GetInserts()[0], L"host key, cipher to the client, MAC to the client");
  EXPECT_EQ(offer.GetCode(), VConfigFixupOffer::Code::Ciphers);
  // The offer holds the peer's ciphers that this side knows but didn't propose; "unheard-of" is
  // dropped, as enabling it would be impossible.
  EXPECT_EQ(offer.GetText(), "aes256-ctr,3des-cbc");
}

}  // namespace
}  // namespace SSH2
