#include "server/tervoxd/channels/ProgramRelay.h"

#include <fcntl.h>
#include <sys/ioctl.h>
#include <unistd.h>

#include <algorithm>

#include "Library/VUtils/loop/ProcessLoop.h"
#include "Library/VUtils/system/Retry.h"
#include "server/interfaces/SessionLog.h"
#include "server/tervoxd/channels/ChannelMessages.h"
#include "server/tervoxd/channels/InputWindow.h"

static constexpr size_t kMostUnsent = 256 * 1024;
// The memory that a message takes beside its data. Many programs write a few bytes at a time.
static constexpr size_t kMessageSize = 256;
static constexpr size_t kReadSize = 64 * 1024;  // more than a terminal holds
static constexpr int kPipeSize = 1 << 20;  // so that program and session seldom wait for each other

ProgramRelay::ProgramRelay(IClientSession& session, SSH2::IPacketPump& pump,
                           SSH2::IChannel& channel, const ProcessPipes& streams)
    : session_(SessionPointer::Retain(&session)),
      pump_(pump),
      channel_(VUnknownPointer<SSH2::IChannel>::Retain(&channel)),
      streams_(streams),
      window_(GetInputWindow(*session.GetConfig())) {
  for (const int stream : {streams_.input, streams_.output, streams_.error}) {
    if (stream == -1) continue;
    GetSelector()->Register(stream, this);
    GetSelector()->SetWriteInterest(stream, false);
    GetSelector()->SetReadInterest(stream, stream != streams_.input || HasTerminal());
    fcntl(stream, F_SETPIPE_SZ, kPipeSize);  // has no effect on a terminal
  }
  channel_->AdjustWindow(window_);
}

void ProgramRelay::CloseStream(int stream) {
  GetSelector()->Unregister(stream);
  close(stream);
  for (int* const end : {&streams_.input, &streams_.output, &streams_.error}) {
    if (*end == stream) *end = -1;
  }
}

void ProgramRelay::LogFailure(const wchar_t* label) const {
  const ErrorText cause{errno};
  LogForSession(*session_, topic::kConnection, msg::ProgramStreamFailed, label, cause);
}

// ---- Input. ----

void ProgramRelay::TakeInput(Bytes data) {
  size_t gone = 0;
  if (streams_.input == -1) {
    gone = data.size();  // no program reads it
  } else if (waiting_.empty()) {
    gone = Write(data, L"SessionChannelUnix::OnChannelReceive");
  }
  ReopenWindow(gone);
  if (gone == data.size()) return;
  waiting_.insert(waiting_.end(), data.begin() + static_cast<ptrdiff_t>(gone), data.end());
  GetSelector()->SetWriteInterest(streams_.input, true);
}

// The number of bytes that were written, or dropped because the program no longer reads.
size_t ProgramRelay::Write(Bytes data, const wchar_t* label) {
  const ssize_t count =
      RetryInterrupted([&] { return write(streams_.input, data.data(), data.size()); });
  if (count >= 0) return static_cast<size_t>(count);
  if (errno == EAGAIN) return 0;
  LogFailure(label);
  if (!HasTerminal()) CloseStream(streams_.input);
  return data.size();
}

void ProgramRelay::OnCanWrite(int stream) {
  const size_t gone = Write(Bytes(waiting_).subspan(written_), L"SessionChannelUnix::OnCanWrite");
  ReopenWindow(gone);
  written_ += gone;
  if (written_ < waiting_.size() / 2) return;
  waiting_.erase(waiting_.begin(), waiting_.begin() + static_cast<ptrdiff_t>(written_));
  written_ = 0;
  if (!waiting_.empty()) return;
  waiting_.shrink_to_fit();
  GetSelector()->SetWriteInterest(stream, false);
  if (hasEof_) EndInput();
}

void ProgramRelay::ReopenWindow(size_t size) {
  consumed_.Add(size);
  consumed_.EnlargeWindowIfDue(channel_.Get(), window_);
}

void ProgramRelay::EndInput() {
  if (streams_.input == -1 || HasTerminal()) return;
  hasEof_ = true;
  if (waiting_.empty()) CloseStream(streams_.input);
}

// ---- Output. ----

// How much output can be sent now. If that is more than one message, only whole messages count.
size_t ProgramRelay::GetReadSize() const {
  if (!channel_ || !kept_.empty() || unsent_ >= kMostUnsent) return 0;
  const size_t message = channel_->GetRemoteMaxData();
  const size_t size = std::min<size_t>(channel_->GetRemoteWindow(), kReadSize);
  return size > message ? size - size % message : size;
}

static bool HasData(int stream) {
  int size = 0;
  return ioctl(stream, FIONREAD, &size) == 0 && size > 0;
}

void ProgramRelay::OnCanRead(int stream) {
  const size_t size = GetReadSize();
  // Without room in the window, data must wait; the end of the output needs no room, and a client
  // that waits for it may never open the window again.
  if (size == 0 && HasData(stream)) return GetSelector()->SetReadInterest(stream, false);

  uint8_t buffer[kReadSize];
  const ssize_t count = RetryInterrupted([&] { return read(stream, buffer, size); });
  if (count > 0) {
    const uint32_t type = stream == streams_.error ? SSH2::kExtendedDataStderr : 0;
    return Send(type, {buffer, static_cast<size_t>(count)});
  }
  if (count == -1 && errno == EAGAIN) return;
  if (count == -1 && errno != EIO) LogFailure(L"SessionChannelUnix::OnCanRead");
  // The terminal stays open: «login», for one, hangs it up and then opens it again.
  if (HasTerminal()) return GetSelector()->SetReadInterest(stream, false);
  CloseStream(stream);
  FinishIfDone();
}

void ProgramRelay::Send(uint32_t type, Bytes data) {
  const SSH2::OutputHold hold(pump_);
  while (!data.empty()) {
    auto size = static_cast<uint32_t>(data.size());
    const SSH2::SSHPacketPointer packet = channel_->CreateDataPacket(&size, type);
    if (!packet) return;  // the channel is closing
    packet->PutString(data.first(size));
    packet->SetSender(this, size);
    unsent_ += kMessageSize + size;
    channel_->SendPacket(packet);
    data = data.subspan(size);
  }
}

void ProgramRelay::OnPacketSent(SSH2::SSHPacket*, uint64_t size) {
  unsent_ -= kMessageSize + size;
  ResumeOutput();
}

void ProgramRelay::SendText(Bytes text) {
  kept_.insert(kept_.end(), text.begin(), text.end());
  SendKept();
}

void ProgramRelay::SendKept() {
  if (channel_) kept_.erase(kept_.begin(), kept_.begin() + channel_->SendData(kept_));
}

void ProgramRelay::OnWindowAdjust() {
  SendKept();
  ResumeOutput();
  FinishIfDone();
}

void ProgramRelay::ResumeOutput() {
  if (GetReadSize() == 0) return;
  for (const int stream : {streams_.output, streams_.error}) {
    GetSelector()->SetReadInterest(stream, true);
  }
}

// ---- The end. ----

void ProgramRelay::OnProgramExit(std::function<void()> onFinished) {
  onFinished_ = std::move(onFinished);
  if (HasTerminal()) EmptyTerminal();
  FinishIfDone();
}

// Stops after one block: background programs may still have the terminal open and go on writing.
void ProgramRelay::EmptyTerminal() {
  uint8_t rest[kReadSize];
  size_t size = 0;
  while (size < kReadSize) {
    const ssize_t count =
        RetryInterrupted([&] { return read(streams_.output, rest + size, kReadSize - size); });
    if (count <= 0) break;
    size += static_cast<size_t>(count);
  }
  CloseStream(streams_.output);
  SendText({rest, size});
}

// The client is told at once that the output has ended: the program itself may run on.
void ProgramRelay::FinishIfDone() {
  if (streams_.output != -1 || streams_.error != -1 || !kept_.empty()) return;
  if (channel_) channel_->SendEof();
  if (onFinished_) std::exchange(onFinished_, {})();
}

void ProgramRelay::Close() {
  channel_.Release();
  kept_.clear();
  onFinished_ = {};
  for (const int stream : {streams_.output, streams_.error}) {
    if (stream != -1) CloseStream(stream);
  }
  EndInput();
}
