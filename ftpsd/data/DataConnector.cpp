/*
 * Prepares one data connection at a time and passes it to the transfer that waits for it. After
 * Listen, the client's connection arrives in Accept; after SetTarget, Await makes it by Connect.
 * Both ways meet in ProtectIfAsked, which starts TLS or goes straight to OnReady. A connection
 * that is ready before Await stays in connection_ until then. Errors end in Fail, which answers
 * the waiting transfer and keeps the reply for GetRefusal.
 */
#include "ftpsd/data/DataConnector.h"

#include <netinet/in.h>
#include <netinet/tcp.h>

#include "Library/VUtils/net/InternetAddress.h"
#include "Library/VUtils/net/ProcessNetwork.h"
#include "OpenSSL/ISocketCredentials.h"
#include "OpenSSL/TlsMessages.h"
#include "ftpsd/protocol/FtpMessages.h"
#include "server/vfs/Status.h"

DataConnector::DataConnector(IFtpDataProcessorSink& sink, const IClientSession& session,
                             bool needsProtection)
    : sink_(sink),
      session_(session),
      needsProtection_(needsProtection),
      listener_(MakeObject<PassiveListener>(std::bind_front(&DataConnector::Accept, this))) {}

// ---- Preparing. ----

void DataConnector::SetProtected(bool isProtected) {
  const bool isChanged = std::exchange(isProtected_, isProtected) != isProtected;
  if (isChanged && connection_) Reset();  // the connection was made with the other setting
}

// The time limit starts here because the listener is open from now on, even if no transfer command
// follows. SetTarget needs none, since nothing is opened before Await.
AddressPointer DataConnector::Listen(VReportMessageParams& error) {
  const AddressPointer address = listener_->Open(session_, error);
  if (!address) return {};
  state_ = State::Prepared;
  LimitTime();
  return address;
}

void DataConnector::SetTarget(const AddressPointer& address) {
  target_ = address;
  state_ = State::Prepared;
}

void DataConnector::Reset() {
  limit_.Cancel();
  listener_->Close();
  // Take runs even if there is no connection, and so also puts state_ back to Unprepared.
  if (const auto connection = Take()) connection->Abort();
  done_ = nullptr;
  target_.Release();
  failureReply_ = 0;
  local_.Release();
  peer_.Release();
}

uint32_t DataConnector::GetRefusal() const {
  // This test comes first: Fail leaves state_ at Unprepared, so the next test would hide the real
  // reason.
  if (failureReply_ != 0) return failureReply_;
  if (state_ == State::Unprepared) return msg::FtpPortOrPasvFirst;
  return needsProtection_ && !isProtected_ ? msg::FtpDataNeedsProtection : 0;
}

// ---- Connecting. ----

void DataConnector::Await(Done done) {
  done_ = std::move(done);
  if (IsReady()) return OnReady();
  // Replaces the limit set by Listen: with PASV at second 0 and the transfer command at second 50,
  // the client has until second 110. It must precede Connect, which can fail at once; Fail then
  // cancels the limit, and one set afterwards would expire with nothing to wait for.
  LimitTime();
  if (target_) Connect();
}

void DataConnector::LimitTime() {
  constexpr uint32_t kSecondsToConnect = 60;
  limit_.Set(kSecondsToConnect, [this] { Fail(msg::FtpDataConnectionFailed, ETIMEDOUT); });
}

void DataConnector::Accept(SocketStatus status, ISocket* socket, IInternetAddress* local,
                           IInternetAddress* peer) {
  if (status != 0) return Fail(msg::FtpTransferFailed, status);
  if (!IsSameHost(*peer, *session_.GetClientAddress())) {
    socket->Close();
    return Fail(msg::FtpDataFromStranger);
  }
  // Set before TLS starts, so that the log record of a failed handshake can have the addresses,
  // too.
  local_ = local;
  peer_ = peer;
  connection_ = MakeObject<DataConnection>(*socket, static_cast<Owner&>(*this));
  ProtectIfAsked();
}

static SocketStatus CreateBoundSocket(const AddressPointer& address, SocketPointer& socket) {
  socket = CreateServerSocket();
  if (const SocketStatus status = socket->Create(address.Get())) return status;
  const int on = 1, isKeptAlive = GetServerConfig()->KeepAlive;
  // The options must be set before Bind, as SO_REUSEADDR affects whether the port can be bound.
  socket->SetOption(SO_REUSEADDR, &on, sizeof on, SOL_SOCKET);  // all sessions use the same port
  // Accepted connections have these two options as well.
  socket->SetOption(SO_KEEPALIVE, &isKeptAlive, sizeof isKeptAlive, SOL_SOCKET);
  socket->SetOption(TCP_NODELAY, &on, sizeof on, IPPROTO_TCP);
  return socket->Bind(nullptr, address.Get());
}

void DataConnector::Connect() {
  const AddressPointer control = session_.GetServerAddress();
  SocketPointer socket;
  // RFC 959: the data connection comes from the port below that of the control connection.
  SocketStatus status = CreateBoundSocket(WithPort(*control, control->GetPort() - 1), socket);
  // With a control port of 21, the first attempt binds to 20. If that port can't be had, a new
  // socket takes one that the system chooses.
  if (status != 0) status = CreateBoundSocket(WithPort(*control, /*any*/ 0), socket);
  if (status != 0) return Fail(msg::FtpTransferFailed, status);
  const auto connection = MakeObject<DataConnection>(*socket, static_cast<Owner&>(*this));
  connection_ = connection;
  connection->Connect(*AddressPointer(target_));  // a failure releases connection_ and target_
}

// Called after the TCP connection to a target, and after the TLS handshake in both modes. The
// presence of a TLS socket tells which of the two has ended.
void DataConnector::OnConnected(SocketStatus status) {
  if (!connection_->GetTlsSocket()) {
    if (status != 0) return Fail(msg::FtpDataConnectionFailed, status);
    return ProtectIfAsked();
  }
  ISslSocket& tls = *connection_->GetTlsSocket();
  if (status != 0) {
    sink_.LogDataFailure(tls.GetCredentials().ExplainHandshake(status));
    // Clients don't try again after FtpDataNegotiationFailed, but they may after a lost connection.
    const bool isBroken = status == ECONNRESET || status == msg::SslNegotiationIncomplete;
    // Passes no cause, since the explanation of the handshake is already in the log.
    return Fail(isBroken ? msg::FtpDataConnectionFailed : msg::FtpDataNegotiationFailed);
  }
  sink_.ReportTlsNegotiation(tls);
  OnReady();
}

void DataConnector::ProtectIfAsked() {
  // The copied pointer holds the connection: a failure releases connection_.
  if (isProtected_) return sink_.StartDataTls(*VUnknownPointer(connection_));
  if (needsProtection_) return Fail(msg::FtpDataNeedsProtection);
  OnReady();
}

void DataConnector::OnReady() {
  state_ = State::Ready;
  limit_.Cancel();
  // done_ is emptied before the call, because the transfer may end within it and call Reset, which
  // clears done_. Take leaves state_ at Unprepared, so a connection serves one transfer.
  if (done_) std::exchange(done_, {})(Take(), 0, 0);
}

VUnknownPointer<DataConnection> DataConnector::Take() {
  state_ = State::Unprepared;
  return std::exchange(connection_, {});
}

void DataConnector::Fail(uint32_t reply, SocketStatus cause) {
  // The waiting transfer logs the cause itself. It is called before Reset, while the addresses for
  // its log record are still there.
  if (const Done done = std::exchange(done_, {})) {
    done({}, reply, cause);
  } else if (cause != 0) {
    sink_.LogDataFailure(Status(cause).GetReport());
  }
  Reset();
  // Must follow Reset, which sets it to 0.
  failureReply_ = reply;
}

void DataConnector::AddAddressesTo(VLogEvent& event) const {
  if (!peer_) return;
  event.SetClientAddress(peer_.Get());
  event.SetServerAddress(local_.Get());
}
