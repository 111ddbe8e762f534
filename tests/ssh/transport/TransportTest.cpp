/*
 * Takes a server and a client transport through whole connections and checks data, key changes,
 * limits on unread output, negotiation, closing and tracing. Most tests call Connect, which
 * registers a StreamService on each side and turns the loop until both exist. The client's service
 * then sends a log-in message, the server's answers it, and from there on each data packet that
 * goes out triggers the next. LogIn is a separate step: it makes the server count the client as
 * logged in, which has to happen before the client may change keys. The rekey limit, the process
 * loop and the host name resolver belong to the whole process, so they are put back after use.
 */
#include "tests/ssh/transport/TransportPair.h"

#include "Library/VUtils/loop/PendingOutput.h"
#include "Library/VUtils/loop/ProcessLoop.h"
#include "Library/VUtils/net/ProcessNetwork.h"
#include "Library/VUtils/net/VThrottleSocket.h"
#include "ssh/algorithms/AlgorithmTables.h"
#include "ssh/packet/TransportMessages.h"
#include "ssh/transport/IKexMethod.h"
#include "ssh/transport/ISmartCardSink.h"
#include "tests/support/TestClock.h"

namespace SSH2 {
namespace {

const auto* const kLibrary = testing::AddGlobalTestEnvironment(new LibraryEnvironment);

// Logs in, then sends numbered packets of channel data, a few at a time, and checks those of the
// other side.
class StreamService final : public VUnknown<Service> {
 public:
  StreamService(IPacketPump& pump, uint32_t packets) : pump_(pump), packets_(packets) {}

  void Start() override {
    sender_ = MakeObject<Sender>(*this);
    if (!pump_.GetTransport().IsServer()) pump_.SendPacket(SSHPacket::Message(kLogIn));
  }
  bool OnPacket(SSHPacket& packet) override {
    switch (packet.GetMessageNumber()) {
      case kLogIn: {
        const SSHPacketPointer success = SSHPacket::Message(kLogInSuccess);
        // The server may start compression and data only once this packet is out, so it waits for
        // OnPacketSent with this number. The client does the same when the packet arrives, and
        // both sides switch at the same point of the stream.
        success->SetSender(sender_.Get(), kLogInSuccess);
        pump_.SendPacket(success);
        return true;
      }
      case kLogInSuccess:
        OnLoggedIn();
        return true;
      case kData: {
        // The expected packet is made anew from its number, so a lost, swapped or damaged one
        // clears `intact`, which then stays false.
        SSHPacket expected;
        Fill(expected, received++);
        intact = intact && std::ranges::equal(packet.GetUnread(), expected.GetView());
        return true;
      }
      case kQuestion:
        ++questions;
        if (packet.GetRemaining() == 0) {
          pump_.SendPacket(SSHPacket::Message(shortAnswer));
        } else {
          // The answer is made after the question has been handled, by the process's dispatcher. A
          // test that asks with contents must set the process loop first, and the service must
          // still exist when the call runs.
          GetDeferredProcedureDispatcher()->QueueCall([this] { SendLongAnswer(); });
        }
        return true;
      case kAnswer:
        ++answers;
        return true;
      default:
        return false;
    }
  }
  void Ask(size_t size = 0) {
    const SSHPacketPointer question = SSHPacket::Message(kQuestion);
    memset(question->PutRoom(size), 0, size);
    pump_.SendPacket(question);
  }
  bool IsIdle() override { return ++idleQuestions, isIdle; }
  void OnTransportClosed(const IReportMessageParams&) override { sender_.Release(); }

  static constexpr uint8_t kQuestion = 80, kAnswer = 81, kData = 94;
  uint8_t shortAnswer = kAnswer;
  uint32_t received = 0, sent = 0, questions = 0, answers = 0;
  bool intact = true;
  bool isIdle = true;
  int idleQuestions = 0;

 private:
  static constexpr uint8_t kLogIn = 50, kLogInSuccess = 52;

  struct Sender : VUnknown<IPacketSender> {
    explicit Sender(StreamService& service) : service(service) {}
    void OnPacketSent(SSHPacket*, uint64_t number) override {
      // Data packets carry the number 0, so only the log-in success starts the stream, and each
      // data packet asks for its successor.
      number == kLogInSuccess ? service.OnLoggedIn() : service.SendNext();
    }
    // A plain reference doesn't keep the service alive, so the service must outlast the last
    // OnPacketSent.
    StreamService& service;
  };

  // Sizes and contents change from packet to packet; half of it can be compressed.
  static void Fill(SSHPacket& packet, uint32_t number) {
    // Packet 1 gets 7,919 bytes after the first four, packet 4 gets 31,676, and packet 5 wraps
    // round to 39,595 - 32,768 = 6,827.
    const size_t size = number * 7919 % 32768;
    uint8_t* room = packet.PutRoom(4 + size);
    uint32_t value = number;
    for (size_t i = 0; i < 4 + size; ++i) {
      if (i < size / 2) value = value * 1664525 + 1013904223;
      room[i] = static_cast<uint8_t>(value >> 24);
    }
  }
  void SendLongAnswer() {
    const SSHPacketPointer answer = SSHPacket::Message(kAnswer);
    memset(answer->PutRoom(10'000), 0, 10'000);
    pump_.SendPacket(answer);
  }
  void OnLoggedIn() {
    pump_.StartDelayedCompression();
    // Starts eight chains. Each packet that goes out calls SendNext once, so no more than eight
    // are under way at a time. With packets_ at 0 nothing is sent.
    for (int i = 0; i < 8; ++i) SendNext();
  }
  void SendNext() {
    if (sent == packets_) return;
    const SSHPacketPointer packet = SSHPacket::Message(kData);
    Fill(*packet, sent++);
    packet->SetSender(sender_.Get(), 0);
    pump_.SendPacket(packet);
  }

  IPacketPump& pump_;
  const uint32_t packets_;
  VUnknownPointer<Sender> sender_;
};

// Keeps the client's key exchange waiting until `answer` is called.
class SlowMethod final : public IKexMethod {
 public:
  explicit SlowMethod(IKexTransport& transport) : transport_(transport) {}

  static inline std::function<void()> answer;

  Availability CheckAvailable() override {
    if (transport_.IsServer()) return Availability::Exclude;
    // Holds `this`, so it may be called only while the method object exists. The answer false
    // leaves "slow" out, and the exchange goes on with the other algorithm of the list.
    answer = [this] { transport_.OnKexFilterComplete("slow", /*include=*/false); };
    return Availability::Pending;
  }
  void Start(Preamble) override {}
  bool OnPacket(SSHPacket&) override { return false; }
  SSHPacket::Bytes GetExchangeHash() const override { return {}; }
  std::unique_ptr<Cipher> CreateSendCipher(const char*, SSHPacket::Bytes) override { return {}; }
  std::unique_ptr<Cipher> CreateReceiveCipher(const char*, SSHPacket::Bytes) override { return {}; }
  std::unique_ptr<Mac> CreateSendMac(const char*, SSHPacket::Bytes) override { return {}; }
  std::unique_ptr<Mac> CreateReceiveMac(const char*, SSHPacket::Bytes) override { return {}; }

 private:
  IKexTransport& transport_;
};

class TransportTest : public testing::Test, public TransportPair {
 protected:
  // The limit holds for the whole process. Without this line the 1 MiB of StreamTest would also
  // apply to the tests after it.
  ~TransportTest() override { SetRekeyLimitMiB(1024); }

  // A failed ASSERT_TRUE leaves only this method, so callers wrap it in ASSERT_NO_FATAL_FAILURE
  // and don't go on with null services. The lambdas copy `packets` because they can be called
  // after Connect has returned.
  void Connect(uint32_t packets) {
    server->RegisterService("ssh-userauth", [=, this](IPacketPump& pump) {
      return serverService = MakeObject<StreamService>(pump, packets);
    });
    client->RegisterService("ssh-userauth", [=, this](IPacketPump& pump) {
      return clientService = MakeObject<StreamService>(pump, packets);
    });
    Start();
    ASSERT_TRUE(RunUntil([&] { return serverService && clientService; }))
        << std::hex << serverOwner->error << ' ' << clientOwner->error;
  }
  void LogIn() { server->GetPacketPump().SetService(serverService.Get()); }
  // The client reads nothing until SlowMethod::answer is called.
  void KeepClientFromReading() {
    RegisterKexMethod("slow", [](IKexTransport& transport, const char*) {
      return MakeObject<SlowMethod>(transport);
    });
    SSH2::AddKexAlgorithm("slow", "slow");
    // The first exchange is over and knew nothing of "slow". The one that Rekey starts meets it
    // and has to wait.
    config->kex = "curve25519-sha256,slow";
    // Must come before Rekey, since the server ends the connection of a client that changes keys
    // before its log-in.
    LogIn();
    client->Rekey();
  }
  void RequestService(const char* name) {
    const SSHPacketPointer request = SSHPacket::Message(SSH_MSG_SERVICE_REQUEST);
    request->PutString(name);
    client->GetPacketPump().SendPacket(request);
  }

  VUnknownPointer<StreamService> serverService, clientService;
};

// ---- Data. ----

class StreamTest : public TransportTest, public testing::WithParamInterface<AlgorithmLists> {};

TEST_P(StreamTest, SurvivesKeyChangesEveryMegabyteWithBothSidesSending) {
  constexpr uint32_t kPackets = 1000;  // 16 MB each way
  SetRekeyLimitMiB(1);
  config->lists = GetParam();
  clientOwner->debugLevel = 1;
  ASSERT_NO_FATAL_FAILURE(Connect(kPackets));
  LogIn();
  EXPECT_TRUE(RunUntil([&] {
    return serverService->received + clientService->received == 2 * kPackets ||
           serverOwner->closeCount + clientOwner->closeCount > 0;
  }));
  EXPECT_EQ(serverService->received, kPackets);
  EXPECT_EQ(clientService->received, kPackets);
  EXPECT_TRUE(serverService->intact && clientService->intact);

  int exchanges = 0;
  // Each exchange brings the client one NEWKEYS. Stepping on by one character keeps find from
  // returning the same match again.
  for (size_t at = 0; (at = clientOwner->trace.find(L"RECV : NEWKEYS", at)) != std::wstring::npos;
       ++at) {
    ++exchanges;
  }
  EXPECT_GT(exchanges, 4);
  EXPECT_EQ(judge->questions, 1);  // the key was known after the first one
}

INSTANTIATE_TEST_SUITE_P(
    Algorithms, StreamTest,
    testing::Values(AlgorithmLists{"aes256-gcm@openssh.com", "hmac-sha2-256", "none"},
                    AlgorithmLists{"chacha20-poly1305@openssh.com", "", "zlib@openssh.com"},
                    AlgorithmLists{"aes128-ctr", "umac-64-etm@openssh.com", "zlib"},
                    AlgorithmLists{"aes256-cbc", "hmac-sha1", "zlib@openssh.com"}));

TEST_F(TransportTest, SmallBuffersCarryLargePackets) {
  for (const auto& transport : {server, client}) {
    // Asking for 1 gives the smallest size, 256 bytes. Packet 4 has 31,680 bytes of contents and
    // so needs more than 120 such buffers.
    EXPECT_EQ(transport->SetReadBufferSize(1), 256u);
    EXPECT_EQ(transport->SetReadBufferCount(1), 1u);
    EXPECT_EQ(transport->SetWriteBufferSize(1), 256u);
    EXPECT_EQ(transport->SetWriteBufferCount(1), 1u);
  }
  ASSERT_NO_FATAL_FAILURE(Connect(50));
  EXPECT_TRUE(RunUntil([&] { return serverService->received + clientService->received == 100; }));
  EXPECT_TRUE(serverService->intact && clientService->intact);
}

TEST_F(TransportTest, ASmallSenderDoesNotWaitForALargeOne) {
  constexpr size_t kSize = 30'000, kPackets = 2000;
  ASSERT_NO_FATAL_FAILURE(Connect(0));
  IPacketPump& pump = server->GetPacketPump();
  // Each sender has its own count of bytes. The large sender's climbs towards 60,000,000 while the
  // small one's starts at 0, so its single packet may overtake the queue although it is handed in
  // last.
  uint64_t turn = 0, otherTurn = 0;
  for (size_t i = 0; i < kPackets; ++i) {
    const SSHPacketPointer much = SSHPacket::Message(StreamService::kAnswer);
    memset(much->PutRoom(kSize), 0, kSize);
    pump.SendInTurn(much.Get(), turn);
    turn += kSize;
  }
  pump.SendInTurn(SSHPacket::Message(StreamService::kQuestion).Get(), otherTurn);
  // Queued packets still have to go out ahead of the disconnect, so all 2,000 answers are expected
  // in the end.
  pump.Disconnect(DisconnectReason::ByApplication, VReportMessageParams(msg::ConnectionClosed));
  EXPECT_TRUE(RunUntil([&] { return clientService->questions == 1; }));
  EXPECT_LT(clientService->answers, kPackets / 2);
  EXPECT_TRUE(RunUntilClosed());
  EXPECT_EQ(clientService->answers, kPackets);
}

TEST_F(TransportTest, PeerThatReadsNoAnswersCannotAskForEver) {
  constexpr uint32_t kQuestions = 500'000;
  ASSERT_NO_FATAL_FAILURE(Connect(0));
  KeepClientFromReading();
  for (uint32_t i = 0; i < kQuestions; ++i) clientService->Ask();
  uint64_t received = 0;
  EXPECT_TRUE(
      RunUntil([&] { return std::exchange(received, server->GetBytesReceived()) == received; }));
  // The bound is 16,000,000 bytes. The server has to stop reading while its answers can't leave,
  // or they would pile up in its memory.
  EXPECT_LT(received, kQuestions * 64 / 2);

  SlowMethod::answer();
  EXPECT_TRUE(RunUntil([&] { return clientService->answers == kQuestions; }));
}

// The server sends such pieces if a client opens a channel's window byte by byte.
TEST_F(TransportTest, PeerThatReadsNoDataCannotAskForSmallPiecesForEver) {
  constexpr uint32_t kQuestions = 500'000;
  ASSERT_NO_FATAL_FAILURE(Connect(0));
  serverService->shortAnswer = StreamService::kData;
  KeepClientFromReading();
  for (uint32_t i = 0; i < kQuestions; ++i) clientService->Ask();
  uint32_t questions = 0;
  int idleTurns = 0;
  EXPECT_TRUE(RunUntil([&] {
    idleTurns = std::exchange(questions, serverService->questions) == questions ? idleTurns + 1 : 0;
    return idleTurns == 5;
  }));
  EXPECT_LT(questions, kQuestions / 2);
}

TEST_F(TransportTest, LongAnswersThatComeLaterCountByTheirSize) {
  constexpr uint32_t kQuestions = 1000;
  // Long answers go through the process's dispatcher, which needs this loop. It is unset at the
  // end because the loop is destroyed with the fixture.
  SetProcessLoop(loop.Get(), nullptr);
  ASSERT_NO_FATAL_FAILURE(Connect(0));
  KeepClientFromReading();
  // A question with contents costs the server an answer of 10,000 bytes, 10 MB for all. That
  // answer doesn't exist yet when OnPacket returns, so a limit checked only at that moment would
  // miss it.
  for (uint32_t i = 0; i < kQuestions; ++i) clientService->Ask(30'000);
  uint64_t received = 0;
  EXPECT_TRUE(
      RunUntil([&] { return std::exchange(received, server->GetBytesReceived()) == received; }));
  EXPECT_LT(serverService->questions, kQuestions / 2);

  SlowMethod::answer();
  EXPECT_TRUE(RunUntil([&] { return clientService->answers == kQuestions; }));
  SetProcessLoop(nullptr, nullptr);
}

TEST_F(TransportTest, WrapperSeesBothDirections) {
  ASSERT_NO_FATAL_FAILURE(Connect(50));
  constexpr uint32_t kRate = 1;
  const auto meter = MakeObject<VThrottleSocketSink>();
  server->WrapSocket(MakeObject<VThrottleSocket>(meter.Get(), nullptr, nullptr, kRate).Get());
  EXPECT_TRUE(RunUntil([&] { return serverService->received + clientService->received == 100; }));
  EXPECT_GT(meter->received.Request(kRate * 1024, 100'000), 0);
  EXPECT_GT(meter->sent.Request(kRate * 1024, 100'000), 0);
}

// ---- Negotiation. ----

TEST_F(TransportTest, OwnersLearnWhatWasNegotiated) {
  ASSERT_NO_FATAL_FAILURE(Connect(0));
  VString text, send, receive;
  EXPECT_TRUE(client->GetKexMethod(text));
  // Config offers curve25519-sha256. This is the older name of the same method, and the one that
  // is reported.
  EXPECT_EQ(text, "curve25519-sha256@libssh.org");
  EXPECT_TRUE(server->GetCiphers(&send, &receive));
  EXPECT_EQ(send, "aes128-ctr");
  EXPECT_TRUE(client->GetServerSigAlgs(text));
  EXPECT_EQ(text, "ssh-ed25519");
  EXPECT_TRUE(std::ranges::equal(server->GetPacketPump().GetSessionId(),
                                 client->GetPacketPump().GetSessionId()));
  EXPECT_FALSE(server->GetPacketPump().GetSessionId().empty());
}

TEST_F(TransportTest, UnknownHostKeyEndsTheConnection) {
  judge->accepts = false;
  Start();
  EXPECT_TRUE(RunUntilClosed());
  EXPECT_EQ(clientOwner->error, msg::HostKeyRejectedByUser);
  EXPECT_EQ(serverOwner->error, msg::DisconnectHostKeyNotVerifiable);
  EXPECT_EQ(serverOwner->initiator, CloseInitiator::Peer);
}

TEST_F(TransportTest, NoClientSkipsTheLogIn) {
  const auto makeService = [](IPacketPump& pump) { return MakeObject<StreamService>(pump, 0); };
  // The server knows this service and still has to refuse it, because the log-in hasn't taken
  // place.
  server->RegisterService("ssh-connection", makeService);
  // This request goes out ahead of the one for the log-in.
  judge->onQuestion = [&] { RequestService("ssh-connection"); };
  Start();
  EXPECT_TRUE(RunUntilClosed());
  EXPECT_EQ(serverOwner->error, msg::ServiceNotAvailable);
  EXPECT_EQ(clientOwner->error, msg::DisconnectServiceNotAvailable);
}

TEST_F(TransportTest, TheLogInGoesOnWhenItIsRequestedAgain) {
  ASSERT_NO_FATAL_FAILURE(Connect(0));
  const auto logIn = serverService;
  RequestService("ssh-userauth");
  EXPECT_TRUE(RunUntilClosed());
  EXPECT_EQ(clientOwner->error, msg::ServiceAcceptUnexpected);  // our client asks only once
  // The factory that Connect registered would have overwritten serverService, so an unchanged
  // pointer shows that no second service was made.
  EXPECT_EQ(serverService.Get(), logIn.Get());
}

TEST_F(TransportTest, NoClientLogsInTwice) {
  ASSERT_NO_FATAL_FAILURE(Connect(0));
  // Replacing the log-in's service stands for a finished log-in. From then on a request for
  // another one ends the connection.
  server->GetPacketPump().SetService(MakeObject<StreamService>(server->GetPacketPump(), 0).Get());
  RequestService("ssh-userauth");
  EXPECT_TRUE(RunUntilClosed());
  EXPECT_EQ(serverOwner->error, msg::ServiceAlreadyRunning);
}

TEST_F(TransportTest, ExtensionsEndWhereThePacketDoes) {
  ASSERT_NO_FATAL_FAILURE(Connect(0));
  const SSHPacketPointer packet = SSHPacket::Message(SSH_MSG_EXT_INFO);
  // Announces 4,294,967,295 extensions but brings one. Reading has to stop at the end of the
  // packet and keep what it found.
  packet->PutUInt32(0xFFFFFFFF);
  packet->PutString("server-sig-algs");
  // Differs from the ssh-ed25519 that Config announces, so the earlier extension packet can't
  // satisfy the wait below.
  packet->PutString("ssh-dss");
  server->GetPacketPump().SendPacket(packet);
  VString text;
  EXPECT_TRUE(RunUntil([&] { return client->GetServerSigAlgs(text) && text == "ssh-dss"; }));
  EXPECT_EQ(clientOwner->closeCount, 0);
}

struct HostnameSink final : VUnknown<IHostnameResolverSink> {
  void OnResolved(void*, const IReportMessageParams*, const HostnameResolution* result) override {
    names.push_back(std::string(result->name));
  }
  std::vector<std::string> names;
};

struct SlowResolver final : VUnknown<IHostnameResolver> {
  void ResolveName(IHostnameResolverSink*, void*, const char*, uint16_t, int,
                   IDeferredProcedureDispatcher*) override {}
  void ResolveAddress(IHostnameResolverSink* sink, void*, const IInternetAddress*,
                      IDeferredProcedureDispatcher*) override {
    ++questions;
    asker = sink;
  }
  int questions = 0;
  IHostnameResolverSink* asker = nullptr;
};

TEST_F(TransportTest, HostNameIsLookedUpOnceForAll) {
  ASSERT_NO_FATAL_FAILURE(Connect(0));
  const auto resolver = MakeObject<SlowResolver>();
  SetServerHostnameResolver(resolver.Get());
  const auto sink = MakeObject<HostnameSink>();
  VString name;
  // False means that the name isn't known yet. All three calls share one lookup, but each call
  // that passes a sink gets its own answer, hence two names for this sink.
  EXPECT_FALSE(server->GetRemoteFQDN(sink.Get(), nullptr, name));
  EXPECT_FALSE(server->GetRemoteFQDN(nullptr, nullptr, name));
  EXPECT_FALSE(server->GetRemoteFQDN(sink.Get(), nullptr, name));
  EXPECT_EQ(resolver->questions, 1);

  HostnameResolution result;
  result.name = "client.example";
  resolver->asker->OnResolved(nullptr, MakeObject<VReportMessageParams>().Get(), &result);
  EXPECT_EQ(sink->names, std::vector<std::string>(2, "client.example"));
  EXPECT_TRUE(server->GetRemoteFQDN(nullptr, nullptr, name));
  EXPECT_EQ(name, "client.example");
  SetServerHostnameResolver(nullptr);
}

// ---- Closing. ----

TEST_F(TransportTest, ServerDoesNotWaitForAClientThatReadsNothing) {
  const auto timers = MakeObject<VTimerQueue>();
  SetProcessLoop(loop.Get(), timers.Get());
  ASSERT_NO_FATAL_FAILURE(Connect(10'000));
  KeepClientFromReading();
  uint32_t sent = 0;
  EXPECT_TRUE(RunUntil([&] { return std::exchange(sent, serverService->sent) == sent; }));
  server->GetPacketPump().Disconnect(DisconnectReason::ByApplication,
                                     VReportMessageParams(msg::ConnectionClosed));
  loop->RunOnce(nullptr, 0);
  EXPECT_EQ(serverOwner->closeCount, 0);
  // Sets the clock a minute ahead instead of waiting that long. The time allowed for closing must
  // have run out by then.
  const TestClock later(VGetSystemTimeAsFileTime() + 60 * kFileTimeSecond);
  timers->RunDueTimers();
  EXPECT_EQ(serverOwner->closeCount, 1);
  EXPECT_FALSE(PendingOutput::KeepsProcessAlive());
  SetProcessLoop(nullptr, nullptr);
}

TEST_F(TransportTest, ClosingWaitsForABusyServiceAndForWhatItSent) {
  ASSERT_NO_FATAL_FAILURE(Connect(500));
  clientService->isIdle = false;
  client->Close(/*force=*/false);
  // A second call must not ask the service again, so idleQuestions stays at 1.
  client->Close(/*force=*/false);
  // `sent` counts packets handed to the pump, not those that arrived. The 500 received by the
  // server show that CloseQuietly lets the rest go out first.
  EXPECT_TRUE(RunUntil([&] { return clientService->sent == 500; }));
  EXPECT_EQ(clientOwner->closeCount, 0);
  EXPECT_EQ(clientService->idleQuestions, 1);

  client->GetPacketPump().CloseQuietly();
  EXPECT_TRUE(RunUntilClosed());
  EXPECT_EQ(serverService->received, 500u);
  EXPECT_EQ(clientOwner->error, 0u);
  EXPECT_EQ(clientOwner->closeCount, 1);
}

// Keeping that input would take memory, and time that grows with the square of its size.
TEST_F(TransportTest, WhatFollowsAnUnreadablePacketIsDroppedWhileClosing) {
  ASSERT_NO_FATAL_FAILURE(Connect(0));
  // A second descriptor keeps the connection open after the server has closed its own, so the test
  // can go on writing into it.
  const int peer = dup(serverDescriptor);
  server->Close(/*force=*/true);
  clientService->Ask();
  client->GetPacketPump().CloseQuietly();

  const std::string noise(1 << 16, 'x');
  EXPECT_TRUE(RunUntil([&] {
    // Both ends share one thread, so a blocking send could wait for ever for a client that reads
    // only in the loop. MSG_NOSIGNAL keeps a broken connection from ending the program with
    // SIGPIPE.
    send(peer, noise.data(), noise.size(), MSG_DONTWAIT | MSG_NOSIGNAL);
    return client->GetBytesReceived() > 50'000'000 || clientOwner->closeCount > 0;
  }));
  EXPECT_GT(client->GetBytesReceived(), 50'000'000u);
  close(peer);
  EXPECT_TRUE(RunUntilClosed());
}

TEST_F(TransportTest, ATraceIsOneReportAndADumpIsNone) {
  ASSERT_NO_FATAL_FAILURE(Connect(0));
  clientOwner->debugLevel = kLevelEvents;
  clientOwner->reportCount = 0;
  client->GetPacketPump().Output(kLevelEvents, L"one\ntwo");
  EXPECT_EQ(clientOwner->reportCount, 0);
  client->GetPacketPump().Trace(kLevelEvents, L"one\ntwo");
  EXPECT_EQ(clientOwner->reportCount, 1);
}

TEST_F(TransportTest, DumpsOfReceivedPacketsBeginWithTheirHeader) {
  serverOwner->debugLevel = kLevelPackets;
  ASSERT_NO_FATAL_FAILURE(Connect(0));
  // NEWKEYS: 12 bytes, of which 10 are padding.
  EXPECT_NE(serverOwner->trace.find(L"[RECV] : \r\n00000000 | 00 00 00 0c 0a 15 "),
            std::wstring::npos);
}

TEST_F(TransportTest, TakingTheCardOutEndsOnlyALogInThatUsedIt) {
  ASSERT_NO_FATAL_FAILURE(Connect(0));
  auto& reader = dynamic_cast<ISmartCardSink&>(*client);
  reader.OnSmartCardEvent();
  clientService->Ask();
  ASSERT_TRUE(RunUntil([&] { return clientService->answers + clientOwner->closeCount > 0; }));
  EXPECT_EQ(clientOwner->closeCount, 0);

  client->GetPacketPump().SetClientFlag();
  reader.OnSmartCardEvent();
  EXPECT_TRUE(RunUntilClosed());
  EXPECT_EQ(clientOwner->initiator, CloseInitiator::SmartCardRemoved);
  EXPECT_EQ(serverOwner->initiator, CloseInitiator::Peer);
}

// A key exchange takes the server far more work than the client.
TEST_F(TransportTest, ClientsChangeNoKeysBeforeTheLogIn) {
  ASSERT_NO_FATAL_FAILURE(Connect(0));
  // LogIn is left out here: a running service alone doesn't entitle the client to new keys.
  client->Rekey();
  EXPECT_TRUE(RunUntilClosed());
  EXPECT_EQ(serverOwner->error, msg::KexInitUnexpected);
}

TEST_F(TransportTest, ClosingDuringAKeyChangeLosesNothing) {
  ASSERT_NO_FATAL_FAILURE(Connect(200));
  EXPECT_TRUE(RunUntil([&] { return clientService->received > 20; }));
  LogIn();
  client->Rekey();
  server->GetPacketPump().CloseQuietly();
  EXPECT_TRUE(RunUntilClosed());
  // Closing may stop the stream before 200 packets, so the client's count is compared with what
  // the server handed in. Each of those has to arrive, even if it had to wait for the key
  // exchange.
  EXPECT_EQ(clientService->received, serverService->sent);
  EXPECT_TRUE(clientService->intact);
}

}  // namespace
}  // namespace SSH2
