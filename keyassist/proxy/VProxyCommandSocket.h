#pragma once

#include <deque>

#include "Library/VUtils/loop/VSelector.h"
#include "Library/VUtils/net/ISocket.h"
#include "keyassist/proxy/ProxyProcess.h"
#include "keyassist/proxy/ProxySettings.h"

namespace Interface {
class VProxyCommandSocket : public ISocket, public ISelectable, public IHostnameResolverSink {};
}  // namespace Interface

// A local command in place of a connection: what is written goes to its standard input, what it
// prints is read, and its standard error is only traced. The settings' `command` is the template
// (ProxyCommandLine.h). One socket starts one command.
//
// It can also stand for a listening socket on another machine. The template is then the settings'
// `prompt`, a command that listens there and forwards each connection to a listener here.
//
// Close ends the command's input, waits a few seconds for the command to exit, and then stops it.
class VProxyCommandSocket final : public VUnknown<Interface::VProxyCommandSocket> {
 public:
  using Trace = std::function<void(int level, const VUnicodeString& text)>;

  // The event loop lives as long as the socket is used.
  VProxyCommandSocket(ProxySettings settings, VSelector* selector, Trace trace = {});

  void Read(void* context, IBuffer* buffer) override { Add(output_, context, buffer); }
  void Write(void* context, IBuffer* buffer) override { Add(input_, context, buffer); }
  void ReadFrom(void* context, IBuffer* buffer) override { Read(context, buffer); }
  void WriteTo(void* context, IInternetAddress*, IBuffer* buffer) override {
    Write(context, buffer);
  }
  SocketStatus Shutdown(int how) override;
  void Close() override;

  // For the user: why the connection was lost, and what has become of the command.
  VReportMessageParams Explain(const VReportMessageParams& loss) const;

  void SetSink(ISocketSink* sink) override;
  SocketStatus Create(IInternetAddress* address) override;
  void Connect(void* context, IInternetAddress* address) override;
  void ConnectToHost(void* context, const char* host, uint16_t port,
                     IHostnameResolverSink*) override;
  void ConnectByName(void* context, const char* host, uint16_t port,
                     IHostnameResolverSink*) override;
  SocketStatus SetInheritable(bool inheritable) override;
  SocketStatus GetPeerAddress(IInternetAddress** out) override;
  SocketStatus GetLocalAddress(IInternetAddress** out) override;

  // ---- Listening: ProxyCommandListening.cpp. ----
  void SetListenSink(IListenSocketSink* sink) override { listenSink_ = sink; }
  SocketStatus Bind(void* context, IInternetAddress* address) override;
  SocketStatus Listen(int backlog) override;
  void Accept(void* context) override;
  SocketStatus SetOption(int option, const void* value, socklen_t length, int level) override;
  SocketStatus GetOption(int option, void* value, socklen_t* length, int level) override;

 private:
  struct Request {
    void* context;
    VUnknownPointer<IBuffer> buffer;
    size_t written = 0;
  };
  // This side's end of one of the command's standard descriptors.
  struct Pipe {
    int fd = -1;
    bool hasEnded = false;  // before the command starts, requests wait
    std::deque<Request> requests;
  };
  using Self = VUnknownPointer<VProxyCommandSocket>;

  void OnCanRead(int fd) override;
  void OnCanWrite(int fd) override;
  void OnResolved(void* context, const IReportMessageParams* status,
                  const HostnameResolution* result) override;

  SocketStatus StartCommand(const VString& text, std::vector<std::string> words);
  int OpenPipe(Pipe& pipe, int& childEnd);
  void EndCommand();
  void Report(const VReportMessageParams& event) const;

  void Add(Pipe& pipe, void* context, IBuffer* buffer);
  void Watch(Pipe& pipe);
  void End(Pipe& pipe);
  void FailLater(Pipe& pipe);
  void Fail(Pipe& pipe, ISocketSink* sink);
  void CompleteFirst(Pipe& pipe, ISocketSink* sink, SocketStatus status);
  void ReadOutput();
  void Drain(Pipe& pipe);

  VUnknownPointer<IBindSocketSink> GetBindSink() const;
  SocketStatus FindRemoteHost(void* context);
  SocketStatus ListenThrough(ISocket& listener, int backlog);

  const ProxySettings settings_;
  // No reference: calls in the loop's queue hold this socket, and if the loop never ran again,
  // neither would be released.
  VSelector* const selector_;
  const Trace trace_;
  VUnknownPointer<ISocketSink> sink_;
  ISocketSink* lastSink_ = nullptr;  // also after Close, for requests that the sink makes then
  bool isClosed_ = false;
  AddressPointer address_;  // given to Create

  VString commandLine_;  // once its start was tried
  VReportMessageParams startFailure_;
  ProxyProcess process_;
  std::optional<int> exitStatus_;  // when it has ended by itself
  Pipe input_, output_, errors_;

  VUnknownPointer<IListenSocketSink> listenSink_;
  AddressPointer bindAddress_;
  AddressPointer remoteAddress_;  // where the command listens
  SocketPointer listener_;
};
