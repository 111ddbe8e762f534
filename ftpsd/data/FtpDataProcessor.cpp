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
  event.SetBytesSent(bytesSent_);
  if (withAddresses) connector_.SetAddresses(event);
}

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
  if (!transfer_) return connector_.Reset();  // it was refused
  connector_.Await([this](uint32_t reply, SocketStatus cause) {
    if (reply != 0) return FinishTransfer(reply, Status(cause));
    connection_ = connector_.Take();
    MoveData();
  });
}

void FtpDataProcessor::MoveData() {
  connection_->SetUser(*this);
  const auto throttle = sink_.CreateThrottle();
  connection_->SetThrottle(throttle.Get());
  block_ = MakeObject<VBasicBuffer>(throttle ? kThrottledBlockSize : kBlockSize);
  if (transfer_->IsUpload()) return ReceiveNextBlock();
  connection_->Read(*MakeObject<VBasicBuffer>(kDiscardSize));  // tells of the client's end
  SendNextBlock();
}

void FtpDataProcessor::OnRead(SocketStatus status, IBuffer& block) {
  const bool isEnd = status != 0 || block.GetDataLength() == 0;
  // Many clients reset the connection once they have all.
  if (isSent_ && isEnd) return FinishTransfer(msg::FtpTransferComplete);
  if (status != 0) return FinishTransfer(msg::FtpTransferAborted, Status(status));
  activity_.Note();
  if (!transfer_->IsUpload()) {
    if (!isEnd) connection_->Read(block);  // a client that has closed its side may still read
  } else if (isEnd) {
    EndUpload();
  } else {
    Store();
  }
}

// ---- Downloads and lists. ----

void FtpDataProcessor::SendNextBlock() {
  const Status status = transfer_->Move(*block_);
  if (status.GetId() == msg::EndOfFile) return EndDownload();
  if (!status) return FinishTransfer(msg::FtpTransferFailed, status);
  connection_->Write(*block_);
}

void FtpDataProcessor::OnWritten(SocketStatus status, uint64_t bytes) {
  activity_.Note();
  if (!transfer_->IsOfFile()) bytesSent_ += bytes;
  if (status != 0) return FinishTransfer(msg::FtpTransferAborted, Status(status));
  SendNextBlock();
}

// The last reply to a small file would come together with the first one, and there are clients that
// then miss it and wait until they time out. So the client may close its side first.
void FtpDataProcessor::EndDownload() {
  constexpr uint32_t kMillisecondsToClose = 100;
  isSent_ = true;
  ending_.SetMilliseconds(kMillisecondsToClose,
                          [this] { FinishTransfer(msg::FtpTransferComplete); });
  connection_->Finish();
}

// ---- Uploads. ----

void FtpDataProcessor::ReceiveNextBlock() {
  // Many clients hold back a small file, or the alert behind it, until what they sent before is
  // acknowledged. The system would put that off for 40 ms.
  connection_->AcknowledgeAtOnce();
  connection_->Read(*block_);
}

void FtpDataProcessor::Store() {
  const Status stored = transfer_->Move(*block_);
  if (!stored) return FinishTransfer(msg::FtpTransferFailed, stored);
  ReceiveNextBlock();
}

// The end of the data connection is the end of the file, unless the client has crashed: then the
// control connection ends, too. TLS's close alert tells that it hasn't.
void FtpDataProcessor::EndUpload() {
  const auto complete = [this] {
    const Status stored = transfer_->Move(*block_);  // without a byte, which is the end
    FinishTransfer(stored ? msg::FtpTransferComplete : msg::FtpTransferFailed, stored);
  };
  if (connection_->HasCloseAlert()) return complete();
  // Most clients send the alert, so without it a crash is likely, and gets longer to show.
  const uint32_t milliseconds = connection_->GetTlsSocket() ? 100 : 10;
  ending_.SetMilliseconds(milliseconds, [this, complete] {
    if (!sink_.HasClientLeft()) return complete();
    FinishTransfer(msg::FtpTransferAborted, Status(ECONNRESET));
  });
}

// ---- The end. ----

void FtpDataProcessor::Abort() {
  if (transfer_) FinishTransfer(isSent_ ? msg::FtpTransferComplete : msg::FtpTransferAborted);
}

void FtpDataProcessor::Close() {
  Abort();
  connector_.Reset();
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
  const auto connection = std::exchange(connection_, {});
  const auto block = std::exchange(block_, {});
  if (!status) sink_.LogDataFailure(status.GetReport());
  sink_.OnTransferComplete(DescribeEnd(reply, status));
  bytesSent_ = 0;

  // Behind the reply: the client would tell of a lost connection, and not why.
  connector_.Reset();
  if (!connection) return;
  if (isUpload && reply == msg::FtpTransferFailed) {
    connection->Read(*block);  // for the same reason the client may send all that can't be stored
  } else if (reply != msg::FtpTransferComplete) {
    return connection->Abort();
  }
  connection->Leave();
}
