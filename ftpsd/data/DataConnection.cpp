#include "ftpsd/data/DataConnection.h"

#include <netinet/in.h>
#include <netinet/tcp.h>

#include <cerrno>

#include "Library/VUtils/messages/PlatformMessages.h"
#include "Library/VUtils/net/TcpState.h"

void DataConnection::Read(IBuffer& block) {
  isReading_ = true;
  // Many clients hold back a small file, or the alert behind it, until what they sent before is
  // acknowledged. The system would put that off for 40 ms.
  const int on = 1;
  GetPlainSocket().SetOption(TCP_QUICKACK, &on, sizeof on, IPPROTO_TCP);
  GetSocket().Read(nullptr, &block);
}

void DataConnection::OnConnect(void*, SocketStatus status) {
  if (maker_) maker_->OnConnected(status);
}

void DataConnection::OnRead(void*, SocketStatus status, IBuffer* block) {
  isReading_ = false;
  if (user_ && !isFinishing_) return user_->OnRead(status, *block);
  if (status == 0 && block->GetDataLength() > 0 && !isClosed_) Read(*block);
  // Whether the client got what has left this machine, nobody knows: a reset acknowledges nothing.
  constexpr uint64_t kCloseAlert = 100;
  hasLostData_ = status == ECONNRESET && GetUnsentBytes(GetPlainSocket()) > kCloseAlert;
  CloseWhenDone();
}

void DataConnection::OnWrite(void*, SocketStatus status, IBuffer*, uint64_t bytes) {
  if (user_) user_->OnWritten(status, bytes);
}

void DataConnection::Finish() {
  if (std::exchange(isFinishing_, true)) return;
  if (GetSocket().Shutdown(SHUT_WR) != msg::IoPending) OnShutdown(0);
}

void DataConnection::Discard(IBuffer& block) {
  user_ = nullptr;
  isShutDown_ = true;  // there is nothing to tell the client here
  Read(block);
}

void DataConnection::OnShutdown(SocketStatus) {
  isShutDown_ = true;
  CloseWhenDone();
}

void DataConnection::CloseWhenDone() {
  if (!isShutDown_ || isReading_) return;
  User* const user = user_;
  Abort();
  if (user) user->OnFinished();
}

void DataConnection::Abort() {
  const auto self = VUnknownPointer<DataConnection>::Retain(this);
  maker_ = nullptr;
  user_ = nullptr;
  if (!std::exchange(isClosed_, true)) CloseSockets();
}
