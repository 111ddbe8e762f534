#pragma once

#include "Library/VUtils/loop/Deadline.h"
#include "ftpsd/data/DataConnection.h"
#include "ftpsd/data/PassiveListener.h"
#include "ftpsd/data/Transfer.h"
#include "server/interfaces/IClientSession.h"

// What the data side needs of the control connection.
class IFtpDataProcessorSink {
 public:
  virtual void StartDataTls(Channel& channel) = 0;
  virtual void ReportTlsNegotiation(ISslSocket& socket) = 0;
  virtual VUnknownPointer<IWrapperSocket> CreateThrottle() = 0;  // null without a limit
  virtual bool IsClientLeaving() const = 0;  // it has ended its control connection, without QUIT
  // A transfer, or a data connection that no transfer has used yet, went wrong.
  virtual void LogDataFailure(const VReportMessageParams& failure) = 0;
  // The last reply to a transfer command. Its file is closed.
  virtual void OnTransferComplete(const VReportMessageParams& reply) = 0;

 protected:
  ~IFtpDataProcessorSink() = default;
};

// The data connections of a session, one after the other, and the transfer that each carries.
// A connection is prepared first; the transfer may be begun before the client has connected, or
// after. One block is on its way at a time: the system's buffers keep the line full meanwhile.
class FtpDataProcessor final : private DataConnection::Owner {
 public:
  // All of them outlive it.
  FtpDataProcessor(IFtpDataProcessorSink& sink, const IClientSession& session, Activity& activity,
                   bool needsProtection);

  // ---- Preparing a connection; only between transfers. ----
  void SetProtected(bool isProtected);  // PROT
  void Detach();                        // forgets what was prepared, connected or has failed
  AddressPointer Listen(VReportMessageParams& error);  // null after a failure
  void SetTarget(const AddressPointer& address) { target_ = address; }
  // 0, or the reply that any transfer command gets as things are.
  uint32_t GetRefusal() const;

  // ---- Transfers. ----
  // The reply to the command. Call StartTransfer once that is sent, also when it is a refusal: then
  // the connection that was prepared ends.
  VReportMessageParams PrepareTransfer(std::shared_ptr<Transfer> transfer, bool isUpload);
  void StartTransfer();
  bool HasTransfer() const { return transfer_ != nullptr; }
  // For a client who has closed his control connection: whether he has left the transfer too.
  bool IsAbandoned() const;
  void OnClientLeft();  // during a transfer, which goes on if it has its connection
  void Abort();         // of a transfer, if there is one
  void Close();         // the session ends

  // The bytes of the present connection; its addresses too if the client has made it.
  void SetLogEventInfo(VLogEvent& event, bool withAddresses) const;

 private:
  enum class State { None, Connecting, Negotiating, Ready };
  enum class Ending { Abort, Finish, Discard };  // as DataConnection has them

  bool IsClient(const IInternetAddress& peer);
  void Accept(SocketStatus status, ISocket* socket, IInternetAddress* local,
              IInternetAddress* peer);
  void AwaitConnection();
  void Connect();
  void OnConnected(SocketStatus status) override;
  void OnConnectionEstablished();
  void OnConnectionReady();
  void RefuseConnection();
  void EndRefused();
  void CloseConnection(Ending ending);

  void MoveData();
  void SendNextBlock();
  void OnRead(SocketStatus status, IBuffer& block) override;
  void OnWritten(SocketStatus status, uint64_t bytes) override;
  void OnFinished() override;
  void ConfirmEnd();
  void Store(IBuffer& block);
  void EndData(const Status& status);
  void FailConnection(uint32_t reply, SocketStatus cause = 0);
  void FinishTransfer(uint32_t reply, Status status);

  IFtpDataProcessorSink& sink_;
  const IClientSession& session_;
  Activity& activity_;
  const bool needsProtection_;
  bool isProtected_ = false;

  const VUnknownPointer<PassiveListener> listener_;
  bool isPassive_ = false;
  bool wasSoughtByStranger_ = false;
  AddressPointer target_;      // of PORT or EPRT
  bool isRefused_ = false;     // what was prepared is not wanted: its transfer was refused
  uint32_t failureReply_ = 0;  // of the connection that was prepared last

  State state_ = State::None;
  VUnknownPointer<DataConnection> connection_;
  VUnknownPointer<DataConnection> finishing_;  // the one before, which the client may still read
  AddressPointer local_, peer_;
  uint64_t bytesSent_ = 0, bytesReceived_ = 0;

  std::shared_ptr<Transfer> transfer_;
  bool isUpload_ = false;
  bool isOfFile_ = false;  // the last transfer
  bool isSent_ = false;    // all of it, and the client may still read
  bool isClosingFile_ = false;
  Deadline connecting_;  // while the transfer waits for its connection
  Deadline leaving_;     // while the end isn't sure, or the client hasn't closed its side
  VUnknownPointer<IBuffer> block_;
};
