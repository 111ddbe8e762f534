#pragma once

#include "ssh/packet/SSHPacket.h"
#include "ssh/transport/ITransport.h"

namespace SSH2 {

// Reasons of a DISCONNECT.
enum class DisconnectReason : uint32_t {
  HostNotAllowed = 1,
  ProtocolError = 2,
  KeyExchangeFailed = 3,
  MacError = 5,
  CompressionError = 6,
  ServiceNotAvailable = 7,
  VersionNotSupported = 8,
  HostKeyNotVerifiable = 9,
  ConnectionLost = 10,
  ByApplication = 11,
  TooManyConnections = 12,
  AuthCancelledByUser = 13,
  NoMoreAuthMethods = 14,
  IllegalUserName = 15,
};

// How services send through a transport.
class IPacketPump : public IRemoteCapabilities, public IDebugOutput {
 public:
  // Queued; held back while keys are exchanged. Dropped once the transport is closing.
  virtual void SendPacket(ISSHPacket* packet) = 0;
  void SendPacket(const SSHPacketPointer& packet) { SendPacket(packet.Get()); }
  // Sends a channel's packet. Of those that wait, the one whose channel has sent the fewest bytes
  // comes first: the channel adds to `turn` how many it sends.
  virtual void SendInTurn(ISSHPacket* packet, uint64_t& /*turn*/) { SendPacket(packet); }
  // From HoldOutput to ReleaseOutput, packets share socket writes as far as they fit.
  virtual void HoldOutput() = 0;
  virtual void ReleaseOutput() = 0;

  // Sends DISCONNECT and closes. The transport's sink gets `localError`, or `description` when that
  // is empty. `force` sends it even to a peer that hasn't identified itself yet.
  virtual void Disconnect(DisconnectReason reason, const VReportMessageParams& description,
                          const VReportMessageParams& localError = VReportMessageParams(),
                          bool force = false) = 0;
  // A received packet that can't be read: ends the connection.
  virtual void OnInvalidPacket(const SSHPacket& packet) = 0;
  // Closes without a DISCONNECT, once everything queued has gone out.
  virtual void CloseQuietly() = 0;

  virtual ITransport& GetTransport() = 0;
  virtual VUnknownPointer<Service> GetService() const = 0;
  virtual void SetService(Service* service) = 0;  // the log-in is done: the next service takes over
  virtual void StartDelayedCompression() = 0;
  virtual SSHPacket::Bytes GetSessionId() const = 0;
  virtual ITransportSink* GetSink() const = 0;
  virtual ITransportConfig* GetConfig() const = 0;
  virtual IUnknown* GetClientObject() const = 0;  // what ITransport::SetClientObject was given
  virtual void SetClientFlag() = 0;               // a smart card took part in the log-in
  virtual int GetProtocolVersion() const { return 2; }
  // Lowers a channel's maximum packet size if this transport compresses.
  virtual uint32_t ClampMaxPacketSize(uint32_t size) const { return size; }
};

// Holds output for one scope.
class OutputHold {
 public:
  explicit OutputHold(IPacketPump& pump) : pump_(pump) { pump_.HoldOutput(); }
  ~OutputHold() { pump_.ReleaseOutput(); }
  OutputHold(const OutputHold&) = delete;
  OutputHold& operator=(const OutputHold&) = delete;

 private:
  IPacketPump& pump_;
};

}  // namespace SSH2
