/*
 * Sends log records to a syslog server over UDP or TCP. WriteText formats a line and brings it to
 * the loop's thread, where Send writes it, keeps it or begins a new connection. Connect leads
 * through OnResolved or OnConnect to StartSending, which first writes the lines kept so far. Fail
 * and Close take the socket away, and a later line opens another unless Stop was called. No lock
 * guards this state, which is why WriteText changes threads.
 */
#include "Library/VUtils/log/VSyslogServerDestination.h"

#include <netinet/in.h>

#include "Library/VUtils/log/LogMessages.h"
#include "Library/VUtils/log/VSyslogDestination.h"
#include "Library/VUtils/loop/ProcessLoop.h"
#include "Library/VUtils/messages/PlatformMessages.h"
#include "Library/VUtils/net/InternetAddress.h"
#include "Library/VUtils/objects/VBasicBuffer.h"
#include "Library/VUtils/system/MonotonicClock.h"
#include "Library/VUtils/system/ProcessEnvironment.h"
#include "Library/VUtils/text/Encoding.h"
#include "Library/VUtils/text/FormatText.h"
#include "Library/VUtils/text/NumberText.h"

// A server that accepts the connection and never reads must not fill the memory.
static constexpr size_t kMostPendingBytes = 1 << 20;

static VReportMessageParams Failure(uint32_t id, SocketStatus cause) {
  VReportMessageParams message(id);
  message.AddMessageInsert(cause);
  return message;
}

VSyslogServerDestination::VSyslogServerDestination(const SocketFactory& socketFactory,
                                                   IHostnameResolver* resolver,
                                                   const wchar_t* server, int facility, bool tcp,
                                                   VReportMessageDestination* fallback)
    : VUnknown(L"", fallback),
      socketFactory_(socketFactory),
      resolver_(VUnknownPointer<IHostnameResolver>::Retain(resolver)),
      facility_(facility),
      tcp_(tcp) {
  ParseServer(server);
  Connect();
}

void VSyslogServerDestination::ParseServer(const wchar_t* server) {
  const VUnicodeString text = server;
  const size_t colon = text.find(L':');
  // Without any colon, colon + 1 wraps around to 0 and this search finds nothing either, so the
  // text is taken as a host and port_ keeps its value.
  if (text.find(L':', colon + 1) != text.npos) {  // IPv6
    bool hasPort = false;
    uint16_t port;
    if (SplitHostPort(VString(text), host_, port, &hasPort) && hasPort) port_ = port;
    return;
  }
  host_ = VString(text.Left(colon));
  size_t digits;
  if (colon != text.npos) VParseUInt16Prefix(text.c_str() + colon + 1, &port_, &digits);
}

// ---- Sending. ----

void VSyslogServerDestination::WriteText(int32_t topic, const std::wstring& text) {
  // Formatted before the change of thread, so that the line has the time of the call and not of
  // its turn on the loop.
  const std::wstring line = FormatLine(topic, text);
  IDeferredProcedureDispatcher* loop = GetDeferredProcedureDispatcher();
  if (!loop || loop->IsDispatcherThread()) return Send(line);
  // The reference keeps this object alive until the queued call has run.
  loop->QueueCall(
      [self = VUnknownPointer<VSyslogServerDestination>::Retain(this), line] { self->Send(line); });
}

// «Jan 31 23:59:59», in English whatever the locale.
static std::string FormatSyslogTime(VTime time) {
  static const locale_t english = newlocale(LC_TIME_MASK, "C", nullptr);
  tm parts;
  char text[32];
  if (!time.GetLocalTm(&parts)) return {};
  return {text, strftime_l(text, sizeof text, "%b %e %H:%M:%S", &parts, english)};
}

std::wstring VSyslogServerDestination::FormatLine(int32_t topic, const std::wstring& text) const {
  std::wstring message = GetSyslogText(MakeRecordText(text, L""));
  if (tcp_) message += L'\n';  // which ends the record there
  // Facilities leave the lowest three bits free for the severity, so the sum equals the bitwise
  // or: LOG_DAEMON, 24, and LOG_ERR, 3, give <27>.
  return VFormatText(0, L"<%1!d!>%2 %3 Tervox: ", facility_ + GetSyslogSeverity(topic),
                     FormatSyslogTime(VTime::Now()), VGetHostName()) +
         message;
}

void VSyslogServerDestination::Send(const std::wstring& line) {
  if (connected_) return Write(line);
  if (keepsLines_) return kept_.Push(line);
  // An empty socket_ means that no attempt is under way. The line only sets off the new one and
  // isn't sent itself.
  if (!socket_ && !stopped_) Connect();
}

void VSyslogServerDestination::Write(const std::wstring& line) {
  const std::string bytes = VWideToLocale(line);
  // A line that would take the waiting bytes past 1,048,576 is dropped; one that just reaches the
  // limit still goes.
  if (pendingBytes_ + bytes.size() > kMostPendingBytes) return;
  // Counted before the socket gets the buffer, so that the counts hold even if OnWrite is called
  // from within the write.
  ++pendingWrites_;
  pendingBytes_ += bytes.size();
  const auto buffer = MakeObject<VBasicBuffer>(bytes.data(), bytes.size());
  if (tcp_) {
    socket_->Write(nullptr, buffer.Get());
  } else {
    socket_->WriteTo(nullptr, server_.Get(), buffer.Get());
  }
}

void VSyslogServerDestination::OnWrite(void*, SocketStatus status, IBuffer* buffer, uint64_t) {
  --pendingWrites_;
  pendingBytes_ -= buffer->GetDataLength();
  if (status != 0) ReportToFallback(topic::kError, Failure(msg::SyslogSendFailed, status));
  // Ends what OnRead began: once the server has hung up, the last write to finish closes the
  // socket.
  if (!connected_ && pendingWrites_ == 0) Close();
}

// ---- The connection. ----

void VSyslogServerDestination::Connect() {
  OpenSocket();
  if (tcp_) {
    const SocketPointer socket = socket_;  // a failure at once takes it away
    socket->ConnectByName(nullptr, host_.c_str(), port_, nullptr);
  } else {
    // The attempt's number travels with the request, so that OnResolved can tell a late answer
    // meant for an earlier socket.
    resolver_->ResolveName(this, reinterpret_cast<void*>(attempt_), host_.c_str(), port_,
                           IPPROTO_UDP);
  }
}

void VSyslogServerDestination::OpenSocket() {
  ++attempt_;
  socket_ = socketFactory_();
  socket_->SetSink(this);
}

void VSyslogServerDestination::OnConnect(void*, SocketStatus status) {
  if (status != 0) return Fail(Failure(msg::SyslogConnectFailed, status));
  // Reading tells when the server ends the connection.
  socket_->Read(nullptr, MakeObject<VBasicBuffer>(1024).Get());
  StartSending();
}

void VSyslogServerDestination::OnRead(void*, SocketStatus status, IBuffer* buffer) {
  // Whatever the server sends is ignored. Success without data is the end of the stream.
  if (status == 0 && buffer->GetDataLength() > 0) return socket_->Read(nullptr, buffer);
  // What waits may still arrive. Nothing is added to it, or the connection would never be replaced.
  connected_ = false;
  if (pendingWrites_ == 0) Close();
}

void VSyslogServerDestination::OnResolved(void* context, const IReportMessageParams* status,
                                          const HostnameResolution* result) {
  if (!socket_ || context != reinterpret_cast<void*>(attempt_)) return;
  if (status->GetMessageId() != 0) {
    VReportMessageParams message(msg::SyslogHostNotResolved);
    return Fail(message.With(status->GetSingleLineText()));
  }
  OpenDatagramSocket(result->addresses.front().Get());
}

void VSyslogServerDestination::OpenDatagramSocket(IInternetAddress* server) {
  if (const SocketStatus status = socket_->Create(server)) {
    return Fail(Failure(msg::SyslogSocketNotCreated, status));
  }
  const int on = 1;
  if (const SocketStatus status = socket_->SetOption(SO_REUSEADDR, &on, sizeof on, SOL_SOCKET)) {
    return Fail(Failure(msg::SyslogSocketOptionFailed, status));
  }
  // Each datagram needs the address, and ResetAfterFork uses it again to do without a new lookup.
  server_ = server;
  StartSending();
}

void VSyslogServerDestination::StartSending() {
  // Set before the kept lines go out: OnWrite closes the socket when nothing waits and this is
  // false.
  connected_ = true;
  keepsLines_ = false;
  for (; !kept_.IsEmpty(); kept_.RemoveOldest()) Write(kept_.GetOldest());
}

// Lines kept for this connection are lost with it, since Close clears them.
void VSyslogServerDestination::Fail(const VReportMessageParams& message) {
  ReportToFallback(topic::kError, message);
  Close();
}

void VSyslogServerDestination::Close() {
  connected_ = keepsLines_ = false;
  pendingWrites_ = pendingBytes_ = 0;
  kept_.Clear();
  server_.Release();
  // Emptying socket_ lets Send connect again, and makes a second Close harmless.
  const SocketPointer socket = std::move(socket_);
  if (!socket) return;
  // The sink goes first: a write ended by closing must not reach OnWrite, which would count down
  // from the zeros set above.
  socket->SetSink(nullptr);
  socket->Close();
}

void VSyslogServerDestination::Stop() {
  // Asked first, since Close clears what waits.
  const bool losesLines = GetPendingCount() > 0;
  stopped_ = true;
  Close();
  if (losesLines) {
    ReportToFallback(topic::kError, Failure(msg::SyslogSendFailed, msg::OperationAborted));
  }
}

// Meant to be asked repeatedly. The first call that finds lines waiting starts the clock: after 9
// seconds the answer is still false, after 10 Stop gives the lines up and it is true.
bool VSyslogServerDestination::IsReadyToEnd() {
  constexpr uint64_t kLongestWait = 10 * kFileTimeSecond;
  if (GetPendingCount() == 0) return true;
  if (endRequested_ == 0) endRequested_ = VGetMonotonicTime();
  if (VGetElapsedSince(endRequested_) < kLongestWait) return false;
  Stop();
  return true;
}

void VSyslogServerDestination::ResetAfterFork() {
  if (stopped_) return;
  // Close releases server_, so the address is held here for the new socket.
  const AddressPointer server = server_;
  Close();  // the parent sends what waits in its socket
  if (server) {
    OpenSocket();
    OpenDatagramSocket(server.Get());
  } else {
    // Must stand between the two calls. Close resets it, and a Connect that fails at once must be
    // able to do so too; set afterwards, it would have Send keep lines without ever connecting.
    keepsLines_ = true;
    Connect();
  }
}
