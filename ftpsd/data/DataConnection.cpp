#include "ftpsd/data/DataConnection.h"

#include "Library/VUtils/loop/ProcessLoop.h"
#include "Library/VUtils/messages/PlatformMessages.h"

void DataConnection::Read(IBuffer& block) {
  isReading_ = true;
  GetSocket().Read(nullptr, &block);
}

void DataConnection::OnConnect(void*, SocketStatus status) {
  if (owner_) owner_->OnConnected(status);
}

void DataConnection::OnRead(void*, SocketStatus status, IBuffer* block) {
  if (status != 0 || block->GetDataLength() > 0 || !owner_) return TakeRead(status, *block);
  // The end of the stream waits for the other events of this turn: the client may be gone.
  GetDeferredProcedureDispatcher()->QueueCall(
      [self = VUnknownPointer<DataConnection>::Retain(this),
       empty = VUnknownPointer<IBuffer>::Retain(block)] { self->TakeRead(0, *empty); });
}

void DataConnection::TakeRead(SocketStatus status, IBuffer& block) {
  isReading_ = false;
  if (owner_) return owner_->OnRead(status, block);
  if (status == 0 && block.GetDataLength() > 0 && !isClosed_) Read(block);
  CloseWhenDone();
}

void DataConnection::OnWrite(void*, SocketStatus status, IBuffer*, uint64_t bytes) {
  if (owner_) owner_->OnWritten(status, bytes);
}

void DataConnection::Finish() {
  owner_ = nullptr;
  if (GetSocket().Shutdown(SHUT_WR) != msg::IoPending) OnShutdown(0);
}

void DataConnection::OnShutdown(SocketStatus) {
  isShutDown_ = true;
  CloseWhenDone();
}

void DataConnection::CloseWhenDone() {
  if (isShutDown_ && !isReading_) Abort();
}

void DataConnection::Abort() {
  const auto self = VUnknownPointer<DataConnection>::Retain(this);
  owner_ = nullptr;
  if (!std::exchange(isClosed_, true)) CloseSockets();
}
