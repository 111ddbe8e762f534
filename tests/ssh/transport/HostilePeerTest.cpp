/*
 * Runs a server transport against a raw socket that breaks the protocol before any keys are in
 * force, and checks how the connection ends. The test writes bytes or unencrypted packets to its
 * end of a socket pair and turns the server's event loop itself, so all happens in one thread.
 * What the server sends back is parsed for a DISCONNECT, while the owner object records the error,
 * its text and the side that closed. A table of offences covers wrong messages, and single tests
 * cover identification lines, lengths and limits.
 */
#include <fcntl.h>

#include <algorithm>
#include <functional>

#include "CommonCrypto/primitives/ByteOrder.h"
#include "ssh/packet/TransportMessages.h"
#include "ssh/transport/KexProposal.h"
#include "ssh/transport/PacketReader.h"
#include "ssh/transport/PacketWriter.h"
#include "tests/ssh/transport/TransportPair.h"

namespace SSH2 {
namespace {

using Bytes = std::vector<uint8_t>;

// A client without manners, before any key is in force.
class HostilePeerTest : public testing::Test {
 protected:
  HostilePeerTest() {
    int ends[2];
    EXPECT_EQ(socketpair(AF_UNIX, SOCK_STREAM, 0, ends), 0);
    const auto socket = MakeObject<VSelectSocket>(loop_.Get());
    EXPECT_TRUE(socket->Adopt(ends[0]));
    peer_ = ends[1];
    // Without this a read or a full send buffer would block the one thread that also runs the
    // server.
    fcntl(peer_, F_SETFL, O_NONBLOCK);
    server_->Start(socket.Get(), owner_.Get(), MakeObject<Config>().Get());
  }
  ~HostilePeerTest() override {
    server_->Close(true);
    close(peer_);
  }

  // How many of the bytes the server took before it closed or stopped reading.
  size_t Send(const Bytes& bytes) {
    size_t sent = 0;
    // Each attempt gives the server a turn to empty the socket. Twenty attempts in a row without
    // progress mean that it has closed or stopped reading.
    for (int idle = 0; sent < bytes.size() && idle < 20;) {
      // The server may have closed its end already; MSG_NOSIGNAL makes that an error return
      // instead of a SIGPIPE that ends the test process.
      const ssize_t count = send(peer_, bytes.data() + sent, bytes.size() - sent, MSG_NOSIGNAL);
      if (count > 0) sent += static_cast<size_t>(count);
      idle = count > 0 ? 0 : idle + 1;
      loop_->RunOnce(nullptr, 0);
    }
    return sent;
  }
  size_t Send(std::string_view text) { return Send(Bytes(text.begin(), text.end())); }

  Bytes MakePacket(const SSHPacket& message) {
    // Prepare has to come first, as it returns the size of the buffer that Write fills. The writer
    // has no keys, so the packet is plain.
    Bytes wire(writer_.Prepare(message, message.GetLength()));
    EXPECT_TRUE(writer_.Write(message, wire.data()));
    return wire;
  }

  // The reason of the DISCONNECT that ends what the server says; 0 without one.
  uint32_t ReadDisconnect() {
    Bytes received;
    uint8_t part[65536];
    bool isClosed = false;
    for (int turns = 0; turns < 100 && !isClosed; ++turns) {
      loop_->RunOnce(nullptr, 10);
      // The socket is still drained after the close is noticed, because the DISCONNECT is sent
      // just before it.
      isClosed = owner_->closeCount > 0;
      while (true) {
        const ssize_t count = read(peer_, part, sizeof part);
        if (count <= 0) break;
        received.insert(received.end(), part, part + count);
      }
    }
    std::span<uint8_t> rest(received);
    // The server's identification line comes before its packets and has to be skipped, or the
    // reader would take its letters for a length.
    const auto line = std::ranges::find(rest, '\n');
    if (line == rest.end()) return 0;
    rest = rest.subspan(line - rest.begin() + 1);
    PacketReader reader;
    while (reader.Read(rest) == PacketReader::Result::Packet) {
      if (reader.GetPayload()[0] == SSH_MSG_DISCONNECT) {
        // The reason follows the one byte of the message number.
        return LoadBig<uint32_t>(&reader.GetPayload()[1]);
      }
      rest = rest.subspan(reader.GetConsumed());
    }
    return 0;
  }

  const VUnknownPointer<VSelector> loop_ = MakeObject<VSelector>();
  const VUnknownPointer<Owner> owner_ = MakeObject<Owner>();
  const TransportPointer server_ = CreateServerTransport(/*loopCheck=*/true);
  int peer_;
  PacketWriter writer_;
};

SSHPacketPointer MakeKexInit(const char* marker = "ext-info-c") {
  KexProposal proposal;
  // The marker travels as the last entry of the list of methods, which is how a client announces
  // an ability such as strict key exchange.
  proposal.kexMethods = VString("curve25519-sha256,") + marker;
  proposal.hostKeys = "ssh-ed25519";
  proposal.toServer = proposal.toClient = {"aes128-ctr", "hmac-sha2-256", "none"};
  return proposal.Write();
}

SSHPacketPointer MakeMessage(uint8_t number, std::string_view string = {}) {
  const SSHPacketPointer message = SSHPacket::Message(number);
  message->PutString(string);
  return message;
}

SSHPacketPointer MakeUnreadableDebug() {
  const SSHPacketPointer message = SSHPacket::Message(SSH_MSG_DEBUG);
  message->PutBoolean(true);
  // The byte 0xFF doesn't occur in UTF-8.
  message->PutString("\xff\xff");
  message->PutString("en");
  return message;
}

SSHPacketPointer MakeKexInitWithEndlessList() {
  const SSHPacketPointer message = SSHPacket::Message(SSH_MSG_KEXINIT);
  message->PutRandomBytes(16);
  // After the 16 bytes of the cookie comes a list that claims 4 GiB, far more than the packet
  // holds.
  message->PutUInt32(0xFFFFFFFF);
  message->PutString("curve25519-sha256");
  return message;
}

constexpr char kStrict[] = "kex-strict-c-v00@openssh.com";

struct Offence {
  const char* name;
  std::function<std::vector<SSHPacketPointer>()> makeMessages;
  // `reason` is the code in the DISCONNECT that the peer reads, where 2 is a protocol error and 3
  // a failed key exchange; `error` is what the server's own side is told.
  uint32_t reason;
  uint32_t error;
};

const Offence kOffences[] = {
    {"a service before the keys",
     [] { return std::vector{MakeMessage(SSH_MSG_SERVICE_REQUEST, "ssh-userauth")}; }, 2,
     msg::PacketInvalid},
    {"a log-in before the keys",
     [] {
       return std::vector{MakeKexInit(kStrict), MakeMessage(50, "root")};
     },
     2, msg::StrictKexViolation},
    {"extensions before the keys", [] { return std::vector{MakeMessage(SSH_MSG_EXT_INFO)}; }, 2,
     msg::PacketInvalid},
    {"a second KEXINIT",
     [] {
       return std::vector{MakeKexInit(), MakeKexInit()};
     },
     3, msg::KexInitUnexpected},
    {"NEWKEYS without a key exchange",
     [] {
       return std::vector{MakeKexInit(), SSHPacket::Message(SSH_MSG_NEWKEYS)};
     },
     2, msg::NewKeysUnexpected},
    {"something before a strict KEXINIT",
     [] {
       // An IGNORE is harmless by itself. It becomes a violation in hindsight, when the KEXINIT
       // after it asks for the strict exchange, in which KEXINIT must be the first packet.
       return std::vector{MakeMessage(SSH_MSG_IGNORE), MakeKexInit(kStrict)};
     },
     2, msg::StrictKexViolation},
    {"something during a strict key exchange",
     [] {
       return std::vector{MakeKexInit(kStrict), MakeMessage(SSH_MSG_IGNORE)};
     },
     2, msg::StrictKexViolation},
    {"a DEBUG message that is no UTF-8", [] { return std::vector{MakeUnreadableDebug()}; }, 2,
     msg::PacketInvalid},
    {"a list without end", [] { return std::vector{MakeKexInitWithEndlessList()}; }, 2,
     msg::PacketInvalid},
    {"a value that is no point of the curve",
     [] {
       // Message 30 carries the client's public value, which for curve25519 must have 32 bytes;
       // "short" has five.
       return std::vector{MakeKexInit(), MakeMessage(30, "short")};
     },
     3, msg::UnexpectedKexError},
    {"no algorithm in common",
     [] {
       const SSHPacketPointer message = SSHPacket::Message(SSH_MSG_KEXINIT);
       message->PutRandomBytes(16 + 4);
       // Keeps the message number and the 16 bytes of the cookie, 17 in all, and drops the 4
       // random bytes too many. Ten lists, a flag and a reserved number then complete a
       // well-formed KEXINIT that matches nothing.
       message->Truncate(17);
       for (int i = 0; i < 10; ++i) message->PutString("nonsense");
       message->PutBoolean(false);
       message->PutUInt32(0);
       return std::vector{message};
     },
     3, msg::NoCommonAlgorithms},
};

class OffenceTest : public HostilePeerTest, public testing::WithParamInterface<Offence> {};

TEST_P(OffenceTest, EndsInTheRightDisconnect) {
  Send("SSH-2.0-Hostile\r\n");
  // The server may close after the first message; sending the rest then simply gets nowhere.
  for (const SSHPacketPointer& message : GetParam().makeMessages()) Send(MakePacket(*message));
  EXPECT_EQ(ReadDisconnect(), GetParam().reason);
  EXPECT_EQ(owner_->error, GetParam().error) << std::hex << owner_->error;
  EXPECT_EQ(owner_->initiator, CloseInitiator::ThisSide);
}

INSTANTIATE_TEST_SUITE_P(Offences, OffenceTest, testing::ValuesIn(kOffences), [](const auto& info) {
  std::string name = info.param.name;
  // GoogleTest accepts only letters, digits and underscores here, so "a second KEXINIT" becomes
  // "a_second_KEXINIT".
  std::ranges::replace_if(
      name, [](char c) { return !isalnum(c); }, '_');
  return name;
});

TEST_F(HostilePeerTest, LineThatIsNoIdentificationEndsTheConnection) {
  Send("GET / HTTP/1.1\r\n");
  EXPECT_EQ(owner_->error, msg::IdentificationInvalid);
}

TEST_F(HostilePeerTest, NamesOfAlgorithmsAreSafeToShow) {
  Send("SSH-2.0-Hostile\r\n");
  Send(MakePacket(*MakeKexInit("\x1B[2J\n")));
  VString names;
  EXPECT_TRUE(server_->GetPeerKexAlgorithms(names));
  // The escape character and the line break each become a dot, so a list from the peer can't steer
  // the terminal or forge a line where it's shown.
  EXPECT_EQ(names, "curve25519-sha256,.[2J.");
}

TEST_F(HostilePeerTest, ServerDoesNotTalkToItself) {
  // With the loop check on, a peer of this identification is taken for the server itself.
  Send("SSH-2.0-Test_1\r\n");
  EXPECT_EQ(ReadDisconnect(), 1u);
  EXPECT_EQ(owner_->error, msg::ConnectionLoops);
}

TEST_F(HostilePeerTest, IdentificationWithoutEndTakesNoMemory) {
  // A line needs its '\n', and ten million '\r' bring none. The server has to give up early; the
  // bound leaves room for what the socket's own buffers take.
  EXPECT_LT(Send("SSH-2.0-" + std::string(10'000'000, '\r')), 1'000'000u);
  EXPECT_EQ(owner_->error, msg::IdentificationInvalid);
}

TEST_F(HostilePeerTest, LengthOverTheLimitIsRefusedAtOnce) {
  Send("SSH-2.0-Hostile\r\n");
  // The length is 0x000445A4, or 279972, with a padding of 4. Only these 8 bytes are sent, so the
  // refusal can't depend on the arrival of the rest.
  Send(Bytes{0, 4, 0x45, 0xA4, 4, 0, 0, 0});
  EXPECT_EQ(ReadDisconnect(), 2u);
  EXPECT_EQ(owner_->error, msg::PacketHeaderInvalid);
}

// The client goes on asking, and never completes its key exchange.
TEST_F(HostilePeerTest, AnswersThatWaitForAKeyExchangeHaveALimit) {
  Send("SSH-2.0-Hostile\r\n");
  const Bytes question = MakePacket(*MakeMessage(25));
  Bytes flood;
  // One packet can be repeated as it is, because without keys nothing in it depends on its
  // sequence number.
  for (int i = 0; i < 100'000; ++i) flood.insert(flood.end(), question.begin(), question.end());
  Send(flood);
  EXPECT_EQ(ReadDisconnect(), 3u);
}

TEST_F(HostilePeerTest, PeersDisconnectIsNotAnswered) {
  Send("SSH-2.0-Hostile\r\n");
  const SSHPacketPointer message = SSHPacket::Message(SSH_MSG_DISCONNECT);
  message->PutUInt32(20);
  message->PutString("bye\x1B[2J");
  message->PutString("en");
  Send(MakePacket(*message));
  // 0 means that no DISCONNECT came back. The peer is noted as the one that closed, and the escape
  // character in its text is shown as a space.
  EXPECT_EQ(ReadDisconnect(), 0u);
  EXPECT_EQ(owner_->error, msg::DisconnectUnknownCode);
  EXPECT_EQ(owner_->initiator, CloseInitiator::Peer);
  EXPECT_EQ(owner_->text, L"Received unknown disconnect code 20.\nbye [2J\n");
}

}  // namespace
}  // namespace SSH2
