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
  connection_->Read(*MakeObject<VBasicBuffer>(kDiscardSize));  // completes when the client closes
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

// For a small file, the last reply would come together with the first one. Some clients then miss
// it and wait until they time out. So the client gets some time to close its side first.
void FtpDataProcessor::EndDownload() {
  constexpr uint32_t kMillisecondsToClose = 100;
  isAllSent_ = true;
  ending_.SetMilliseconds(kMillisecondsToClose, [this] { EndTransfer(msg::FtpTransferComplete); });
  connection_->EndData();
}

// ---- Uploads. ----

void FtpDataProcessor::ReceiveNextBlock() {
  // Many clients hold back a small file, or the close alert after it, until the server has
  // acknowledged what they sent before. The system would delay that by 40 ms.
  connection_->AcknowledgeAtOnce();
  connection_->Read(*block_);
}

void FtpDataProcessor::Store() {
  const Status stored = transfer_->Write(*block_);
  if (!stored) return EndTransfer(msg::FtpTransferFailed, stored);
  ReceiveNextBlock();
}

// A client closes the data connection at the end of a file. A crash of the client closes it, too,
// but then the control connection ends as well, and no TLS close alert comes.
void FtpDataProcessor::EndUpload() {
  if (connection_->HasCloseAlert()) return EndTransfer(msg::FtpTransferComplete);
  // Most clients send the alert over TLS. Without it a crash is likely, and the control connection
  // gets more time to end.
  const uint32_t milliseconds = connection_->GetTlsSocket() ? 100 : 10;
  ending_.SetMilliseconds(milliseconds, [this] {
    if (!sink_.HasClientVanished()) return EndTransfer(msg::FtpTransferComplete);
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

// The client is told the reason if the server has failed, as with a full disk.
static VReportMessageParams DescribeEnd(uint32_t reply, const Status& status) {
  if (status || reply != msg::FtpTransferFailed) return VReportMessageParams(reply);
  return VReportMessageParams(IsTemporary(status) ? msg::FtpTransferInterrupted
                                                  : msg::FtpTransferFailedBecause)
      .With(status.GetReport().GetSingleLineTextTrimmed());
}

// Every transfer ends here: the file is closed, then the reply is sent, then the connection is
// closed.
void FtpDataProcessor::EndTransfer(uint32_t reply, Status status) {
  ending_.Cancel();
  isAllSent_ = false;
  if (reply == msg::FtpTransferComplete) {
    status = transfer_->Close(0);  // some file systems tell only now that data is lost
    if (!status) reply = msg::FtpTransferFailed;
  } else {  // Abort gives no status
    (void)transfer_->Close(status ? msg::FtpFileClosedAbnormally : status.GetId());
  }
  const bool isUpload = std::exchange(transfer_, {})->IsUpload();
  const auto connection = std::exchange(connection_, {});
  block_.Release();
  if (!status) sink_.LogDataFailure(status.GetReport());
  sink_.OnTransferEnded(DescribeEnd(reply, status));
  listBytes_ = 0;
  connector_.Reset();  // not before: the reply's log record has the connection's addresses

  if (!connection) return;
  // If the connection were reset while the client still sends, the client would report that and not
  // the reason in the reply.
  const bool mayBeSending = isUpload && reply == msg::FtpTransferFailed;
  if (reply == msg::FtpTransferComplete || mayBeSending) {
    connection->CloseAfterClient();
  } else {
    connection->Abort();
  }
}
