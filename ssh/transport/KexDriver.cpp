/*
 * Takes a connection through its key exchanges, from KEXINIT to the switch of keys. Start sends
 * our KEXINIT once the candidates have answered, OnKexInit matches it with the peer's and makes
 * the method, and StartMethod hands that method both raw KEXINITs. The method calls back when the
 * keys are ready and when NEWKEYS is to go out. Each direction changes its keys by itself, and
 * whichever NEWKEYS comes second ends the exchange. Many calls can close the connection, so the
 * state is checked again after them.
 */
#include "ssh/transport/KexDriver.h"

#include <utility>

#include "CommonCrypto/CryptoMessages.h"
#include "ssh/algorithms/AlgorithmLists.h"
#include "ssh/packet/SshMessages.h"
#include "ssh/packet/TransportMessages.h"
#include "ssh/transport/LibrarySettings.h"
#include "ssh/transport/Transport.h"

namespace SSH2 {

using enum TransportState;

// A client whose configuration has no list offers what is recommended.
static VString ChooseFrom(const VString& configured, const SSH::AlgorithmTable& table,
                          bool isServer, int filter = SSH::kOnlyRecommended) {
  // A server with an empty list gets past this line, and the intersection leaves it with nothing
  // to offer. The filter counts only for the fallback: configured names need only be in the table.
  if (configured.IsEmpty() && !isServer) return SSH::JoinEnabledNames(table, filter);
  return SSH::IntersectAlgorithmList(configured, table);
}

KexDriver::KexDriver(Transport& transport) : transport_(transport), candidates_(*this, transport) {}

// ---- KEXINIT. ----

void KexDriver::Start() {
  ITransportConfig* config = transport_.GetConfig();
  if (!config || inProgress_) return;
  const VString methods = ChooseFrom(config->GetKexAlgorithms(), GetAlgorithmTables().kex,
                                     IsServer(), SSH::kOnlyRecommended | SSH::kWithoutGssapi);
  // Start runs again after the last answer. The candidates ignore that second call, so no method
  // is asked twice in one exchange.
  if (!candidates_.Start(methods, config)) {
    return Fail(VReportMessageParams(msg::AuthenticationCanceled));
  }
  if (!candidates_.IsReady()) {
    transport_.Trace(kLevelDetails, L"SEND-KEXINIT : %1!d! filters still pending.",
                     candidates_.GetPendingCount());
    return;
  }

  own_ = MakeProposal();
  transport_.Trace(kLevelEvents, L"SEND : KEXINIT");
  transport_.Trace(kLevelDetails, L"SEND [KEX] : %1!hs!", own_.kexMethods);
  const SSHPacketPointer message = own_.Write();
  if (!message) return transport_.OnOutputFailed(VReportMessageParams(msg::RandomSourceFailed));
  // The exchange hash covers the bytes as sent, random cookie included, so they are kept rather
  // than written again later.
  ownKexInit_.assign(message->GetView().begin(), message->GetView().end());
  inProgress_ = true;
  traffic_ = 0;
  // Both the flag and the hold come before the packet is queued, because queueing can write it at
  // once. From KEXINIT to NEWKEYS no service packet may go out; transport packets still pass.
  transport_.GetOutput().HoldServices(true);
  QueueTransportPacket(message);
}

KexProposal KexDriver::MakeProposal() {
  const SSH::AlgorithmTables& tables = GetAlgorithmTables();
  const AlgorithmLists lists = transport_.GetConfig()->GetAlgorithmLists();

  KexProposal proposal;
  proposal.kexMethods = candidates_.GetNames();
  // Without a candidate the list holds just the markers; a comma in front of them would make an
  // empty first name.
  if (!proposal.kexMethods.IsEmpty()) proposal.kexMethods += ',';
  proposal.kexMethods +=
      IsServer() ? "kex-strict-s-v00@openssh.com" : "ext-info-c,kex-strict-c-v00@openssh.com";
  proposal.hostKeys = transport_.GetHostKeyList();
  proposal.toServer = {ChooseFrom(lists.ciphers, tables.cipher, IsServer()),
                       ChooseFrom(lists.macs, tables.mac, IsServer()),
                       ChooseFrom(lists.compressions, tables.compression, IsServer())};
  proposal.toClient = proposal.toServer;
  return proposal;
}

void KexDriver::OnKexInit(SSHPacket& packet, uint32_t sequence) {
  transport_.Trace(kLevelEvents, L"RECV : Read kexinit");
  const TransportState state = transport_.GetState();
  if (state <= Closing) return;
  // Our queued NEWKEYS still needs the present method and names when it is written
  // (OnNewKeysWritten). A new KEXINIT would replace both, so it is refused until then.
  if ((state != ExpectKexInit && state != Connection) || newKeysQueued_) {
    return Fail(VReportMessageParams(msg::KexInitUnexpected));
  }
  // Clients that haven't logged in could keep the server computing without end.
  if (isFirstExchangeDone_ && !inProgress_ && transport_.AwaitsLogin()) {
    return Fail(VReportMessageParams(msg::KexInitUnexpected));
  }
  // The peer began, so we answer with our own KEXINIT. A probe doesn't answer here: unless its own
  // was sent before, the check below ends the connection.
  if (!inProgress_ && !transport_.IsProbeOnly()) {
    Start();
    if (!candidates_.IsReady()) {
      heldKexInit_ = {{packet.GetView().begin(), packet.GetView().end()}, sequence};
      return;
    }
    if (transport_.GetState() <= Closing) return;
  }
  if (!inProgress_) return Fail(VReportMessageParams(msg::KexInitUnexpected));

  peer_ = {};
  peer_.Read(packet);
  peerKexInit_.assign(packet.GetView().begin(), packet.GetView().end());
  // Strict key exchange is agreed on once. It promises that no message came before this one, where
  // an attacker on the way could have inserted one.
  if (sessionId_.empty()) {
    strict_ = HasAlgorithm(peer_.kexMethods, IsServer() ? kStrictKexClient : kStrictKexServer);
    if (strict_ && sequence != 0) return transport_.OnStrictKexViolation(packet);
  }

  // If the sides share no method, the callback below isn't called and method_ stays null.
  method_.Release();
  // Also makes the method: the negotiation calls this for the one that it has chosen.
  const auto needsNoHostKey = [this](const VString& name) {
    method_ = CreateKexMethod(name.c_str(), *this);
    return method_ && method_->AllowsNullHostKey();
  };
  negotiation_ = IsServer() ? KexNegotiation(peer_, own_, needsNoHostKey)
                            : KexNegotiation(own_, peer_, needsNoHostKey);
  // A packet is dropped only if the peer announced a guess and the guess was wrong. A right guess
  // goes to the method like any other packet.
  ignoresNextPacket_ = peer_.kexPacketFollows && negotiation_.isGuessWrong;
  if (transport_.IsProbeOnly()) return transport_.CloseQuietly();
  if (negotiation_.IsComplete()) return StartMethod();

  offer_ = MakeObject<VConfigFixupOffer>();
  Fail(VReportMessageParams(msg::KeyExchangeFailed), negotiation_.DescribeFailure(peer_, *offer_));
}

void KexDriver::OnKexFilterComplete(const char* method, bool include) {
  if (!candidates_.OnAnswer(method, include)) return;
  const auto self = VUnknownPointer<Transport>::Retain(&transport_);  // Start may close it
  Start();
  // The peer's KEXINIT came while answers were due. Our own is out by now, so OnKexInit doesn't
  // start another; if the connection was closed instead, it returns at its state check.
  if (!heldKexInit_.payload.empty()) {
    const HeldPacket held = std::exchange(heldKexInit_, {});
    SSHPacket packet = SSHPacket::View(held.payload);
    // The kept bytes begin with the message number, and reading has to start behind it.
    packet.SetReadPosition(1);
    try {
      OnKexInit(packet, held.sequence);
    } catch (const SSHPacketError&) {
      transport_.OnInvalidPacket(packet);
    }
  }
  transport_.ContinueReceiving();
}

// ---- The method. ----

void KexDriver::StartMethod() {
  if (!transport_.ChangeState(KeyExchange)) return;
  const KexMethodPointer method = method_;  // it may end the connection
  if (!method->Initialize(transport_.GetConfig())) {
    return Fail(VReportMessageParams(msg::AuthenticationCanceled));
  }
  // Filled in as for a server, where the remote side is the client; a client swaps both pairs
  // below. The KEXINITs are moved out, since the next exchange brings new ones.
  IKexMethod::Preamble preamble = {transport_.GetRemoteLine(), transport_.GetLocalLine(),
                                   std::move(peerKexInit_), std::exchange(ownKexInit_, {}),
                                   negotiation_.hostKey};
  if (!IsServer()) {
    std::swap(preamble.clientIdentification, preamble.serverIdentification);
    std::swap(preamble.clientKexInit, preamble.serverKexInit);
  }
  method->Start(std::move(preamble));
}

bool KexDriver::OnMethodPacket(SSHPacket& packet) {
  if (transport_.GetState() != KeyExchange) return false;
  // The wrong guess counts as handled, so the result is true: false would mean an unexpected
  // packet. The flag clears itself, so just one packet is skipped.
  if (std::exchange(ignoresNextPacket_, false)) return true;
  const KexMethodPointer method = method_;
  return method->OnPacket(packet);
}

void KexDriver::VerifyHostKey(const PublicKey& key) {
  transport_.VerifyHostKey(key);
}

void KexDriver::OnHostKeyAccepted() {
  if (const KexMethodPointer method = method_) method->OnHostKeyAccepted();
}

void KexDriver::OnConnectionLost() {
  if (!method_ || !method_->WasWaitingForDssHostKey()) return;
  transport_.Trace(kLevelEvents, L"Server closed the connection before sending the DSS host key.");
  transport_.Trace(kLevelEvents,
                   L"Modifying the session configuration to deprecate DSS as the host key "
                   L"algorithm.");
  transport_.GetConfig()->DeprecateDss();
}

// ---- New keys. ----

void KexDriver::ReadyForNewKeys() {
  if (!method_) return;
  // The first exchange's hash stays the session ID for the whole connection, as SSH requires;
  // later exchanges derive their keys with it too.
  if (sessionId_.empty()) {
    const SSHPacket::Bytes hash = method_->GetExchangeHash();
    sessionId_.assign(hash.begin(), hash.end());
  }
  transport_.ChangeState(TransportState::ReadyForNewKeys);
}

void KexDriver::SendNewKeys() {
  // If the peer's NEWKEYS is already here, ours completes the exchange and the state goes to
  // Connection. Otherwise it goes to ExpectNewKeys, and OnNewKeys completes the exchange.
  const bool isLast = transport_.GetState() == NewKeysReceived;
  const TransportState next = isLast ? Connection : ExpectNewKeys;
  if (!method_ || !IsChangeAllowed(transport_.GetState(), next)) return;
  transport_.Trace(kLevelEvents, L"SEND : NEWKEYS");
  // Set before queueing: the packet may be written at once, and OnNewKeysWritten, which clears the
  // flag, then runs inside the next call.
  newKeysQueued_ = true;
  QueueTransportPacket(SSHPacket::Message(SSH_MSG_NEWKEYS));
  inProgress_ = false;
  candidates_.Clear();
  if (!transport_.ChangeState(next)) return;
  if (!isFirstExchangeDone_) transport_.OnFirstKeysSent();
  // Released after NEWKEYS was queued. The output takes transport packets first, so waiting
  // service packets follow it under the new keys.
  transport_.GetOutput().HoldServices(false);
  if (isLast) FinishExchange();
}

// PacketOutput calls this right after NEWKEYS went into its buffer under the old keys, so the very
// next packet uses the new ones.
void KexDriver::OnNewKeysWritten() {
  newKeysQueued_ = false;
  const Names& names = IsServer() ? negotiation_.toClient : negotiation_.toServer;
  PacketKeys keys;
  if (!MakeKeys(names, &IKexMethod::CreateSendCipher, &IKexMethod::CreateSendMac, keys)) return;
  PacketWriter& writer = transport_.GetOutput().GetWriter();
  writer.SetKeys(std::move(keys));
  if (strict_) writer.RestartSequence();
  RenewCompressor(names.compression);
}

void KexDriver::OnNewKeys() {
  transport_.Trace(kLevelEvents, L"RECV : NEWKEYS");
  const TransportState state = transport_.GetState();
  if (state <= Closing) return;
  if (sessionId_.empty() || (state != TransportState::ReadyForNewKeys && state != ExpectNewKeys)) {
    return transport_.Disconnect(DisconnectReason::ProtocolError,
                                 VReportMessageParams(msg::NewKeysUnexpected));
  }

  const Names& names = IsServer() ? negotiation_.toServer : negotiation_.toClient;
  PacketKeys keys;
  if (!MakeKeys(names, &IKexMethod::CreateReceiveCipher, &IKexMethod::CreateReceiveMac, keys)) {
    return;
  }
  transport_.GetReader().SetKeys(std::move(keys));
  if (strict_) transport_.GetReader().RestartSequence();
  if (!RenewDecompressor(names.compression)) return;

  const bool isFirst = !std::exchange(hasPeerKeys_, true);
  const bool isLast = state == ExpectNewKeys;
  if (!transport_.ChangeState(isLast ? Connection : NewKeysReceived)) return;
  if (isFirst) transport_.OnFirstKeys();
  if (isLast) FinishExchange();
}

void KexDriver::FinishExchange() {
  isFirstExchangeDone_ = true;
  transport_.OnKeysExchanged();
}

bool KexDriver::MakeKeys(const Names& names, CreateCipher createCipher, CreateMac createMac,
                         PacketKeys& keys) {
  const auto refuse = [this](uint32_t message, const VString& name) {
    transport_.Disconnect(DisconnectReason::ByApplication,
                          VReportMessageParams(message).With(name));
    return false;
  };
  keys.cipher = (*method_.*createCipher)(names.cipher.c_str(), sessionId_);
  if (!keys.cipher) return refuse(msg::CipherUnsupported, names.cipher);
  // PacketKeys starts with the MAC "none". An AEAD cipher must leave it null; the negotiated MAC
  // name is then just the cipher's own.
  keys.mac.reset();
  if (keys.IsAead()) return true;
  keys.mac = (*method_.*createMac)(names.mac.c_str(), sessionId_);
  return keys.mac || refuse(msg::MacUnsupported, names.mac);
}

// A compressed stream begins anew with every change of keys. After the log-in, a delayed one is
// active at once, unless the peer can't handle that.
bool KexDriver::RenewCompressor(const VString& name) {
  auto compressor = CreateCompressor(name.c_str());
  if (compressor) {
    const int level = transport_.GetConfig()->GetAlgorithmLists().compressionLevel;
    if (!compressor->Initialize(level)) return transport_.OnCompressionFailed();
    if (transport_.KeepsCompressionActive()) compressor->Activate();
  }
  transport_.GetOutput().GetWriter().SetCompressor(std::move(compressor));
  return true;
}

bool KexDriver::RenewDecompressor(const VString& name) {
  auto decompressor = CreateDecompressor(name.c_str());
  if (decompressor) {
    if (!decompressor->Initialize()) return transport_.OnCompressionFailed();
    if (transport_.KeepsCompressionActive()) decompressor->Activate();
  }
  transport_.GetReader().SetDecompressor(std::move(decompressor));
  return true;
}

void KexDriver::Rekey() {
  if (transport_.GetState() == Connection) Start();
}

void KexDriver::CountTraffic(uint64_t bytes) {
  traffic_ += bytes;
  const uint64_t limit = GetRekeyByteLimit(IsServer());
  // The count isn't reset here but when our KEXINIT is made, so if re-keying isn't possible now,
  // the next bytes counted try again.
  if (limit > 0 && traffic_ >= limit && transport_.CanRekey()) Rekey();
}

// ---- The transport. ----

bool KexDriver::IsServer() const {
  return transport_.IsServer();
}

void KexDriver::QueueTransportPacket(SSHPacketPointer packet) {
  if (transport_.GetState() > Closing) transport_.GetOutput().SendTransportPacket(packet.Get());
}

IPacketPump& KexDriver::GetPacketPump() {
  return transport_;
}

void KexDriver::Fail(const VReportMessageParams& message, const VReportMessageParams& localError) {
  transport_.Disconnect(DisconnectReason::KeyExchangeFailed, message, localError);
}

void KexDriver::Close() {
  method_.Release();
}

}  // namespace SSH2
