// Connecting, and losing the connection.

#include "server/remote/SftpVirtualRootConnection.h"

#include <algorithm>
#include <cerrno>

#include "Library/VUtils/loop/VSelector.h"
#include "server/interfaces/LogTopics.h"
#include "server/remote/RemoteAnswers.h"
#include "server/remote/RemoteMessages.h"
#include "server/vfs/CompletionWaiter.h"
#include "server/vfs/VirtualFileSystem.h"
#include "ssh/client/ClientMessages.h"
#include "ssh/packet/SshMessages.h"
#include "ssh/sftp/client/SftpClientMessages.h"

static std::vector<SftpVirtualRootConnection*>& GetConnections() {
  static std::vector<SftpVirtualRootConnection*> connections;
  return connections;
}

SftpVirtualRootConnection::SftpVirtualRootConnection(VirtualFileSystem& files,
                                                     const VirtualDirectory& root,
                                                     const VUnicodeString& product)
    : files_(&files),
      settings_(root.remote),
      directory_(root.directory),
      product_(product),
      log_(files.GetSession(), root),
      outage_(root.remote) {
  GetConnections().push_back(this);
}

SftpVirtualRootConnection::~SftpVirtualRootConnection() {
  std::erase(GetConnections(), this);
}

// ---- The queue. ----

void SftpVirtualRootConnection::WhenReady(QueuedRequest request) {
  if (!files_) return request(Status(msg::SftpChannelClosed));
  if (state_ == RemoteRootState::Ready) {
    traffic_->Flush();
    return request({});
  }
  // An ending session doesn't connect again: if it still walks through a tree, it would wait for a
  // dead server at each file.
  if (files_->GetSession().IsEnding()) return request(Status(ECANCELED));
  if (state_ == RemoteRootState::Idle && outage_.Get() == RemoteOutage::Kind::Refusal) {
    return request(Status(msg::RemoteServerAway));
  }
  queue_.push_back(std::move(request));
  if (state_ == RemoteRootState::Idle) {
    if (!IsSameLoginUnderWay()) StartTransport();
  } else if (state_ == RemoteRootState::FileSystemClosed) {
    StartFileSystem();
  }
}

void SftpVirtualRootConnection::CompleteQueued(const Status& status) {
  for (const QueuedRequest& request : std::exchange(queue_, {})) request(status);
}

// Whether the server has refused the log-in. Some servers end the connection after the first wrong
// password.
static bool IsRefusal(const VReportMessageParams& reason) {
  constexpr uint32_t kRefusals[] = {msg::NoLoginMethodLeft, msg::DisconnectNoMoreAuthMethods,
                                    msg::DisconnectIllegalUserName};
  return std::ranges::find(kRefusals, reason.GetMessageId()) != std::end(kRefusals);
}

static Status ToFailure(const VReportMessageParams& reason) {
  if (IsRefusal(reason)) return Status(msg::RemoteServerAway);
  return reason == 0 ? Status(msg::SftpChannelClosed) : ToStatus(reason);
}

// ---- Connecting. ----

void SftpVirtualRootConnection::StartTransport() {
  log_.OpenOwnFiles();
  log_.Log(topic::kFiles, msg::RemoteTransportStarting);
  state_ = RemoteRootState::Connecting;
  secondsWaited_ = 0;
  if (!ticker_->Start()) return OnTransportClosed(Status::FromSystemResult(false).GetReport());
  const auto login =
      MakeObject<RemoteLogin>(*this, settings_, files_->GetSession().GetConfig(), log_);
  login_ = login;
  login->Connect(product_);
}

void SftpVirtualRootConnection::OnLoggedIn() {
  log_.Log(topic::kFiles, msg::RemoteTransportConnected);
  StartFileSystem();
  OnLoginTried({});
}

bool SftpVirtualRootConnection::IsSameLoginUnderWay() const {
  return std::ranges::any_of(GetConnections(), [this](const auto* other) {
    return other->state_ == RemoteRootState::Connecting && other->outage_.HasSameLogin(outage_);
  });
}

void SftpVirtualRootConnection::OnLoginTried(const Status& outcome) {
  std::vector<Self> waiting;
  for (auto* const other : GetConnections()) {
    const bool isWaiting = other->state_ == RemoteRootState::Idle && !other->queue_.empty();
    if (isWaiting && other->outage_.HasSameLogin(outage_)) waiting.push_back(Self::Retain(other));
  }
  for (const Self& other : waiting) {
    if (outcome) {
      other->StartTransport();
    } else {
      other->CompleteQueued(outcome);
    }
  }
}

void SftpVirtualRootConnection::StartFileSystem() {
  constexpr uint32_t kOldestVersion = 3;
  log_.Log(topic::kFiles, msg::RemoteFilesStarting);
  state_ = RemoteRootState::OpeningFileSystem;
  ticker_->SetInterval(1);
  SSH2::SftpChannelOptions options;
  options.window = 2 * RemoteTraffic::kMostReadAhead;  // more than is ever requested at a time
  options.tracesLookUps = false;                       // the checks of links would fill the log
  if (files_->GetProtocol() == VirtualFileSystem::Protocol::Sftp) {
    // With the SFTP version that the client speaks, nothing is lost in translation.
    options.requestedVersion =
        VString(std::to_string(std::max(files_->GetAttributeVersion(), kOldestVersion)));
  }
  channel_ =
      MakeObject<SSH2::SftpChannel>(login_->GetPacketPump(), GetRemoteLoop(), *this, options);
  repliesSeen_ = 0;
  channel_->Start();
}

void SftpVirtualRootConnection::OnReady() {
  log_.Log(topic::kFiles, msg::RemoteFilesStarted);
  state_ = RemoteRootState::Ready;
  secondsWaited_ = 0;
  outage_.Set(RemoteOutage::Kind::None);
  isSilent_ = false;
  CompleteQueued({});
}

// ---- Losing the connection. ----

void SftpVirtualRootConnection::SetSilent(bool isSilent) {
  if (std::exchange(isSilent_, isSilent) == isSilent) return;
  outage_.Set(isSilent ? RemoteOutage::Kind::Silent : RemoteOutage::Kind::None);
}

// Only answers count as signs of life: a server whose disk hangs still sends keep-alives.
void SftpVirtualRootConnection::OnTick() {
  constexpr int kSecondsUntilSilent = 2;  // then listings no longer wait for the server
  constexpr int kPatienceInSeconds = 60, kPatienceAtTheEnd = 5, kSecondsBetweenProbes = 30;
  const auto self = Self::Retain(this);
  const bool isReady = state_ == RemoteRootState::Ready;
  const uint64_t replies = isReady ? channel_->GetReplyCount() : 0;
  const bool hasHeard = std::exchange(repliesSeen_, replies) != replies;
  const bool isIdle = isReady && !channel_->HasOutstandingRequests();
  const bool isWaiting = state_ != RemoteRootState::FileSystemClosed && !isIdle && !hasHeard;
  secondsWaited_ = isWaiting ? secondsWaited_ + 1 : 0;
  SetSilent(secondsWaited_ >= kSecondsUntilSilent);
  const int patience = files_->GetSession().IsEnding() ? kPatienceAtTheEnd : kPatienceInSeconds;
  if (secondsWaited_ >= patience) return OnTransportClosed(VReportMessageParams(ETIMEDOUT));
  if (!isIdle) return;
  // An idle session wakes only for the next probe.
  if (hasHeard) return ticker_->SetInterval(kSecondsBetweenProbes);
  // The probe also keeps firewalls from forgetting an idle connection.
  channel_->ResolveLinks(".", [](const auto&, const auto&) {});
}

void SftpVirtualRootConnection::OnChannelClosed(const VReportMessageParams& error) {
  if (!channel_) return;  // Drop has closed it
  channel_.Release();
  state_ = RemoteRootState::FileSystemClosed;
  log_.Log(topic::kFiles, error == 0 ? msg::RemoteFilesClosed : msg::RemoteFilesFailed,
           error.GetSingleLineTextTrimmed());
  CompleteQueued(ToFailure(error));
}

void SftpVirtualRootConnection::OnTransportClosed(const VReportMessageParams& reason) {
  log_.Log(topic::kFiles, reason == 0 ? msg::RemoteTransportClosed : msg::RemoteTransportFailed,
           reason.GetSingleLineTextTrimmed());
  if (IsRefusal(reason)) {
    outage_.Set(RemoteOutage::Kind::Refusal);
    log_.Log(topic::kError, msg::RemoteLoginRefused, settings_.username.c_str());
  }
  Drop(reason);
}

void SftpVirtualRootConnection::Disconnect() {
  files_ = nullptr;
  Drop(VReportMessageParams());
}

void SftpVirtualRootConnection::Drop(const VReportMessageParams& reason) {
  const auto self = Self::Retain(this);
  const Status failure = ToFailure(reason);
  const RemoteRootState last = std::exchange(state_, RemoteRootState::Idle);
  ticker_->Stop();
  // A request that has been reported as failed must not reach the server later: it could change
  // what has been stored since.
  const bool isGivenUp = channel_ && channel_->HasOutstandingRequests();
  if (const auto channel = std::move(channel_)) channel->Close();
  if (const auto login = std::move(login_)) login->Close(/*discardsRest=*/isGivenUp);
  CompleteQueued(failure);
  // Disconnect ends this root's attempt without an outcome: the others still have to try the
  // log-in.
  if (last == RemoteRootState::Connecting) OnLoginTried(files_ ? failure : Status());
}
