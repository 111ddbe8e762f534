#pragma once

#include "ftpsd/data/DataConnector.h"
#include "ftpsd/data/Transfer.h"

// The transfers of a session, one after the other: each takes a connection from the DataConnector,
// moves its data, closes its file, and ends in the last reply. One block is on its way at a time:
// the system's buffers keep the line full meanwhile.
class FtpDataProcessor final : private DataConnection::User {
 public:
  // All of them outlive it.
  FtpDataProcessor(IFtpDataProcessorSink& sink, DataConnector& connector, Activity& activity)
      : sink_(sink), connector_(connector), activity_(activity) {}

  // The reply to the command. Call StartTransfer once that is sent, also when it is a refusal: then
  // the connection that was prepared ends.
  VReportMessageParams PrepareTransfer(std::shared_ptr<Transfer> transfer);
  void StartTransfer();
  bool HasTransfer() const { return transfer_ != nullptr; }
  void Abort();  // of a transfer, if there is one
  void Close();  // the session ends

  void SetLogEventInfo(VLogEvent& event, bool withAddresses) const;

 private:
  void MoveData();
  void OnRead(SocketStatus status, IBuffer& block) override;
  void SendNextBlock();
  void OnWritten(SocketStatus status, uint64_t bytes) override;
  void EndDownload();
  void ReceiveNextBlock();
  void Store();
  void EndUpload();
  void FinishTransfer(uint32_t reply, Status status = {});

  IFtpDataProcessorSink& sink_;
  DataConnector& connector_;
  Activity& activity_;

  std::shared_ptr<Transfer> transfer_;
  VUnknownPointer<DataConnection> connection_;  // once it is ready
  VUnknownPointer<IBuffer> block_;
  bool isSent_ = false;     // all of it, and the client hasn't closed its side yet
  Deadline ending_;         // while the client's end is awaited
  uint64_t bytesSent_ = 0;  // of a list
};
