/*
 * Reads from a data connection and passes the results of connecting, reading and writing to the
 * owner while there is one. CloseAfterClient and Abort clear the owner. After CloseAfterClient,
 * what the client still sends is read and dropped until it ends, and then the connection closes;
 * Abort closes without waiting.
 */
#include "ftpsd/data/DataConnection.h"

#include <netinet/in.h>
#include <netinet/tcp.h>

#include "Library/VUtils/objects/VBasicBuffer.h"

void DataConnection::Read(IBuffer& block) {
  isReading_ = true;
  GetSocket().Read(nullptr, &block);
}

void DataConnection::AcknowledgeAtOnce() {
  const int on = 1;
  GetPlainSocket().SetOption(TCP_QUICKACK, &on, sizeof on, IPPROTO_TCP);
}

void DataConnection::OnConnect(void*, SocketStatus status) {
  if (owner_) owner_->OnConnected(status);
}

void DataConnection::OnRead(void*, SocketStatus status, IBuffer* block) {
  isReading_ = false;
  hasClientEnded_ = status != 0 || block->GetDataLength() == 0;
  if (owner_) return owner_->OnRead(status, *block);
  if (hasClientEnded_) return CloseAfterWrites();
  Read(*block);
}

void DataConnection::OnWrite(void*, SocketStatus status, IBuffer*, uint64_t bytes) {
  if (owner_) owner_->OnWritten(status, bytes);
}

void DataConnection::CloseAfterClient() {
  constexpr size_t kUnusedDataSize = 64 * 1024;
  owner_ = nullptr;
  if (hasClientEnded_) return CloseAfterWrites();
  // A read that is already outstanding needs no second one: OnRead finds no owner, drops the data
  // and reads on.
  if (!isReading_) Read(*MakeObject<VBasicBuffer>(kUnusedDataSize));
}

void DataConnection::Abort() {
  // Closing can call OnRead before it returns, and references may be released meanwhile, so this
  // one keeps the object alive until the end.
  const auto self = VUnknownPointer<DataConnection>::Retain(this);
  owner_ = nullptr;
  CloseAtOnce();
}
