#pragma once

#include "ftpsd/data/DataConnector.h"
#include "ftpsd/data/Transfer.h"

// Runs the transfers of a session, one after the other. Each gets its connection from the
// DataConnector, moves its data and closes its file; then the client gets the last reply. One block
// is on its way at a time: the system's buffers keep the connection busy meanwhile.
//
// An upload is complete when the client has closed the data connection in order. If no TLS close
// alert came, and the control connection has ended without QUIT, it counts as broken off all the
// same (see EndUpload).
class FtpDataProcessor final : private DataConnection::Owner {
 public:
  // The arguments must outlive it.
  FtpDataProcessor(IFtpDataProcessorSink& sink, DataConnector& connector, Activity& activity)
      : sink_(sink), connector_(connector), activity_(activity) {}

  // `transfer` must be open, and the client must have got the first reply.
  void Start(std::unique_ptr<Transfer> transfer);
  bool HasTransfer() const { return transfer_ != nullptr; }
  void Abort();  // ends the transfer, if there is one
  void Close();  // to be called when the session ends

  // Bytes of the directory listing just sent, for the log record of the last reply. 0 for files:
  // they have a log record of their own, and a sum over the log must not have their bytes twice.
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
  bool isAllSent_ = false;  // the client has all data, and may close the connection
  Deadline ending_;         // runs between the end of the data and the end of the transfer
  uint64_t listBytes_ = 0;
};
