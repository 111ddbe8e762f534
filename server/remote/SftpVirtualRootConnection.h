#pragma once

#include "server/remote/LinkCheck.h"
#include "server/remote/RemoteLogin.h"
#include "server/remote/RemoteOutage.h"
#include "server/remote/RemoteTraffic.h"
#include "server/vfs/Ticker.h"
#include "server/vfs/VirtualDirectory.h"
#include "ssh/sftp/client/SftpChannel.h"

namespace Interface {
class SftpVirtualRootConnection : public IVirtualRootBackEnd,
                                  public IRemoteLoginSink,
                                  public SSH2::ISftpChannelSink {};
}  // namespace Interface

// The back end of a root that lies on another SFTP server. It connects at the first request, and
// again at the first request after a failure; requests wait for the connection in their order. If
// the server doesn't answer for a minute, the connection is closed and all requests fail; an ending
// session waits a few seconds only, and doesn't connect again. An idle connection is probed twice a
// minute. After a refused log-in, no session repeats it for some minutes.
//
// Completions run from the queue of the remote roots' event loop.
class SftpVirtualRootConnection final : public VUnknown<Interface::SftpVirtualRootConnection> {
 public:
  // `files` must call Disconnect before it is destroyed.
  SftpVirtualRootConnection(VirtualFileSystem& files, const VirtualDirectory& root,
                            const VUnicodeString& product);
  ~SftpVirtualRootConnection() override;

  void Disconnect() override;
  bool IsKnownToBeAway() const override { return outage_.Get() != RemoteOutage::Kind::None; }

  void CreateFile(const VString& path, OpenRequest request,
                  Completion<VUnknownPointer<IFileHandle>> done) override;
  void MakeDirectoryHandle(const VString& path,
                           Completion<VUnknownPointer<IDirectoryHandle>> done) override;

  void Stat(const VString& path, uint32_t attributes, AttribCompletion done) override;
  void LStat(const VString& path, uint32_t attributes, AttribCompletion done) override;
  void SetStat(const VString& path, const SSH2::SftpAttrib& attributes,
               StatusCompletion done) override;
  void ReadLink(const VString& path, PathCompletion done) override;
  void Realpath(const VString& path, Completion<Canonical> done) override;
  void GetSpaceAvailable(const VString& path, Completion<SSH2::vfstat> done) override;

  void CreateDirectory(const VString& path, const SSH2::SftpAttrib& attributes,
                       StatusCompletion done) override;
  void DeleteDirectory(const VString& path, StatusCompletion done) override;
  void DeleteFile(const VString& path, StatusCompletion done) override;
  void Rename(const VString& from, const VString& to, uint32_t flags,
              StatusCompletion done) override;
  void CreateLink(const VString& link, const VString& target, bool symbolic,
                  StatusCompletion done) override;

 private:
  using Self = VUnknownPointer<SftpVirtualRootConnection>;

  // Idle: not connected.
  enum class RemoteRootState { Idle, Connecting, OpeningFileSystem, Ready, FileSystemClosed };
  // Called once: with success when the channel is ready, or with the reason why it won't be.
  using QueuedRequest = std::function<void(const Status&)>;

  // IRemoteLoginSink
  void OnLoggedIn() override;
  void OnTransportClosed(const VReportMessageParams& reason) override;
  // ISftpChannelSink
  void OnReady() override;
  void OnIdleEnded() override { ticker_->SetInterval(1); }
  void OnChannelClosed(const VReportMessageParams& error) override;

  void WhenReady(QueuedRequest request);
  // Waits until the channel is ready, checks the path with CheckLinks, and calls `send` with the
  // path to use on the server and with the completion. If one of these steps fails, `done` is told.
  template <class... Values, class Send>
  void Submit(const VString& path, FinalLink finalLink,
              std::function<void(const Status&, Values...)> done, Send send);
  template <class... Values, class Send>
  void Locate(VString path, FinalLink finalLink, std::function<void(const Status&, Values...)> done,
              Send send);  // like Submit, when the channel is ready
  // `there` is a path on the server, as Submit gives it to `send`.
  Status CheckNameForWriting(const VString& there) const;
  bool IsSharedRoot(const VString& there) const;
  FinalLink GetRuleForNewName() const;
  void CompleteQueued(const Status& status);
  void StartTransport();
  // If several roots have the same log-in, only one of them tries it first. If it fails, all fail,
  // and the server counts only one failure.
  bool IsSameLoginUnderWay() const;
  void OnLoginTried(const Status& outcome);
  void StartFileSystem();
  void SetSilent(bool isSilent);
  void OnTick();
  void Drop(const VReportMessageParams& reason);

  VirtualFileSystem* files_;  // null after Disconnect
  const VirtualRoot::Remote settings_;
  const VString directory_;  // the directory in settings_, expanded for this user
  // Where the directory's links lead, as the first CheckLinks has found.
  const std::shared_ptr<VString> knownRoot_ = std::make_shared<VString>();
  const VUnicodeString product_;
  RemoteRootLog log_;
  const RemoteOutage outage_;
  bool isSilent_ = false;  // what the other sessions were told by `outage_`
  RemoteRootState state_ = RemoteRootState::Idle;
  std::vector<QueuedRequest> queue_;
  VUnknownPointer<RemoteLogin> login_;
  SSH2::SftpChannelPointer channel_;
  const RemoteTrafficPointer traffic_ = std::make_shared<RemoteTraffic>();
  const VUnknownPointer<Ticker> ticker_ = MakeObject<Ticker>([this] { OnTick(); });
  int secondsWaited_ = 0;
  uint64_t repliesSeen_ = 0;  // at the last tick
};
