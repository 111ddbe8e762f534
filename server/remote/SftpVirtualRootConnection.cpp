// Connecting, and losing the connection.

#include "server/remote/SftpVirtualRootConnection.h"

#include <cerrno>

#include "Library/VUtils/loop/VSelector.h"
#include "server/interfaces/LogTopics.h"
#include "server/remote/RemoteMessages.h"
#include "server/vfs/CompletionWaiter.h"
#include "server/vfs/VirtualFileSystem.h"
#include "ssh/sftp/client/SftpClientMessages.h"

using Self = VUnknownPointer<SftpVirtualRootConnection>;

SftpVirtualRootConnection::SftpVirtualRootConnection(VirtualFileSystem& files,
                                                     const VirtualDirectory& root,
                                                     const VUnicodeString& product)
    : files_(&files),
      settings_(root.remote),
      directory_(root.directory),
      product_(product),
      log_(files.GetSession(), root) {}

// ---- The queue. ----

void SftpVirtualRootConnection::Submit(QueuedRequest request) {
  if (!files_) return request(Status(msg::SftpChannelClosed));
  if (state_ == RemoteRootState::Ready) {
    traffic_->Flush();
    return request({});
  }
  // Whoever walks a tree would wait anew for each of its files.
  if (files_->GetSession().IsEnding()) return request(Status(ECANCELED));
  queue_.push_back(std::move(request));
  if (state_ == RemoteRootState::Idle) {
    StartTransport();
  } else if (state_ == RemoteRootState::FileSystemClosed) {
    StartFileSystem();
  }
}

void SftpVirtualRootConnection::CompleteQueued(const Status& status) {
  for (const QueuedRequest& request : std::exchange(queue_, {})) request(status);
}

static Status ToFailure(const VReportMessageParams& reason) {
  return reason == 0 ? Status(msg::SftpChannelClosed) : Status(reason);
}

// ---- Connecting. ----

void SftpVirtualRootConnection::StartTransport() {
  log_.OpenOwnFiles();
  log_.Log(topic::kSftp, msg::RemoteTransportStarting);
  state_ = RemoteRootState::Connecting;
  secondsWaited_ = 0;
  if (!ticker_->Start()) return OnTransportClosed(Status::FromSystemResult(false).GetReport());
  const auto login =
      MakeObject<RemoteLogin>(*this, settings_, files_->GetSession().GetConfig(), log_);
  login_ = login;
  login->Connect(product_);
}

void SftpVirtualRootConnection::OnLoggedIn() {
  log_.Log(topic::kSftp, msg::RemoteTransportConnected);
  StartFileSystem();
}

void SftpVirtualRootConnection::StartFileSystem() {
  constexpr uint32_t kOldestVersion = 3;
  log_.Log(topic::kSftp, msg::RemoteFilesStarting);
  state_ = RemoteRootState::OpeningFileSystem;
  // In an SFTP client's own version nothing is lost in translation.
  SSH2::SftpChannelOptions options;
  if (files_->GetProtocol() == VirtualFileSystem::Protocol::Sftp) {
    options.requestedVersion =
        VString(std::to_string(std::max(files_->GetAttributeVersion(), kOldestVersion)));
  }
  channel_ =
      MakeObject<SSH2::SftpChannel>(login_->GetPacketPump(), GetRemoteLoop(), *this, options);
  repliesSeen_ = 0;
  channel_->Start();
}

void SftpVirtualRootConnection::OnReady() {
  log_.Log(topic::kSftp, msg::RemoteFilesStarted);
  state_ = RemoteRootState::Ready;
  secondsWaited_ = 0;
  CompleteQueued({});
}

// ---- Losing it. ----

// Only answers count as signs of life: a server whose disk hangs still sends keep-alives.
void SftpVirtualRootConnection::OnTick() {
  constexpr int kPatienceInSeconds = 60, kPatienceAtTheEnd = 5;
  const auto self = Self::Retain(this);
  bool isWaiting = state_ != RemoteRootState::FileSystemClosed;
  if (state_ == RemoteRootState::Ready) {
    const uint64_t replies = channel_->GetReplyCount();
    isWaiting =
        std::exchange(repliesSeen_, replies) == replies && channel_->HasOutstandingRequests();
  }
  secondsWaited_ = isWaiting ? secondsWaited_ + 1 : 0;
  const int patience = files_->GetSession().IsEnding() ? kPatienceAtTheEnd : kPatienceInSeconds;
  if (secondsWaited_ >= patience) OnTransportClosed(VReportMessageParams(ETIMEDOUT));
}

void SftpVirtualRootConnection::OnChannelClosed(const VReportMessageParams& error) {
  if (!channel_) return;  // dropped on purpose
  channel_.Release();
  state_ = RemoteRootState::FileSystemClosed;
  log_.Log(topic::kSftp, error == 0 ? msg::RemoteFilesClosed : msg::RemoteFilesFailed,
           error.GetSingleLineTextTrimmed());
  CompleteQueued(ToFailure(error));
}

void SftpVirtualRootConnection::OnTransportClosed(const VReportMessageParams& reason) {
  log_.Log(topic::kSftp, reason == 0 ? msg::RemoteTransportClosed : msg::RemoteTransportFailed,
           reason.GetSingleLineTextTrimmed());
  Drop(reason);
}

void SftpVirtualRootConnection::Disconnect() {
  files_ = nullptr;
  Drop(VReportMessageParams());
}

void SftpVirtualRootConnection::Drop(const VReportMessageParams& reason) {
  const auto self = Self::Retain(this);
  const Status failure = ToFailure(reason);
  state_ = RemoteRootState::Idle;
  ticker_->Stop();
  if (const auto channel = std::move(channel_)) channel->Close();
  if (const auto login = std::move(login_)) login->Close();
  CompleteQueued(failure);
}
