#pragma once

#include "Library/VUtils/log/VCircularStringCache.h"
#include "Library/VUtils/log/VTextDestination.h"
#include "Library/VUtils/net/ISocket.h"

namespace Interface {
class VSyslogServerDestination : public VTextDestination,
                                 public ISocketSink,
                                 public IHostnameResolverSink {
 public:
  using VTextDestination::VTextDestination;
};
}  // namespace Interface

// Sends to a syslog server: datagrams, or lines over a TCP connection. Nothing waits for the
// server. What is logged while there is no connection is lost and starts the next attempt to get
// one.
//
// Everything happens on the loop's thread; what other threads log is handed to it. Stop comes
// before the last reference goes.
class VSyslogServerDestination final : public VUnknown<Interface::VSyslogServerDestination> {
 public:
  // The server is a host with or without a port: «logs.example.com:1514». The facility is
  // LOG_DAEMON or the like.
  VSyslogServerDestination(const SocketFactory& socketFactory, IHostnameResolver* resolver,
                           const wchar_t* server, int facility, bool tcp,
                           VReportMessageDestination* fallback);

  uint16_t GetPort() const { return port_; }

  // What was logged and is still on its way.
  size_t GetPendingCount() const { return pendingWrites_ + kept_.GetCount(); }
  // Polled by a process that is about to exit: true once all lines are sent, or ten seconds after
  // the first call if the server doesn't read them.
  bool IsReadyToEnd();
  void Stop();  // for good

  // The connection stays the parent's; this process makes its own, and what it logs until then is
  // sent afterwards.
  void ResetAfterFork() override;

 private:
  void WriteText(int32_t topic, const std::wstring& text) override;

  void OnConnect(void* context, SocketStatus status) override;
  void OnRead(void* context, SocketStatus status, IBuffer* buffer) override;
  void OnWrite(void* context, SocketStatus status, IBuffer* buffer, uint64_t bytes) override;
  void OnResolved(void* context, const IReportMessageParams* status,
                  const HostnameResolution* result) override;

  void ParseServer(const wchar_t* server);
  std::wstring FormatLine(int32_t topic, const std::wstring& text) const;
  void Send(const std::wstring& line);
  void Write(const std::wstring& line);

  void Connect();
  void OpenSocket();
  void OpenDatagramSocket(IInternetAddress* server);
  void StartSending();
  void Close();
  void Fail(const VReportMessageParams& message);

  const SocketFactory socketFactory_;
  const VUnknownPointer<IHostnameResolver> resolver_;
  const int facility_;
  const bool tcp_;
  VString host_;
  uint16_t port_ = 514;

  SocketPointer socket_;    // from the start of an attempt until Close
  uintptr_t attempt_ = 0;   // tells a look-up for this socket from an earlier one's
  AddressPointer server_;   // where datagrams go
  bool connected_ = false;  // takes new lines
  size_t pendingWrites_ = 0, pendingBytes_ = 0;
  bool stopped_ = false;
  bool keepsLines_ = false;  // while a forked process has no connection of its own yet
  VCircularStringCache kept_{100};
  VFileTime endRequested_ = 0;
};
