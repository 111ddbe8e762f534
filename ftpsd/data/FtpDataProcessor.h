#pragma once

#include "ftpsd/data/DataConnector.h"
#include "ftpsd/data/Transfer.h"

// The transfers of a session, one after the other. Each gets its connection from the DataConnector,
// moves its data and closes its file; then the client gets the last reply. One block is on its way
// at a time: the system's buffers keep the line full meanwhile.
//
// An upload is whole when the client has closed the data connection, unless that is a sign that the
// client has crashed.
class FtpDataProcessor final : private DataConnection::Owner {
 public:
  // All of them outlive it.
  FtpDataProcessor(IFtpDataProcessorSink& sink, DataConnector& connector, Activity& activity)
      : sink_(sink), connector_(connector), activity_(activity) {}

  // The transfer is open, and the client has got the first reply.
  void Start(std::unique_ptr<Transfer> transfer);
  bool HasTransfer() const { return transfer_ != nullptr; }
  void Abort();  // of a transfer, if there is one
  void Close();  // the session ends

  // Of the list that has just been sent. The bytes of a file stand in its own log record, and a sum
  // over the log must not have them twice.
  uint64_t GetListBytes() const { return listBytes_; }

 private:
  void MoveData();
  void OnRead(SocketStatus status, IBuffer& block) override;
  void OnWritten(SocketStatus status, uint64_t bytes) override;

  void SendNextBlock();
  void EndDownload();
  void ReceiveNextBlock();
  void Store();
  void EndUpload();
  void EndTransfer(uint32_t reply, Status status = {});

  IFtpDataProcessorSink& sink_;
  DataConnector& connector_;
  Activity& activity_;

  std::unique_ptr<Transfer> transfer_;
  VUnknownPointer<DataConnection> connection_;  // null until the connector has it ready
  VUnknownPointer<IBuffer> block_;
  bool isAllSent_ = false;  // and the client may close its side
  Deadline ending_;         // between the end of the data and that of the transfer
  uint64_t listBytes_ = 0;
};
