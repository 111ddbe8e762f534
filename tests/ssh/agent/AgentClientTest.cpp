#include "ssh/agent/AgentClient.h"

#include <gtest/gtest.h>

#include "ssh/agent/AgentKeyStore.h"
#include "ssh/agent/AgentMessages.h"
#include "ssh/keys/KeyBytes.h"
#include "tests/support/ScriptedSocket.h"

using namespace std::string_literals;

namespace SSH2 {
namespace {

std::string Framed(const std::string& bytes) {
  SSHPacket packet;
  packet.PutString(bytes);
  return std::string(AsText(packet.GetView()));
}

struct Listener final : VUnknown<IAgentSink> {
  void OnIdentityRemoved(uint32_t status) override { statuses.push_back(status); }
  void OnIdentity(uint32_t status, const PublicKey* key) override {
    statuses.push_back(status);
    if (key) lastKey = key->Clone();
  }
  void OnSignature(uint32_t status, SSHPacket::Bytes bytes) override {
    OnRsaResponse(status, bytes);
  }
  void OnRsaResponse(uint32_t status, SSHPacket::Bytes bytes) override {
    statuses.push_back(status);
    result = AsText(bytes);
  }

  std::vector<uint32_t> statuses;
  std::unique_ptr<PublicKey> lastKey;
  std::string result;
};

struct AgentClientTest : testing::Test {
  AgentClientTest() {
    setenv("SSH_AUTH_SOCK", "/agent", 1);
    key->Generate(1024);
  }
  ~AgentClientTest() override { agent->Close(); }

  void Connect() {
    agent->SetSink(listener.Get());
    agent->Connect();
  }
  void Expect(const std::vector<uint32_t>& statuses) {
    EXPECT_EQ(std::exchange(listener->statuses, {}), statuses);
  }

  const std::unique_ptr<PrivateKey> key = CreatePrivateKey("ssh-rsa");
  const VUnknownPointer<ScriptedSocket> socket = MakeObject<ScriptedSocket>();
  const VUnknownPointer<Listener> listener = MakeObject<Listener>();
  const AgentPointer agent = CreateAgentClient([this] { return socket; }, nullptr);
};

TEST_F(AgentClientTest, EveryBadReplyEndsTheRequest) {
  for (const std::string& reply :
       {"\1\0\0\0"s, Framed(""), Framed("\5"), Framed("\6"), Framed("\77"), Framed("\14\0\0\0\1"s),
        Framed("\16" + Framed("signature"))}) {
    Connect();
    agent->RequestIdentities(AgentKeys::SSH2);
    socket->Deliver(reply, 1);
    Expect({msg::AgentOperationFailed});
  }
  agent->Sign(key->GetPublicKey(), "ssh-rsa", {});
  socket->EndStream();
  agent->Sign(key->GetPublicKey(), "ssh-rsa", {});
  Expect({msg::AgentLacksKey, msg::AgentLacksKey});
}

TEST_F(AgentClientTest, ANewRequestFailsTheOpenOneAndGetsItsOwnReply) {
  Connect();
  agent->RemoveIdentity(key->GetPublicKey(), AgentKeys::SSH2);
  agent->Sign(key->GetPublicKey(), "rsa-sha2-256-cert-v01@openssh.com", AsBytes("data"));
  EXPECT_TRUE(socket->written.ends_with(Framed("data") + "\0\0\0\2"s));
  socket->Deliver(Framed("\6") + Framed("\16" + Framed("signature")));
  Expect({msg::AgentOperationFailed, 0});
  EXPECT_EQ(listener->result, "signature");
}

TEST_F(AgentClientTest, TheStoreWaitsForKeysAndSkipsUnknownOnes) {
  SSHPacket blob;
  key->GetPublicKey().GetBlob(blob);
  const auto store = AgentKeyStore::Open(agent, AgentKeys::SSH2, listener.Get());
  EXPECT_FALSE(store->MoveNext());
  EXPECT_EQ(store->GetLastError(), msg::IoPending);
  socket->Deliver(Framed("\14\0\0\0\3"s + Framed(Framed("ssh-future")) + Framed("") +
                         Framed(std::string(AsText(blob.GetView()))) + Framed("mine") +
                         Framed("\x30\3\2\1\1") + Framed("")));
  Expect({0});
  VUnicodeString comment;
  EXPECT_TRUE(store->GetKey()->GetAttribute(L"Comment", comment) && comment == L"mine");
  ASSERT_TRUE(store->MoveNext());
  EXPECT_EQ(store->GetKey()->GetAlgorithmName(), "x509v3-sign-rsa");
  EXPECT_FALSE(store->MoveNext());
  EXPECT_EQ(store->GetLastError(), msg::ObjectNotFound);
  store->Detach();
}

TEST_F(AgentClientTest, TheStoreEndsWithoutAnAgent) {
  socket->connectStatus = ECONNREFUSED;
  const auto store = AgentKeyStore::Open(agent, AgentKeys::SSH2, listener.Get());
  EXPECT_FALSE(store->MoveNext());
  EXPECT_EQ(store->GetLastError(), msg::ObjectNotFound);
  store->Detach();
}

TEST_F(AgentClientTest, SpeaksVersion1) {
  SSHPacket values;
  key->ExportOpenSSHPrivate(values);
  values.Skip(Framed("ssh-rsa").size());
  std::string n, e, d, iqmp, p, q;
  for (std::string* number : {&n, &e, &d, &iqmp, &p, &q}) {
    SSHPacket::Bytes bytes;
    values.GetMPIntInPlace(&bytes);
    *number = {static_cast<char>(bytes.size() >> 5), static_cast<char>(bytes.size() << 3)};
    *number += AsText(bytes);
  }
  const std::string zero = "\0\0\0\0"s, publicKey = "\0\0\4\0"s + e + n, session(16, 's');

  Connect();
  agent->AddIdentity(*key, AgentKeys::SSH1);
  socket->Deliver(Framed("\6"));
  agent->RequestIdentities(AgentKeys::SSH1);
  socket->Deliver(Framed("\2\0\0\0\1"s + publicKey + Framed("mine")));
  ASSERT_TRUE(listener->lastKey && listener->lastKey->Equals(key->GetPublicKey()));
  agent->RsaChallenge(*listener->lastKey, AsBytes(session), AsBytes("c"));
  socket->Deliver(Framed("\4" + std::string(16, 'r')));
  agent->RemoveIdentity(*listener->lastKey, AgentKeys::SSH1);
  socket->Deliver(Framed("\6"));
  Expect({0, msg::NoMoreFiles, 0, 0});
  EXPECT_EQ(listener->result, std::string(16, 'r'));
  EXPECT_EQ(socket->written, Framed("\7" + zero + n + e + d + iqmp + q + p + zero) + Framed("\1") +
                                 Framed("\3" + zero + e + n + "\0\10c"s + session + "\0\0\0\1"s) +
                                 Framed("\10" + publicKey));
}

}  // namespace
}  // namespace SSH2
