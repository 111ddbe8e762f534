#include "ftpsd/data/FtpDataProcessor.h"

#include "Library/VUtils/messages/PlatformMessages.h"
#include "Library/VUtils/objects/VBasicBuffer.h"
#include "ftpsd/data/TemporaryFailure.h"
#include "ftpsd/protocol/FtpMessages.h"

static constexpr size_t kBlockSize = 256 * 1024;
static constexpr size_t kThrottledBlockSize = 32 * 1024;  // a throttle holds back whole blocks
static constexpr size_t kDiscardSize = 1024;

// The bytes of a file stand in its own record, and a sum over the log must not have them twice.
void FtpDataProcessor::SetLogEventInfo(VLogEvent& event, bool withAddresses) const {
  event.SetBytesReceived(bytesReceived_);
  event.SetBytesSent(bytesSent_);
  if (withAddresses) connector_.SetAddresses(event);
}

// ---- The beginning. ----

VReportMessageParams FtpDataProcessor::PrepareTransfer(std::shared_ptr<Transfer> transfer) {
  if (const Status status = transfer->Open(); !status) {
    const VReportMessageParams& error = status.GetReport();
    sink_.LogDataFailure(error);
    return VReportMessageParams(IsTemporary(status) ? msg::FtpFileUnavailableNow
                                                    : msg::FtpFileUnavailable)
        .With(error.GetSingleLineTextTrimmed());
  }
  transfer_ = std::move(transfer);
  if (const auto size = transfer_->GetSize()) {
    return VReportMessageParams(msg::FtpDownloadStarting).With(std::to_string(*size));
  }
  return VReportMessageParams(connector_.IsReady() ? msg::FtpTransferStarting
                                                   : msg::FtpOpeningDataConnection);
}

void FtpDataProcessor::StartTransfer() {
  if (transfer_) {
    return connector_.Await([this](uint32_t reply, SocketStatus cause) {
      if (reply != 0) return FinishTransfer(reply, Status(cause));
      connection_ = connector_.Take();
      MoveData();
    });
  }
  // The transfer was refused. A connection that is reset would reach many clients before the reply
  // does, and be all that they tell. So one that is still being made is finished first.
  connector_.AwaitClient([this](uint32_t reply, SocketStatus) {
    if (reply != 0) return;
    connection_ = connector_.Take();
    connection_->Read(*MakeObject<VBasicBuffer>(kDiscardSize));  // until the client closes it too
    DismissConnection();
    finishing_->Finish();
  });
}

// ---- Data. ----

void FtpDataProcessor::MoveData() {
  connection_->SetUser(*this);
  const auto throttle = sink_.CreateThrottle();
  connection_->SetThrottle(throttle.Get());
  block_ = MakeObject<VBasicBuffer>(throttle ? kThrottledBlockSize : kBlockSize);
  if (transfer_->IsUpload()) return connection_->Read(*block_);
  connection_->Read(*MakeObject<VBasicBuffer>(kDiscardSize));  // tells of a reset
  SendNextBlock();
}

void FtpDataProcessor::SendNextBlock() {
  const Status status = transfer_->Move(*block_);
  if (!status) return EndData(status);
  connection_->Write(*block_);
}

void FtpDataProcessor::OnWritten(SocketStatus status, uint64_t bytes) {
  activity_.Note();
  if (!transfer_->IsOfFile()) bytesSent_ += bytes;
  if (status != 0) return FinishTransfer(msg::FtpTransferAborted, Status(status));
  SendNextBlock();
}

void FtpDataProcessor::OnRead(SocketStatus status, IBuffer& block) {
  if (status != 0) return FinishTransfer(msg::FtpTransferAborted, Status(status));
  activity_.Note();
  if (!transfer_->IsOfFile()) bytesReceived_ += block.GetDataLength();
  const bool isEnd = block.GetDataLength() == 0;
  if (transfer_->IsUpload()) {
    return isEnd && !connection_->HasCloseAlert() ? WaitForCrash() : Store(block);
  }
  // A client that has closed its sending side may still read. If it doesn't, a write fails.
  if (!isEnd) connection_->Read(block);
}

// The end of the data connection is the end of the file, unless the client has crashed: then the
// control connection ends shortly after.
void FtpDataProcessor::WaitForCrash() {
  // Over TLS, a client that closes without an alert has probably crashed, so it gets longer.
  const uint32_t milliseconds = connection_->GetTlsSocket() ? 100 : 10;
  ending_.SetMilliseconds(milliseconds, [this] {
    if (!sink_.HasClientLeft()) return Store(*block_);
    FinishTransfer(msg::FtpTransferAborted, Status(ECONNRESET));
  });
}

void FtpDataProcessor::Store(IBuffer& block) {
  const Status stored = transfer_->Move(block);
  if (!stored) return EndData(stored);
  connection_->Read(block);
}

// ---- The end. ----

void FtpDataProcessor::EndData(const Status& status) {
  constexpr uint32_t kMillisecondsToClose = 100;
  if (status.GetId() != msg::EndOfFile) return FinishTransfer(msg::FtpTransferFailed, status);
  if (transfer_->IsUpload()) return FinishTransfer(msg::FtpTransferComplete);
  // The last reply to a small file would come together with the first one, and there are clients
  // that then miss it and wait until they time out. So the client may close its side first.
  isSent_ = true;
  ending_.SetMilliseconds(kMillisecondsToClose, [this] { OnFinished(); });
  VUnknownPointer(connection_)->Finish();
}

void FtpDataProcessor::OnFinished() {
  if (connection_->HasLostData()) {
    return FinishTransfer(msg::FtpTransferAborted, Status(ECONNRESET));
  }
  FinishTransfer(msg::FtpTransferComplete);
}

void FtpDataProcessor::Abort() {
  if (transfer_) FinishTransfer(isSent_ ? msg::FtpTransferComplete : msg::FtpTransferAborted);
}

void FtpDataProcessor::Close() {
  Abort();
  connector_.Reset();
  if (finishing_) finishing_->Abort();
}

// A failure of the server's own comes with its reason, such as a full disk.
static VReportMessageParams DescribeEnd(uint32_t reply, const Status& status) {
  if (status || reply != msg::FtpTransferFailed) return VReportMessageParams(reply);
  return VReportMessageParams(IsTemporary(status) ? msg::FtpTransferInterrupted
                                                  : msg::FtpTransferFailedBecause)
      .With(status.GetReport().GetSingleLineTextTrimmed());
}

// Every transfer ends here: its file, then the reply, then the connection.
void FtpDataProcessor::FinishTransfer(uint32_t reply, Status status) {
  ending_.Cancel();
  isSent_ = false;
  if (reply == msg::FtpTransferComplete) {
    status = transfer_->Close(0);  // some file systems tell only now that data is lost
    if (!status) reply = msg::FtpTransferFailed;
  } else {
    const bool isCauseKnown = !status;
    (void)transfer_->Close(isCauseKnown ? status.GetId() : msg::FtpFileClosedAbnormally);
  }
  const bool isUpload = std::exchange(transfer_, {})->IsUpload();
  const auto block = std::exchange(block_, {});
  if (!status) sink_.LogDataFailure(status.GetReport());
  sink_.OnTransferComplete(DescribeEnd(reply, status));
  bytesSent_ = bytesReceived_ = 0;

  // Behind the reply: the client would tell of a lost connection, and not why.
  connector_.Reset();
  if (!connection_) return;
  DismissConnection();
  if (reply == msg::FtpTransferComplete) {
    finishing_->Finish();
  } else if (isUpload && reply == msg::FtpTransferFailed) {
    finishing_->Discard(*block);
  } else {
    finishing_->Abort();
  }
}

void FtpDataProcessor::DismissConnection() {
  if (finishing_) finishing_->Abort();
  finishing_ = std::exchange(connection_, {});
  finishing_->Leave();
}
