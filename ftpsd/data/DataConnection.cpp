#include "ftpsd/data/DataConnection.h"

#include <netinet/in.h>
#include <netinet/tcp.h>

void DataConnection::Read(IBuffer& block) {
  isReading_ = true;
  GetSocket().Read(nullptr, &block);
}

void DataConnection::AcknowledgeAtOnce() {
  const int on = 1;
  GetPlainSocket().SetOption(TCP_QUICKACK, &on, sizeof on, IPPROTO_TCP);
}

void DataConnection::OnConnect(void*, SocketStatus status) {
  if (maker_) maker_->OnConnected(status);
}

void DataConnection::OnRead(void*, SocketStatus status, IBuffer* block) {
  isReading_ = false;
  if (user_) return user_->OnRead(status, *block);
  if (status == 0 && block->GetDataLength() > 0) return Read(*block);
  CloseBehindWrites();
}

void DataConnection::OnWrite(void*, SocketStatus status, IBuffer*, uint64_t bytes) {
  if (user_) user_->OnWritten(status, bytes);
}

void DataConnection::Leave() {
  user_ = nullptr;
  if (!isReading_) CloseBehindWrites();
}

void DataConnection::Abort() {
  const auto self = VUnknownPointer<DataConnection>::Retain(this);
  maker_ = nullptr;
  user_ = nullptr;
  CloseAtOnce();
}
