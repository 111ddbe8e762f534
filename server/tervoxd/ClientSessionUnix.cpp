/*
 * Runs one SSH connection from the accepted socket to the request to exit. Start makes the
 * transport and sets its buffers; StartTransport hands it the socket and this object, which
 * supplies its settings and receives its events. Once the log-in succeeds, OnConnected fires the
 * triggers, changes the timers, and counts and admits the user. OnClosed undoes this and releases
 * the transport, so several methods test transport_ for null first.
 */
#include "server/tervoxd/ClientSessionUnix.h"

#include <sys/socket.h>

#include "Library/VUtils/loop/ProcessLoop.h"
#include "Library/VUtils/net/TcpState.h"
#include "Library/VUtils/text/FormatText.h"
#include "Library/VUtils/text/Tokenize.h"
#include "server/daemon/DaemonMessages.h"
#include "server/interfaces/LogTopics.h"
#include "server/session/ChannelTypeNames.h"
#include "server/session/SessionMessages.h"
#include "server/tervoxd/TervoxdMessages.h"
#include "server/users/CutForLog.h"
#include "server/users/VUserUnix.h"
#include "ssh/algorithms/AlgorithmLists.h"
#include "ssh/gssapi/GssapiLogin.h"
#include "ssh/packet/SshMessages.h"

using SSH2::DisconnectReason;

ClientSessionUnix::ClientSessionUnix() : CommonClientSession(CreateUser) {}

// ---- The beginning. ----

void ClientSessionUnix::Start(void*, ISocket* socket, IInternetAddress* local,
                              IInternetAddress* client) {
  SetConnectionAddresses(client, local);
  exchangeConfig_ = GetConfig();
  SetSocket(socket);
  // StartTransport gives up the session's own hold with ReleaseSocket, yet IsEnding and
  // EndIfSilent still need the socket afterwards.
  connection_ = socket;
  // A connection from the server's own address may be the server connecting to itself.
  const bool isLocal = client && local && client->ToString(false) == local->ToString(false);
  // If either address is missing, the connection counts as not local.
  transport_ = SSH2::CreateServerTransport(/*loopCheck=*/isLocal);

  // The buffers get their sizes here, before StartTransport lets anything flow through them.
  const auto config = GetServerConfig();
  transport_->SetWriteBufferSize(config->TransportWriteBufferSize);
  transport_->SetWriteBufferCount(config->TransportWriteBufferCount);
  transport_->SetReadBufferSize(config->TransportReceiveBufferSize);
  transport_->SetReadBufferCount(config->TransportReceiveBufferCount);
}

bool ClientSessionUnix::IsEnding() const {
  // The order of the tests matters. Start sets connection_ before transport_, so once a transport
  // exists there is also a socket to ask.
  return CommonClientSession::IsEnding() || !transport_ || HasPeerHungUp(*connection_);
}

void ClientSessionUnix::StartProtocol() {
  // Set before the transport starts, so that the user object has the name before a log-in can take
  // place.
  if (!GetClientHostName().IsEmpty()) GetUser()->SetClientHost(GetClientHostName());
  StartTransport();
}

void ClientSessionUnix::StartTransport() {
  // The timer starts ahead of the transport, so its limit covers the key exchange as well as the
  // log-in itself. OnConnected cancels it.
  StartAuthenticationTimer();
  transport_->Start(GetSocket(), this, this);
  // Only after the hand-over above, which still reads the socket through GetSocket().
  ReleaseSocket();
}

// ---- What the transport may use. ----

VString ClientSessionUnix::GetKexAlgorithms() {
  return VString(exchangeConfig_->KeyExchangeMethods);
}

VString ClientSessionUnix::GetHostKeyAlgorithms() {
  return VString(exchangeConfig_->HostKeyAlgorithms);
}

SSH2::AlgorithmLists ClientSessionUnix::GetAlgorithmLists() {
  const auto& config = exchangeConfig_;
  return {VString(config->Ciphers), VString(config->MACs), VString(config->Compressions),
          config->CompressionLevel};
}

std::optional<VUnicodeString> ClientSessionUnix::GetServicePrincipalName() {
  return GetServerConfig()->ServerPrincipleName.GetValue();
}

bool ClientSessionUnix::IsSshRsaAllowed() {
  return exchangeConfig_->AllowSHA1AlgorithmsForRSAKeys;
}

VString ClientSessionUnix::GetServerSigAlgs() {
  // Offers those of the configured public key algorithms that the table for user keys has too.
  // With "ssh-ed25519,ssh-rsa" configured and SHA-1 not allowed, ssh-rsa is left out.
  return SSH::IntersectAlgorithmList(VString(exchangeConfig_->PublicKeyAlgorithms),
                                     SSH2::GetAlgorithmTables().serverUserKey,
                                     IsSshRsaAllowed() ? SSH::SshRsa::Allow : SSH::SshRsa::Drop);
}

int ClientSessionUnix::GetChannelLimit() {
  // Asks for the configuration in force now, not exchangeConfig_, so the user's sub-configuration
  // can bring its own limit.
  return static_cast<int>(GetConfig()->SSH2ChannelLimit);
}

// ---- The user is logged in. ----

SSH2::ConnectionService* ClientSessionUnix::GetConnectionService() const {
  if (!transport_) return nullptr;
  // During authentication the pump has no service or a different one; the cast turns both cases
  // into null.
  return dynamic_cast<SSH2::ConnectionService*>(transport_->GetPacketPump().GetService().Get());
}

void ClientSessionUnix::OnConnected() {
  // Comes first because OnClosed fires the logout triggers only if this is set, and
  // MakeTransportEvent heeds the client's wish to display a message only from then on.
  isLoggedIn_ = true;
  // GetRemoteForwards dereferences this pointer, so it may be called only between here and the
  // reset in OnClosed.
  remoteForwards_ = std::make_unique<RemoteForwards>(*this, transport_->GetPacketPump());
  // The triggers also run for a log-in that is refused below. Its logout triggers run in OnClosed.
  FireLoginTriggers();
  CancelAuthenticationTimer();
  StartIdleTimer();
  // The transport is already running, so the throttle is put around its socket in place. Null
  // leaves the socket as it is.
  if (const auto throttle = CreateThrottle(/*inner=*/nullptr)) {
    transport_->WrapSocket(throttle.Get());
  }
  StartKeepAliveTimer();

  SSH2::IPacketPump& pump = transport_->GetPacketPump();
  VReportMessageParams refusal;
  // On failure `refusal` holds the text for the client. The timers are running by now; OnClosed
  // stops them for a refused user, too.
  if (!CountUserConnection(refusal)) {
    return pump.Disconnect(DisconnectReason::TooManyConnections, refusal);
  }
  if (!AdmitUser()) {
    return pump.Disconnect(DisconnectReason::HostNotAllowed,
                           MakeSessionMessage(*this, msg::FilteredBySubconfiguration));
  }
  TellAddressesToPrograms();
}

void ClientSessionUnix::TellAddressesToPrograms() {
  // With client port 50122 and server port 22, SSH_CLIENT becomes the client's address followed by
  // "50122 22". SSH_CONNECTION has the server's address between the two ports. If either address
  // is unknown, neither variable is set.
  const AddressPointer client = GetClientAddress(), server = GetServerAddress();
  if (!client || !server) return;
  const VString clientText = client->ToNarrowString(false);
  GetUser()->SetEnvironmentValue(
      "SSH_CLIENT", VString(VFormatText(0, "%1!.50s! %2!d! %3!d!", clientText, client->GetPort(),
                                        server->GetPort())));
  GetUser()->SetEnvironmentValue(
      "SSH_CONNECTION",
      VString(VFormatText(0, "%1!.50s! %2!d! %3!.50s! %4!d!", clientText, client->GetPort(),
                          server->ToNarrowString(false), server->GetPort())));
}

void ClientSessionUnix::OnUnsupportedChannel(const char* type) {
  Log(topic::kForward, msg::ChannelTypeNotServed, type);
}

// ---- Timers. ----

void ClientSessionUnix::OnStateChange(SSH2::TransportPhase phase) {
  // Counts the interval from the latest key exchange, whichever side began it.
  if (phase == SSH2::TransportPhase::KeyExchange) StartRekeyTimer();
}

void ClientSessionUnix::StartRekeyTimer() {
  // The closure holds a reference to the session, which therefore can't be destroyed while the
  // timer is set.
  rekeyTimer_.Set(static_cast<uint32_t>(GetServerConfig()->KeyReExchangeTimeout),
                  [self = VUnknownPointer<ClientSessionUnix>::Retain(this)] {
                    // Set anew before the test, so that a key exchange that can't be done now is
                    // tried again one interval later.
                    self->StartRekeyTimer();
                    if (self->CanPeerRekey()) self->transport_->Rekey();
                  });
}

// If the last key exchange used GSSAPI, the next one will, too, and then needs a ticket that hasn't
// expired.
bool ClientSessionUnix::CanPeerRekey() const {
  SSH2::IPacketPump& pump = transport_->GetPacketPump();
  const GssapiContextPointer context = SSH2::GetKexGssapiContext(pump);
  if (context && context->HasExpired()) return false;
  // Without the compatibility setting the client is taken to manage a new exchange; with it, the
  // pump decides.
  return !GetServerConfig()->EnableKeyReExchangeCompatibility || pump.CanRekey();
}

void ClientSessionUnix::StartKeepAliveTimer() {
  constexpr uint32_t kIntervalsUntilSilent = 3;
  const auto interval = static_cast<uint32_t>(GetServerConfig()->IdleNOOPTimeout);
  keepAliveTimer_.Set(interval,
                      [self = VUnknownPointer<ClientSessionUnix>::Retain(this), interval] {
                        self->StartKeepAliveTimer();
                        // SSH sends no reply to an ignore message, but the client's TCP has to
                        // acknowledge it. That gives EndIfSilent something to measure even when
                        // the session has nothing else to send.
                        self->transport_->SendIgnore(1);
                        // With an interval of 60 the limit is 180 seconds, so a client that
                        // vanishes is given about three of these messages before the connection
                        // ends.
                        self->EndIfSilent(kIntervalsUntilSilent * interval);
                      });
}

// Ends the connection if the client owes acknowledgements and has sent nothing for `seconds`.
void ClientSessionUnix::EndIfSilent(uint32_t seconds) {
  // The socket reports milliseconds: for 180 seconds, anything below 180,000 leaves the connection
  // alone.
  if (GetMsUnacknowledged(*connection_) < seconds * 1000) return;
  Log(topic::kConnection, msg::ClientSilent);
  // A disconnect message would only join the data that the client leaves unacknowledged, so the
  // socket is shut down in both directions instead.
  connection_->Shutdown(SHUT_RDWR);
}

void ClientSessionUnix::StopTimers() {
  CommonClientSession::StopTimers();
  // These two timers set themselves again whenever they fire, so they run on until they are
  // cancelled here.
  rekeyTimer_.Cancel();
  keepAliveTimer_.Cancel();
}

uint64_t ClientSessionUnix::GetIdleSeconds() const {
  // Zero without a transport, so that a session which hasn't started or is already closed doesn't
  // pass for idle.
  return transport_ ? transport_->GetIdleSeconds() : 0;
}

CommonClientSession::IdleLimit ClientSessionUnix::GetIdleLimit() const {
  return {static_cast<uint32_t>(GetConfig()->SSH2IdleTimeout), msg::SessionIdle};
}

// ---- For the log and the triggers. ----

VUnicodeString ClientSessionUnix::GetProtocolNames() const {
  // Until a service runs there are no channels to name.
  if (!transport_ || !transport_->GetPacketPump().GetService()) return L"SSH";
  VStringArray names;
  if (const SSH2::ConnectionService* const service = GetConnectionService()) {
    for (const SSH2::ChannelPointer& channel : service->GetChannels()) {
      // A channel without a sink has no type to show and is passed over.
      if (const SSH2::IChannelSink* const sink = channel->GetSink()) {
        names.Add(GetChannelTypeDisplayName(VUnicodeString(sink->GetChannelType()).c_str()));
      }
    }
  }
  const VUnicodeString channels = VJoinStrings(names, L",");
  // "SSH" appears even if no channel bears that name. Channels named A and B give "SSH,A,B", and
  // no channels give "SSH". If one of them is called "SSH" already, the list stays as it is.
  if (names.Find(L"SSH") != VStringArray::npos) return channels;
  return names.IsEmpty() ? VUnicodeString(L"SSH") : L"SSH," + channels;
}

void ClientSessionUnix::OnReportMessage(const IReportMessageParams& message, int, uint32_t flags) {
  VUnicodeString text = message.GetSingleLineTextTrimmed();
  // Trimmed before the replacement, or a line feed at the end would turn into a trailing blank.
  text.TrimRight();
  text.Replace(L"\n", L" ");  // inserted messages keep their own line feeds
  PostLogEvent(MakeTransportEvent(text, flags));
}

// The flags are compared as a whole below, so a local trace that also has the always-display flag
// keeps the text that MakeTransportEvent gave it.
bool ClientSessionUnix::OnDebugText(const VUnicodeString& text, int, uint32_t flags) {
  VLogEvent event = MakeTransportEvent(text, flags);
  // Local traces may be hex dumps, whose lines are kept.
  if (flags == SSH2::kLocal) event.SetMessageText(event.GetReportMessage()->GetText());
  PostLogEvent(event);
  return true;
}

VLogEvent ClientSessionUnix::MakeTransportEvent(const VUnicodeString& text, uint32_t flags) const {
  // In the order of SSH2::TraceFlags.
  static constexpr uint32_t kMessages[] = {msg::PeerTrace, msg::OwnTrace, msg::LocalTrace,
                                           msg::TransportError};
  // What remains must be one of the four trace kinds, 0 to 3, because it is the index into
  // kMessages. A local trace with the display flag thus still picks msg::LocalTrace.
  const uint32_t kind = flags & ~SSH2::kAlwaysDisplay;
  // A client can ask that its message is always displayed. That counts only after the log-in.
  const bool isShown = kind == SSH2::kTraceError || (flags & SSH2::kAlwaysDisplay && isLoggedIn_);
  // The client decides how long its own text is, so that text is cut; the server's traces are
  // logged whole.
  const VUnicodeString shown = kind == SSH2::kFromPeer ? CutForLog(text) : text;
  return MakeSessionEvent(*this, isShown ? topic::kConnection : topic::kDebug,
                          MakeSessionMessage(*this, kMessages[kind], shown));
}

// ---- The end. ----

void ClientSessionUnix::RefuseConnection(const VReportMessageParams& message) {
  if (!transport_) return;
  // A client understands the disconnect message only after the server's identification string. Both
  // leave in one write.
  const SSH2::OutputHold hold(transport_->GetPacketPump());
  // `hold` exists before this start, so the identification string waits for the disconnect message
  // as well.
  StartTransport();
  // Only the connection limit has a reason code of its own here; any other refusal is sent as a
  // host that isn't allowed.
  const auto reason = message == msg::ConnectionLimitExceeded ? DisconnectReason::TooManyConnections
                                                              : DisconnectReason::HostNotAllowed;
  transport_->GetPacketPump().Disconnect(reason, message, VReportMessageParams(), /*force=*/true);
}

void ClientSessionUnix::Terminate(const VReportMessageParams& reason) {
  // Only asks for the disconnect. The transport stays until OnClosed reports the end and cleans
  // up.
  if (transport_) transport_->GetPacketPump().Disconnect(DisconnectReason::ByApplication, reason);
}

void ClientSessionUnix::EndSession() {
  // Closes the socket directly, without the disconnect message that Terminate sends.
  CloseSocket();
  transport_.Release();
  GetServer()->RequestExit(0);
}

void ClientSessionUnix::OnClosed(const IReportMessageParams& error, SSH2::CloseInitiator initiator,
                                 uint32_t, const VConfigFixupOffer*) {
  // Matches the login triggers, which OnConnected fires right after it sets isLoggedIn_.
  if (isLoggedIn_) FireLogoutTriggers();
  // Must precede the release of the transport, which LogUnmatchedAlgorithms asks for the client's
  // lists.
  LogClose(error, initiator);
  // The timers' closures use transport_ without a test for null, so they are cancelled while it
  // still exists.
  StopTimers();
  // Built on the transport's packet pump, so it goes before the transport does.
  remoteForwards_.reset();
  transport_.Release();
  GetServer()->RequestExit(0);
}

void ClientSessionUnix::LogClose(const IReportMessageParams& error,
                                 SSH2::CloseInitiator initiator) const {
  const wchar_t* const text = error.GetSingleLineTextTrimmed();
  // Tested before the initiator: whichever side closed the connection, the lists are what explains
  // a failed negotiation.
  if (error.GetMessageId() == msg::NoCommonAlgorithms) {
    LogUnmatchedAlgorithms();
  } else if (initiator == SSH2::CloseInitiator::ThisSide) {
    Log(topic::kConnection, msg::DisconnectSent, text);
  } else if (initiator == SSH2::CloseInitiator::Peer) {
    Log(topic::kConnection, msg::DisconnectReceived, text);
  } else if (error.GetMessageId() != 0) {
    // A message number of 0 stands for an end without an error.
    Log(topic::kConnection, msg::ClosedWithError, text);
  } else {
    Log(topic::kConnection, msg::SessionClosed);
  }
}

// Logs the client's list for each kind of algorithm in which both sides have none in common.
void ClientSessionUnix::LogUnmatchedAlgorithms() const {
  using SSH2::ITransport;
  const auto log = [this](uint32_t id, const VString& offered) {
    constexpr size_t kLongestList = 1024;  // some clients' lists are nearly as long
    Log(topic::kConnection, id, CutForLog(offered, kLongestList));
  };
  VString chosen, offered;
  // False means that nothing was agreed on; only then is the client's list worth logging.
  if (!transport_->GetKexMethod(chosen)) {
    transport_->GetPeerKexAlgorithms(offered);
    log(msg::NoCommonKexMethod, offered);
  }
  if (!transport_->GetHostKeyAlgorithm(chosen)) {
    transport_->GetPeerHostKeyAlgorithms(offered);
    log(msg::NoCommonHostKeyAlgorithm, offered);
  }

  using GetPair = bool (ITransport::*)(VString * send, VString * receive) const;
  // These three are negotiated for each direction separately, so their getters fill two strings.
  // Pointers to the getters let one loop serve them all.
  static constexpr struct {
    GetPair chosen, offered;
    uint32_t message;
  } kPairs[] = {
      {&ITransport::GetCiphers, &ITransport::GetPeerCiphers, msg::NoCommonCipher},
      {&ITransport::GetMacs, &ITransport::GetPeerMacs, msg::NoCommonMac},
      {&ITransport::GetCompressions, &ITransport::GetPeerCompressions, msg::NoCommonCompression},
  };
  for (const auto& pair : kPairs) {
    VString sending, receiving, toClient, toServer;
    // True only if both directions have an algorithm.
    if ((transport_.Get()->*pair.chosen)(&sending, &receiving)) continue;
    (transport_.Get()->*pair.offered)(&toClient, &toServer);
    // Receiving is the direction from client to server. If "aes256-ctr" was agreed on there,
    // sending is what failed and the list toward the client is logged. If both failed, only the
    // list toward the server is.
    log(pair.message, receiving.IsEmpty() ? toServer : toClient);
  }
  Log(topic::kConnection, msg::DisconnectingAfterKex);
}
