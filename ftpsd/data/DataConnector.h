#pragma once

#include "Library/VUtils/loop/Deadline.h"
#include "ftpsd/data/DataConnection.h"
#include "ftpsd/data/IFtpDataProcessorSink.h"
#include "ftpsd/data/PassiveListener.h"
#include "server/interfaces/IClientSession.h"

// Makes the data connections. After PASV or EPSV the client connects, before its transfer command
// or after it. After PORT or EPRT the server connects, once the transfer command has come. Then
// comes TLS, if PROT asks for it, and the transfer gets the connection. The client has a minute for
// this after PASV or EPSV, and a minute after the transfer command.
class DataConnector final : private DataConnection::Owner {
 public:
  // Hands over the connection, or null with the last reply to the transfer command.
  using Done = std::function<void(const VUnknownPointer<DataConnection>& connection, uint32_t reply,
                                  SocketStatus cause)>;

  // `sink` and `session` must outlive it.
  DataConnector(IFtpDataProcessorSink& sink, const IClientSession& session, bool needsProtection);

  // ---- Preparing; only between transfers. ----
  void SetProtected(bool isProtected);                 // PROT
  AddressPointer Listen(VReportMessageParams& error);  // null after a failure
  void SetTarget(const AddressPointer& address);
  void Reset();  // closes a prepared connection, and forgets an earlier failure
  // The reply to a transfer command that can't get a connection; 0 if it can.
  uint32_t GetRefusal() const;

  // ---- For a transfer command. ----
  bool IsReady() const { return state_ == State::Ready; }
  // `done` is called once, unless Reset comes first.
  void Await(Done done);

  // Does nothing unless the client has made the present connection (PASV, EPSV).
  void AddAddressesTo(VLogEvent& event) const;

 private:
  enum class State { Unprepared, Prepared, Ready };

  void Accept(SocketStatus status, ISocket* socket, IInternetAddress* local,
              IInternetAddress* peer);
  void Connect();
  void OnConnected(SocketStatus status) override;
  void ProtectIfAsked();
  void OnReady();
  VUnknownPointer<DataConnection> Take();
  void LimitTime();
  void Fail(uint32_t reply, SocketStatus cause = 0);

  IFtpDataProcessorSink& sink_;
  const IClientSession& session_;
  const bool needsProtection_;
  bool isProtected_ = false;

  State state_ = State::Unprepared;
  uint32_t failureReply_ = 0;  // to all transfer commands until another connection is prepared
  const VUnknownPointer<PassiveListener> listener_;
  AddressPointer target_;  // of PORT or EPRT
  VUnknownPointer<DataConnection> connection_;
  AddressPointer local_, peer_;
  Done done_;  // null unless a transfer command waits
  Deadline limit_;
};
