#include "ftpsd/data/FtpDataProcessor.h"

#include <algorithm>

#include "Library/VUtils/messages/PlatformMessages.h"
#include "Library/VUtils/net/InternetAddress.h"
#include "Library/VUtils/net/ProcessNetwork.h"
#include "Library/VUtils/net/TcpState.h"
#include "Library/VUtils/objects/VBasicBuffer.h"
#include "OpenSSL/ISocketCredentials.h"
#include "OpenSSL/TlsMessages.h"
#include "ftpsd/data/PassingFailure.h"
#include "ftpsd/protocol/FtpMessages.h"
#include "server/vfs/VfsMessages.h"

static constexpr size_t kBlockSize = 256 * 1024;
static constexpr size_t kThrottledBlockSize = 32 * 1024;  // a throttle holds back whole blocks
static constexpr size_t kDiscardSize = 1024;
// Over TLS clients tell of the end, and one that doesn't has hardly meant it. In clear none can
// tell.
static constexpr uint32_t kMillisecondsToLeave = 100;
static constexpr uint32_t kMillisecondsToLeaveInClear = 10;
static constexpr uint32_t kMillisecondsToClose = 100;

FtpDataProcessor::FtpDataProcessor(IFtpDataProcessorSink& sink, const IClientSession& session,
                                   Activity& activity, bool needsProtection)
    : sink_(sink),
      session_(session),
      activity_(activity),
      needsProtection_(needsProtection),
      listener_(MakeObject<PassiveListener>(std::bind_front(&FtpDataProcessor::IsClient, this),
                                            std::bind_front(&FtpDataProcessor::Accept, this))) {}

void FtpDataProcessor::SetLogEventInfo(VLogEvent& event, bool withAddresses) const {
  // The bytes of a file stand in its own record, and whoever adds them up must not find them twice.
  if (!isOfFile_) {
    event.SetBytesReceived(bytesReceived_);
    event.SetBytesSent(bytesSent_);
  }
  if (!withAddresses || !peer_) return;
  event.SetClientAddress(peer_.Get());
  event.SetServerAddress(local_.Get());
}

// ---- Preparing. ----

void FtpDataProcessor::SetProtected(bool isProtected) {
  if (std::exchange(isProtected_, isProtected) == isProtected || !connection_) return;
  // The client has connected already, for the protection that was in force then.
  if (connection_->GetTlsSocket()) return FailConnection(msg::FtpDataConnectionFailed);
  OnConnectionEstablished();
}

void FtpDataProcessor::Detach() {
  connecting_.Cancel();
  CloseConnection(Ending::Abort);
  target_.Release();
  isRefused_ = false;
  failureReply_ = 0;
  local_.Release();
  peer_.Release();
  bytesSent_ = bytesReceived_ = 0;
}

AddressPointer FtpDataProcessor::Listen(VReportMessageParams& error) {
  constexpr uint32_t kSecondsToUse = 60;  // other clients may need the port
  const AddressPointer address = listener_->Open(session_, error);
  isPassive_ = static_cast<bool>(address);
  wasSoughtByStranger_ = false;
  if (isPassive_) {
    connecting_.Set(kSecondsToUse,
                    [this] { FailConnection(msg::FtpDataConnectionFailed, ETIMEDOUT); });
  }
  return address;
}

uint32_t FtpDataProcessor::GetRefusal() const {
  if (failureReply_ != 0) return failureReply_;
  return isPassive_ || target_ ? 0 : msg::FtpPortOrPasvFirst;
}

// ---- Connecting. ----

// A stranger may try all ports, and must not take the client's connection away. But he may also be
// the client, who comes by another way, and wants to hear why nothing begins.
bool FtpDataProcessor::IsClient(const IInternetAddress& peer) {
  const bool isClient = IsSameHost(peer, *session_.GetClientAddress());
  if (!isClient && !std::exchange(wasSoughtByStranger_, true) && transfer_) AwaitConnection();
  return isClient;
}

// The client has as long as he had for his control connection.
void FtpDataProcessor::AwaitConnection() {
  constexpr uint32_t kSecondsBesideStranger = 5;
  if (wasSoughtByStranger_) {
    return connecting_.Set(kSecondsBesideStranger,
                           [this] { FailConnection(msg::FtpDataFromStranger); });
  }
  connecting_.Set(static_cast<uint32_t>(GetServerConfig()->AuthenticationTimeout),
                  [this] { FailConnection(msg::FtpDataConnectionFailed, ETIMEDOUT); });
}

void FtpDataProcessor::Accept(SocketStatus status, ISocket* socket, IInternetAddress* local,
                              IInternetAddress* peer) {
  if (status != 0) return FailConnection(msg::FtpTransferFailed, status);
  wasSoughtByStranger_ = false;
  transfer_ ? AwaitConnection() : connecting_.Cancel();
  local_ = local;
  peer_ = peer;
  connection_ = MakeObject<DataConnection>(*socket, static_cast<Owner&>(*this));
  OnConnectionEstablished();
}

static SocketStatus CreateBoundSocket(const AddressPointer& address, SocketPointer& socket) {
  socket = CreateServerSocket();
  if (const SocketStatus status = socket->Create(address.Get())) return status;
  const int on = 1;  // all sessions connect from the same port
  socket->SetOption(SO_REUSEADDR, &on, sizeof on, SOL_SOCKET);
  return socket->Bind(nullptr, address.Get());
}

void FtpDataProcessor::Connect() {
  const AddressPointer control = session_.GetServerAddress();
  SocketPointer socket;
  SocketStatus status = CreateBoundSocket(WithPort(*control, control->GetPort() - 1), socket);
  if (status != 0) status = CreateBoundSocket(WithPort(*control, /*any*/ 0), socket);
  if (status != 0) return FailConnection(msg::FtpTransferFailed, status);
  state_ = State::Connecting;
  const auto connection = MakeObject<DataConnection>(*socket, static_cast<Owner&>(*this));
  connection_ = connection;
  connection->Connect(*AddressPointer(target_));  // which may fail at once, and drop both
}

void FtpDataProcessor::OnConnected(SocketStatus status) {
  if (state_ == State::Connecting) {
    if (status != 0) return FailConnection(msg::FtpDataConnectionFailed, status);
    return OnConnectionEstablished();
  }
  ISslSocket& tls = *connection_->GetTlsSocket();
  if (status != 0) {
    if (!isRefused_) sink_.LogDataFailure(tls.GetCredentials().ExplainHandshake(status));
    // Only TLS that was refused keeps clients from trying again.
    const bool isBroken = status == ECONNRESET || status == msg::SslNegotiationIncomplete;
    return FailConnection(isBroken ? msg::FtpDataConnectionFailed : msg::FtpDataNegotiationFailed);
  }
  sink_.ReportTlsNegotiation(tls);
  OnConnectionReady();
}

void FtpDataProcessor::OnConnectionEstablished() {
  if (isProtected_) {
    state_ = State::Negotiating;
    return sink_.StartDataTls(*VUnknownPointer(connection_));
  }
  if (needsProtection_) return FailConnection(msg::FtpDataNeedsProtection);
  OnConnectionReady();
}

void FtpDataProcessor::OnConnectionReady() {
  state_ = State::Ready;
  if (isRefused_) return EndRefused();
  if (transfer_) MoveData();
}

void FtpDataProcessor::CloseConnection(Ending ending) {
  listener_->Close();
  isPassive_ = false;
  const bool wasReady = std::exchange(state_, State::None) == State::Ready;
  const auto connection = std::exchange(connection_, {});
  if (!connection) return;
  if (ending == Ending::Abort || !wasReady) return connection->Abort();
  if (finishing_) finishing_->Abort();
  finishing_ = connection;
  connection->Leave();
  ending == Ending::Finish ? connection->Finish() : connection->Discard(*block_);
}

// ---- Transfers. ----

VReportMessageParams FtpDataProcessor::PrepareTransfer(std::shared_ptr<Transfer> transfer,
                                                       bool isUpload) {
  if (needsProtection_ && !isProtected_) return VReportMessageParams(msg::FtpDataNeedsProtection);
  if (const Status status = transfer->Open(); !status) {
    const VReportMessageParams& error = status.GetReport();
    sink_.LogDataFailure(error);
    return VReportMessageParams(IsPassing(status) ? msg::FtpFileUnavailableNow
                                                  : msg::FtpFileUnavailable)
        .With(error.GetSingleLineTextTrimmed());
  }
  transfer_ = std::move(transfer);
  isUpload_ = isUpload;
  isOfFile_ = transfer_->IsOfFile();
  if (const auto size = transfer_->GetSize()) {
    return VReportMessageParams(msg::FtpDownloadStarting).With(std::to_string(*size));
  }
  return VReportMessageParams(state_ == State::Ready ? msg::FtpTransferStarting
                                                     : msg::FtpOpeningDataConnection);
}

void FtpDataProcessor::StartTransfer() {
  if (!transfer_) return RefuseConnection();
  if (state_ == State::Ready) return MoveData();
  AwaitConnection();
  if (target_) Connect();
}

// A connection that is reset would reach many clients before the reply does, and be all that they
// tell. So one that is still being made is finished first, handshake included.
void FtpDataProcessor::RefuseConnection() {
  isPassive_ = false;
  target_.Release();
  isRefused_ = true;
  if (state_ == State::Ready) EndRefused();
}

void FtpDataProcessor::EndRefused() {
  connection_->Read(*MakeObject<VBasicBuffer>(kDiscardSize));  // until the client closes it too
  CloseConnection(Ending::Finish);
}

bool FtpDataProcessor::IsAbandoned() const {
  if (isClosingFile_) return false;
  if (state_ == State::None || state_ == State::Connecting) return true;
  return !(transfer_ && isUpload_) && HasPeerHungUp(connection_->GetPlainSocket());
}

void FtpDataProcessor::MoveData() {
  connecting_.Cancel();
  const auto throttle = sink_.CreateThrottle();
  connection_->SetThrottle(throttle.Get());
  block_ = MakeObject<VBasicBuffer>(throttle ? kThrottledBlockSize : kBlockSize);
  if (isUpload_) return connection_->Read(*block_);
  connection_->Read(*MakeObject<VBasicBuffer>(kDiscardSize));  // tells of a reset
  SendNextBlock();
}

void FtpDataProcessor::SendNextBlock() {
  const Status status = transfer_->Move(*block_);
  status ? connection_->Write(*block_) : EndData(status);
}

void FtpDataProcessor::OnWritten(SocketStatus status, uint64_t bytes) {
  activity_.Note();
  bytesSent_ += bytes;
  status == 0 ? SendNextBlock() : FinishTransfer(msg::FtpTransferAborted, Status(status));
}

void FtpDataProcessor::OnRead(SocketStatus status, IBuffer& block) {
  if (status != 0) return FinishTransfer(msg::FtpTransferAborted, Status(status));
  activity_.Note();
  bytesReceived_ += block.GetDataLength();
  const bool isEnd = block.GetDataLength() == 0;
  if (isUpload_) return isEnd && !connection_->HasCloseAlert() ? ConfirmEnd() : Store(block);
  // A client that has closed his sending side may still read. If he doesn't, a write fails.
  if (!isEnd) connection_->Read(block);
}

// A client that crashes ends all its connections, one shortly after the other. If the control
// connection ends too, this may be half a file.
void FtpDataProcessor::ConfirmEnd() {
  const bool isInClear = !connection_->GetTlsSocket();
  leaving_.SetMilliseconds(isInClear ? kMillisecondsToLeaveInClear : kMillisecondsToLeave, [this] {
    if (!sink_.IsClientLeaving()) return Store(*block_);
    FinishTransfer(msg::FtpTransferAborted, Status(ECONNRESET));
  });
}

void FtpDataProcessor::Store(IBuffer& block) {
  const Status stored = transfer_->Move(block);
  stored ? connection_->Read(block) : EndData(stored);
}

// ---- The end. ----

void FtpDataProcessor::EndData(const Status& status) {
  if (status.GetId() != msg::EndOfFile) return FinishTransfer(msg::FtpTransferFailed, status);
  if (isUpload_) return FinishTransfer(msg::FtpTransferComplete, {});
  // The last reply to a small file would come together with the first one, and there are clients
  // who then miss it and wait until they time out. So theirs is the first word, if they are quick.
  isSent_ = true;
  leaving_.SetMilliseconds(kMillisecondsToClose, [this] { OnFinished(); });
  VUnknownPointer(connection_)->Finish();
}

void FtpDataProcessor::OnFinished() {
  const bool isLost = connection_ && connection_->HasLostData();
  isLost ? FinishTransfer(msg::FtpTransferAborted, Status(ECONNRESET))
         : FinishTransfer(msg::FtpTransferComplete, {});
}

void FtpDataProcessor::FailConnection(uint32_t reply, SocketStatus cause) {
  if (isRefused_) return CloseConnection(Ending::Abort);  // the client has his reply
  FinishTransfer(reply, Status(cause));
  failureReply_ = reply;
}

// A connection that it has made before may still be on its way.
void FtpDataProcessor::OnClientLeft() {
  constexpr uint32_t kSecondsToArrive = 5;
  if (!connecting_.IsSet()) return;
  connecting_.Set(kSecondsToArrive, [this] { FailConnection(msg::FtpDataConnectionFailed); });
}

void FtpDataProcessor::Abort() {
  if (transfer_) FinishTransfer(isSent_ ? msg::FtpTransferComplete : msg::FtpTransferAborted, {});
}

void FtpDataProcessor::Close() {
  Abort();
  Detach();
  if (finishing_) finishing_->Abort();
}

// A failure of the server's own comes with its reason, such as a full disk.
static VReportMessageParams DescribeEnd(uint32_t reply, const Status& status) {
  if (status || reply != msg::FtpTransferFailed) return VReportMessageParams(reply);
  return VReportMessageParams(IsPassing(status) ? msg::FtpTransferInterrupted
                                                : msg::FtpTransferFailedBecause)
      .With(status.GetReport().GetSingleLineTextTrimmed());
}

void FtpDataProcessor::FinishTransfer(uint32_t reply, Status status) {
  const bool isComplete = reply == msg::FtpTransferComplete;
  connecting_.Cancel();
  leaving_.Cancel();
  if (isComplete) {
    CloseConnection(Ending::Finish);
  } else if (isUpload_ && reply == msg::FtpTransferFailed) {
    CloseConnection(Ending::Discard);
  }
  isSent_ = false;
  const auto transfer = std::move(transfer_);
  isClosingFile_ = true;
  if (transfer && isComplete) {
    // Before the reply: some file systems tell only now that data is lost.
    status = transfer->Close(0);
    if (!status) reply = msg::FtpTransferFailed;
  } else if (transfer) {
    (void)transfer->Close(status ? msg::FtpFileClosedAbnormally : status.GetId());
  }
  isClosingFile_ = false;
  block_.Release();
  if (!status) sink_.LogDataFailure(status.GetReport());
  if (transfer) sink_.OnTransferComplete(DescribeEnd(reply, status));
  Detach();  // behind the reply: the client would tell of a lost connection, and not why
}
