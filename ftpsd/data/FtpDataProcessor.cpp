#include "ftpsd/data/FtpDataProcessor.h"

#include "Library/VUtils/messages/PlatformMessages.h"
#include "Library/VUtils/objects/VBasicBuffer.h"
#include "ftpsd/data/TemporaryFailure.h"
#include "ftpsd/protocol/FtpMessages.h"

static constexpr size_t kBlockSize = 256 * 1024;
static constexpr size_t kThrottledBlockSize = 32 * 1024;  // a throttle holds back whole blocks
static constexpr size_t kDiscardSize = 1024;

void FtpDataProcessor::Start(std::unique_ptr<Transfer> transfer) {
  transfer_ = std::move(transfer);
  connector_.Await([this](const auto& connection, uint32_t reply, SocketStatus cause) {
    if (!connection) return EndTransfer(reply, Status(cause));
    connection_ = connection;
    MoveData();
  });
}

void FtpDataProcessor::MoveData() {
  connection_->SetOwner(*this);
  const auto throttle = sink_.CreateThrottle();
  connection_->SetThrottle(throttle.Get());
  block_ = MakeObject<VBasicBuffer>(throttle ? kThrottledBlockSize : kBlockSize);
  if (transfer_->IsUpload()) return ReceiveNextBlock();
  connection_->Read(*MakeObject<VBasicBuffer>(kDiscardSize));  // tells of the client's end
  SendNextBlock();
}

void FtpDataProcessor::OnRead(SocketStatus status, IBuffer& block) {
  const bool hasClientEnded = status != 0 || block.GetDataLength() == 0;
  // Many clients reset the connection once they have all.
  if (isAllSent_ && hasClientEnded) return EndTransfer(msg::FtpTransferComplete);
  if (status != 0) return EndTransfer(msg::FtpTransferAborted, Status(status));
  activity_.Note();
  if (transfer_->IsUpload()) {
    if (hasClientEnded) return EndUpload();
    return Store();
  }
  // A client that has closed its side may still read.
  if (!hasClientEnded) connection_->Read(block);
}

// ---- Downloads and lists. ----

void FtpDataProcessor::SendNextBlock() {
  const Status status = transfer_->Read(*block_);
  if (status.GetId() == msg::EndOfFile) return EndDownload();
  if (!status) return EndTransfer(msg::FtpTransferFailed, status);
  connection_->Write(*block_);
}

void FtpDataProcessor::OnWritten(SocketStatus status, uint64_t bytes) {
  activity_.Note();
  if (!transfer_->IsOfFile()) listBytes_ += bytes;
  if (status != 0) return EndTransfer(msg::FtpTransferAborted, Status(status));
  SendNextBlock();
}

// The last reply to a small file would come together with the first one, and there are clients that
// then miss it and wait until they time out. So the client may close its side first.
void FtpDataProcessor::EndDownload() {
  constexpr uint32_t kMillisecondsToClose = 100;
  isAllSent_ = true;
  ending_.SetMilliseconds(kMillisecondsToClose, [this] { EndTransfer(msg::FtpTransferComplete); });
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
  const Status stored = transfer_->Write(*block_);
  if (!stored) return EndTransfer(msg::FtpTransferFailed, stored);
  ReceiveNextBlock();
}

// A client that crashes ends its data connection, too, but then its control connection ends with
// it. TLS's close alert comes only from a client that hasn't crashed.
void FtpDataProcessor::EndUpload() {
  if (connection_->HasCloseAlert()) return EndTransfer(msg::FtpTransferComplete);
  // Most clients send the alert, so without it a crash is likely, and gets longer to show.
  const uint32_t milliseconds = connection_->GetTlsSocket() ? 100 : 10;
  ending_.SetMilliseconds(milliseconds, [this] {
    if (!sink_.HasClientLeft()) return EndTransfer(msg::FtpTransferComplete);
    EndTransfer(msg::FtpTransferAborted, Status(ECONNRESET));
  });
}

// ---- The end. ----

void FtpDataProcessor::Abort() {
  if (transfer_) EndTransfer(isAllSent_ ? msg::FtpTransferComplete : msg::FtpTransferAborted);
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
void FtpDataProcessor::EndTransfer(uint32_t reply, Status status) {
  ending_.Cancel();
  isAllSent_ = false;
  if (reply == msg::FtpTransferComplete) {
    status = transfer_->Close(0);  // some file systems tell only now that data is lost
    if (!status) reply = msg::FtpTransferFailed;
  } else {
    (void)transfer_->Close(status ? msg::FtpFileClosedAbnormally : status.GetId());
  }
  const bool isUpload = std::exchange(transfer_, {})->IsUpload();
  const auto connection = std::exchange(connection_, {});
  block_.Release();
  if (!status) sink_.LogDataFailure(status.GetReport());
  sink_.OnTransferComplete(DescribeEnd(reply, status));
  listBytes_ = 0;
  connector_.Reset();  // which knew the addresses for the log

  if (!connection) return;
  // If the connection broke while the client still sends, it would tell of that, and not of the
  // reason in the reply.
  const bool mayBeSending = isUpload && reply == msg::FtpTransferFailed;
  if (reply == msg::FtpTransferComplete || mayBeSending) {
    connection->Leave();
  } else {
    connection->Abort();
  }
}
