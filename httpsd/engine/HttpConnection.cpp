#include "httpsd/engine/HttpConnection.h"

#include <netinet/in.h>
#include <netinet/tcp.h>

#include "Library/VUtils/loop/ProcessLoop.h"
#include "Library/VUtils/messages/PlatformMessages.h"
#include "Library/VUtils/objects/VBasicBuffer.h"
#include "OpenSSL/CreateSslSocket.h"
#include "OpenSSL/ISocketCredentials.h"

static constexpr uint32_t kDisconnectSeconds = 10;
static constexpr uint32_t kLingerSeconds = 2;
static constexpr size_t kDiscardSize = 64 * 1024;
// Without this limit, the kernel would buffer megabytes. A client that reads them slowly would
// seem idle meanwhile, and any client on this machine would get its data a tenth more slowly.
static constexpr int kMostUnsentBytes = 32 * 1024;

HttpConnection::HttpConnection(IHttpConnectionSink& owner, ISocket* socket)
    : owner_(&owner), plain_(SocketPointer::Retain(socket)), stream_(plain_), socket_(plain_) {
  plain_->SetOption(TCP_NOTSENT_LOWAT, &kMostUnsentBytes, sizeof kMostUnsentBytes, IPPROTO_TCP);
}

void HttpConnection::Abandon() {
  owner_ = nullptr;
  onLimitUpdated_ = nullptr;
  Close();
}

void HttpConnection::Start() {
  socket_->SetSink(this);
  OnConnect(nullptr, 0);
}

void HttpConnection::StartTls(OpenSSL::VCertificate& certificate, uint32_t flags) {
  tls_ = CreateSslServerSocket(plain_.Get(), &certificate, flags);
  socket_ = stream_ = tls_.Get();
  tls_->SetSink(this);
  tls_->Negotiate(nullptr);
}

void HttpConnection::OnConnect(void*, SocketStatus status) {
  if (state_ != State::Connecting) return;
  if (status != 0) {
    closeReason_ = tls_->GetCredentials().ExplainHandshake(status);
    return Close();
  }
  state_ = State::Open;
  owner_->OnConnected(tls_ ? &tls_->GetCredentials() : nullptr);
}

// ---- Reading and writing. ----

void HttpConnection::Read(IBuffer* buffer) {
  if (!IsOpen()) return;
  isReading_ = true;
  socket_->Read(nullptr, buffer);
}

void HttpConnection::OnRead(void*, SocketStatus status, IBuffer* buffer) {
  isReading_ = false;
  if (status != 0) return Close();  // no failure: clients may end a connection by a reset
  hasInputEnded_ = buffer->GetDataLength() == 0;
  if (state_ == State::Lingering) return Linger();
  if (!IsOpen()) return;
  if (hasInputEnded_) return CloseAfterWrites();
  owner_->OnReceived(*buffer);
}

void HttpConnection::Write(IBuffer* buffer) {
  if (!IsOpen()) return;
  ++writes_;
  socket_->Write(nullptr, buffer);
}

void HttpConnection::OnWrite(void*, SocketStatus status, IBuffer*, uint64_t) {
  --writes_;
  if (status != 0) return Close(status);
  if (state_ == State::Closed) return;
  if (onLimitUpdated_) UpdateBandwidthLimit(std::exchange(onLimitUpdated_, nullptr));
  owner_->OnWritten();
  if (state_ == State::Draining && writes_ == 0) ShutDown();
}

void HttpConnection::UpdateBandwidthLimit(std::function<void()> done) {
  if (!IsOpen()) return;
  if (socket_.Get() != stream_.Get() && writes_ != 0) {
    onLimitUpdated_ = std::move(done);
    return;
  }
  const SocketPointer throttle = owner_->LimitBandwidth(stream_.Get());
  socket_ = throttle ? throttle : stream_;
  socket_->SetSink(this);
  done();
}

// ---- The end. ----

void HttpConnection::CloseAfterWrites() {
  if (state_ == State::Connecting) return Close();
  if (!IsOpen()) return;
  state_ = State::Draining;
  if (writes_ == 0) ShutDown();
}

void HttpConnection::Disconnect(uint32_t status) {
  if (state_ == State::Closed) return;
  if (closeReason_ == 0) closeReason_.Reset(status);
  if (!closeTimer_.IsSet()) CloseWithin(kDisconnectSeconds);
  CloseAfterWrites();
}

void HttpConnection::ShutDown() {
  state_ = State::ShuttingDown;
  const SocketStatus status = socket_->Shutdown(SHUT_WR);
  if (status != msg::IoPending) OnShutdown(status);
}

void HttpConnection::OnShutdown(SocketStatus status) {
  if (state_ != State::ShuttingDown) return;
  if (status != 0) return Close();
  state_ = State::Lingering;
  CloseWithin(kLingerSeconds);
  Linger();
}

// Reads and drops what the client still sends. Closing with unread input would reset the
// connection, and the client might lose the last answer.
void HttpConnection::Linger() {
  if (hasInputEnded_) return Close();
  if (std::exchange(isReading_, true)) return;
  if (!discarded_) discarded_ = MakeObject<VBasicBuffer>(kDiscardSize);
  socket_->Read(nullptr, discarded_.Get());
}

void HttpConnection::CloseWithin(uint32_t seconds) {
  closeTimer_.Set(seconds,
                  [self = VUnknownPointer<HttpConnection>::Retain(this)] { self->Close(); });
}

void HttpConnection::Close(uint32_t status) {
  if (std::exchange(state_, State::Closed) == State::Closed) return;
  const auto self = VUnknownPointer<HttpConnection>::Retain(this);
  if (closeReason_ == 0) closeReason_.Reset(status);
  closeTimer_.Cancel();
  socket_->Close();
  plain_->Close();  // closing TLS alone would wait for a client that reads nothing
  if (!owner_) return;
  GetDeferredProcedureDispatcher()->QueueCall([self] {
    if (self->owner_) self->owner_->OnClosed(self->closeReason_);
  });
}
