// Moves packets of 32 KiB from one transport to another one in the same process, without a network
// between them, and compares that with the cipher alone: sealing and opening the same packets.
//
//   transport_bench [bytes]     2 GB for each cipher when none are given

#include <stdio.h>
#include <string.h>

#include <algorithm>
#include <chrono>
#include <clocale>
#include <deque>

#include "Library/VUtils/net/NetMessages.h"
#include "Library/VUtils/text/Encoding.h"
#include "ssh/algorithms/AlgorithmRegistries.h"
#include "ssh/keys/KeyFileFormats.h"
#include "ssh/library/SSHLibrary.h"
#include "ssh/packet/SshMessages.h"
#include "ssh/transport/HostKeys.h"
#include "ssh/transport/IHostKeyVerifier.h"
#include "ssh/transport/LibrarySettings.h"
#include "ssh/transport/Service.h"
#include "tests/support/TemporaryFolder.h"

using namespace SSH2;

namespace {

constexpr size_t kDataSize = 32 * 1024;
constexpr uint8_t kChannelData = 94;

// One end of a connection in memory. What is written lies there until the other end reads it.
class MemorySocket final : public VUnknown<ISocket> {
 public:
  // The sockets point at each other, so counted references would form a cycle that is never freed.
  // MeasureTransport holds both instead.
  void ConnectTo(MemorySocket* peer) { peer_ = peer; }

  // Completes what can be completed. False when there was nothing.
  bool Run() {
    // Noted before the loop counts written_ down to zero, as it is part of the answer.
    const bool hasWritten = written_ > 0;
    for (; written_ > 0; --written_) sink_->OnWrite(nullptr, 0, nullptr, 0);
    if (!read_ || inbox_.empty()) return hasWritten;

    size_t size = 0;
    // Fills the waiting buffer from as many queued ones as fit. With two of 20,000 bytes and a
    // capacity of 32,768, it takes the first whole and 12,768 bytes of the second; taken_ keeps
    // that place, and the next read gets the remaining 7,232.
    while (!inbox_.empty() && size < read_->GetCapacity()) {
      const IBuffer& from = *inbox_.front();
      const size_t count = std::min(from.GetDataLength() - taken_, read_->GetCapacity() - size);
      memcpy(static_cast<char*>(read_->GetData()) + size,
             static_cast<const char*>(from.GetData()) + taken_, count);
      size += count;
      taken_ += count;
      // Only happens when the waiting buffer is full; the rest stays at the front of the queue.
      if (taken_ < from.GetDataLength()) break;
      inbox_.pop_front();
      // The writer hears of completion only once its whole buffer has been read, the next time its
      // own Run is called.
      ++peer_->written_;
      taken_ = 0;
    }
    read_->SetDataLength(size);
    // Moved out before the callback, which may call Read with the next buffer and so set read_
    // again. The local pointer keeps this buffer alive until the callback returns.
    const auto buffer = std::move(read_);
    sink_->OnRead(nullptr, 0, buffer.Get());
    return true;
  }

  // Merely notes the request, so that no callback runs inside the caller's own call; Run completes
  // it.
  void Read(void*, IBuffer* buffer) override { read_ = buffer; }
  void Write(void*, IBuffer* buffer) override {
    // Queues the buffer itself and not a copy of its bytes, so they must stay unchanged until
    // OnWrite reports the write.
    peer_->inbox_.push_back(VUnknownPointer<IBuffer>::Retain(buffer));
  }
  void SetSink(ISocketSink* sink) override { sink_ = sink; }
  // Run calls the sink without a test, so after this it must not find anything to complete.
  void Close() override { sink_.Release(); }
  void ConnectByName(void* context, const char*, uint16_t, IHostnameResolverSink*) override {
    sink_->OnConnect(context, 0);
  }
  SocketStatus GetPeerAddress(IInternetAddress**) override { return ENOTCONN; }
  SocketStatus GetLocalAddress(IInternetAddress**) override { return ENOTCONN; }
  SocketStatus Shutdown(int) override { return 0; }
  SocketStatus SetOption(int, const void*, socklen_t, int) override { return 0; }

  // The transports call none of these.
  void SetListenSink(IListenSocketSink*) override {}
  SocketStatus Create(IInternetAddress*) override { return EINVAL; }
  SocketStatus Bind(void*, IInternetAddress*) override { return EINVAL; }
  SocketStatus Listen(int) override { return EINVAL; }
  void Accept(void*) override {}
  void Connect(void*, IInternetAddress*) override {}
  void ConnectToHost(void*, const char*, uint16_t, IHostnameResolverSink*) override {}
  SocketStatus SetInheritable(bool) override { return EINVAL; }
  SocketStatus GetOption(int, void*, socklen_t*, int) override { return EINVAL; }
  void WriteTo(void*, IInternetAddress*, IBuffer*) override {}
  void ReadFrom(void*, IBuffer*) override {}

 private:
  MemorySocket* peer_ = nullptr;
  VUnknownPointer<ISocketSink> sink_;
  VUnknownPointer<IBuffer> read_;
  std::deque<VUnknownPointer<IBuffer>> inbox_;
  size_t taken_ = 0;      // of the first one
  unsigned written_ = 0;  // writes to report as done
};

class Config final : public VUnknown<ITransportConfig> {
 public:
  explicit Config(const char* cipher) : cipher_(cipher) {}
  VString GetKexAlgorithms() override { return "curve25519-sha256"; }
  VString GetHostKeyAlgorithms() override { return {}; }
  // A single cipher on offer leaves the negotiation no choice but the one to be measured. Both
  // ciphers used here authenticate the packets themselves, so the MAC named beside them has no
  // part in the rate.
  AlgorithmLists GetAlgorithmLists() override { return {cipher_, "hmac-sha2-256", "none"}; }
  bool IsSshRsaAllowed() override { return false; }
  VString GetServerSigAlgs() override { return {}; }

 private:
  const VString cipher_;
};

// Keeps no state, which lets the two transports of a connection share one object.
class Owner final : public VUnknown<ITransportSink> {
  void OnConnected() override {}
  void OnClosed(const IReportMessageParams&, CloseInitiator, uint32_t,
                const VConfigFixupOffer*) override {}
  void OnStateChange(TransportPhase) override {}
  void OnReportMessage(const IReportMessageParams&, int, uint32_t) override {}
  bool OnDebugText(const VUnicodeString&, int, uint32_t) override { return true; }
  int GetDebugLevel() override { return 0; }
};

// Lets the key exchange go on with whatever key the server shows, as both ends live in this
// process.
class Trust final : public VUnknown<IUnknown>, public IHostKeyVerifier {
  void VerifyHostKey(const PublicKey&, const Host&, IHostkeyProcessor* processor) override {
    processor->ContinueKeyExchange();
  }
};

// Counts the data that comes.
class Receiver final : public VUnknown<Service> {
 public:
  void Start() override {}
  bool OnPacket(SSHPacket& packet) override {
    // The sending loop in MeasureTransport runs until this count reaches its goal.
    received += packet.GetRemaining();
    return packet.GetMessageNumber() == kChannelData;
  }
  bool IsIdle() override { return true; }
  void OnTransportClosed(const IReportMessageParams&) override {}

  uint64_t received = 0;
};

double SecondsSince(std::chrono::steady_clock::time_point start) {
  return std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
}

// Bytes per second.
double MeasureTransport(const char* cipher, uint64_t bytes) {
  const auto near = MakeObject<MemorySocket>(), far = MakeObject<MemorySocket>();
  near->ConnectTo(far.Get());
  far->ConnectTo(near.Get());
  const auto receiver = MakeObject<Receiver>();
  // Both ends get the same receiver. The measured data goes one way only, from server to client,
  // so the count isn't mixed up.
  const auto makeService = [&](IPacketPump&) { return receiver; };
  const auto config = MakeObject<Config>(cipher);
  const auto owner = MakeObject<Owner>();
  const TransportPointer server = CreateServerTransport(false), client = CreateClientTransport();
  server->RegisterService("ssh-userauth", makeService);
  client->RegisterService("ssh-userauth", makeService);
  // The verifier and the services are in place before either transport starts, since the handshake
  // will ask for them.
  client->SetClientObject(MakeObject<Trust>().Get());
  server->Start(near.Get(), owner.Get(), config.Get());
  client->Start(far.Get(), owner.Get(), config.Get());
  // Runs both sockets in turn until a round in which neither had anything to do. The |= matters:
  // with a short-circuiting operator, the far socket would be skipped whenever the near one had
  // moved something.
  const auto runUntilQuiet = [&] {
    for (bool moved = true; moved;) {
      moved = near->Run();
      moved |= far->Run();
    }
  };
  // Carries the handshake through before the clock starts, so that only data packets are timed.
  runUntilQuiet();

  // Built once and sent again and again, so that filling it costs nothing in the loop.
  const SSHPacketPointer packet = SSHPacket::Message(kChannelData);
  memset(packet->PutRoom(kDataSize), 'x', kDataSize);
  IPacketPump& pump = server->GetPacketPump();
  const auto start = std::chrono::steady_clock::now();
  while (receiver->received < bytes) {
    // Four packets put 131,072 bytes of data on the way, which are then drained before more
    // follow. The queue stays short, and the sockets have several buffers to join in one read.
    for (int i = 0; i < 4; ++i) pump.SendPacket(packet);
    runUntilQuiet();
  }
  const double seconds = SecondsSince(start);
  client->Close(true);
  server->Close(true);
  // Divides what really came, because the last group of four may go beyond the bytes asked for.
  return static_cast<double>(receiver->received) / seconds;
}

double MeasureCipher(const char* name, uint64_t bytes) {
  static constexpr uint8_t kKey[64] = {}, kIv[16] = {};
  const auto sealer = CreateCipher(name), opener = CreateCipher(name);
  sealer->SetEncryptionKey(kIv, kKey);
  opener->SetDecryptionKey(kIv, kKey);
  // The length field, the data and the tag, 32,788 bytes together.
  std::vector<uint8_t> packet(4 + kDataSize + 16);
  const auto start = std::chrono::steady_clock::now();
  // Whole packets only: 400,000,000 bytes make 12,207 of them, and the 1,024 left over are too few
  // to show in the rate.
  for (uint32_t sequence = 0; sequence < bytes / kDataSize; ++sequence) {
    // The length in network byte order: 32,768 is 0x8000, so the third byte is 0x80. This way of
    // writing it holds only for a kDataSize that is a multiple of 256 and below 65,536.
    const uint8_t length[] = {0, 0, kDataSize >> 8, 0};
    memcpy(packet.data(), length, sizeof length);
    sealer->Seal(sequence, packet.data(), 4 + kDataSize, &packet[4 + kDataSize]);
    // The order in which a receiver works: it needs the length before it can know where the body
    // ends and the tag begins.
    opener->DecryptLength(sequence, packet.data());
    // Ends the program at a packet that doesn't open, so no rate is printed for a cipher that
    // fails.
    if (!opener->Open(sequence, packet.data(), 4 + kDataSize, &packet[4 + kDataSize])) abort();
  }
  return static_cast<double>(bytes) / SecondsSince(start);
}

}  // namespace

int main(int argc, char** argv) {
  const uint64_t bytes = argc > 1 ? strtoull(argv[1], nullptr, 10) : 2'000'000'000;
  setlocale(LC_ALL, "C.UTF-8");
  CarryMessages({kSshMessages, kNetMessages});
  VReportMessageParams error;
  InitializeSSHLibrary(/*fips=*/false, error);
  SetRekeyLimitMiB(0);
  SetServerIdentification("Bench", "1", "");
  SetClientIdentification("Bench", "1");
  const TemporaryFolder folder;
  const VUnicodeString path = VFileNameFromNative(folder / "key");
  // The server needs a host key and loads it from a file, so a new one is generated, saved in the
  // temporary folder and read back.
  const auto key = CreatePrivateKey("ssh-ed25519");
  key->Generate(0);
  CreateKeyFileByFormat(KeyFileFormat::OpenSSHPrivateV1, path.c_str())
      ->SavePrivateKey(*key, nullptr, nullptr);
  if (!LoadHostKey(path.c_str())) return 1;

  for (const char* cipher : {"aes256-gcm@openssh.com", "chacha20-poly1305@openssh.com"}) {
    // In turns, so that both meet the same conditions; medians count.
    constexpr int kRounds = 5;
    std::vector<double> alone, moved;
    for (int round = 0; round < kRounds; ++round) {
      // Each measurement moves a fifth, 400 MB of the default 2 GB.
      alone.push_back(MeasureCipher(cipher, bytes / kRounds));
      moved.push_back(MeasureTransport(cipher, bytes / kRounds));
    }
    std::sort(alone.begin(), alone.end());
    std::sort(moved.begin(), moved.end());
    const double cipherRate = alone[kRounds / 2], transportRate = moved[kRounds / 2];
    // The transport also seals and opens each packet once, so what the ratio lacks to 1 is the
    // cost of everything around the cipher. With 3000 MB/s for the cipher and 2100 MB/s for the
    // transport it is 0.70, just above the mark.
    printf("%-32s cipher %6.0f MB/s  transport %6.0f MB/s  ratio %.2f (at least 0.67)\n", cipher,
           cipherRate / 1e6, transportRate / 1e6, transportRate / cipherRate);
  }
}
