#include "server/tervoxd/scp/ScpSubsystem.h"

#include <algorithm>
#include <system_error>

#include "server/interfaces/LogTopics.h"
#include "server/interfaces/RunAs.h"
#include "server/interfaces/ServerMessages.h"
#include "server/interfaces/SessionLog.h"
#include "server/tervoxd/channels/InputWindow.h"
#include "server/tervoxd/channels/SubsystemRegistry.h"
#include "server/tervoxd/scp/ScpDownload.h"
#include "server/tervoxd/scp/ScpMessages.h"
#include "server/tervoxd/scp/ScpUpload.h"
#include "server/vfs/CompletionWaiter.h"

// ---- The beginning. ----

void RegisterScpCommand() {
  RegisterExecCommand("scp", [](SSH2::IPacketPump& pump, SSH2::IChannelProcessor& channel,
                                bool wantReply, const VUnicodeString& commandLine) {
    auto& session = dynamic_cast<IClientSession&>(*pump.GetSink());
    const auto subsystem = MakeObject<ScpSubsystem>(session, pump, channel);
    channel.SendSuccess(wantReply);
    subsystem->Start(commandLine);
    return VUnknownPointer<SSH2::IChannelSink>(subsystem);
  });
}

ScpSubsystem::ScpSubsystem(IClientSession& session, SSH2::IPacketPump& pump,
                           SSH2::IChannelProcessor& channel)
    : SubsystemSink(channel),
      session_(SessionPointer::Retain(&session)),
      pump_(pump),
      client_(session, channel, *this),
      files_(MakeObject<VirtualFileSystem>(session, VirtualFileSystem::Protocol::Scp)) {
  channel.SetSink(this);
}

ScpSubsystem::~ScpSubsystem() = default;

void ScpSubsystem::Start(const VUnicodeString& commandLine) {
  // Some clients send their first byte before they read. Without a window they would never get to
  // read a refusal.
  constexpr uint32_t kAnswersAhead = 64 * 1024;
  const uint32_t window = GetInputWindow(*session_->GetConfig());
  client_.WidenWindow(std::min(window, kAnswersAhead));
  if (!session_->HasRight(access_type::kScp)) {
    return client_.Fail(msg::ScpAccessDenied);
  }
  const auto command = ScpCommandLine::Parse(commandLine);
  if (!command) return client_.Fail(msg::ScpArgumentsInvalid);
  if (!SetUpRoots()) return;

  if (command->isUpload) {
    transfer_ = std::make_unique<ScpUpload>(client_, *files_, *command);
    client_.WidenWindow(window);
    pump_.Trace(SSH2::kLevelEvents,
                L"RECV mode active; sending initial success and waiting for control records.");
  } else {
    transfer_ = std::make_unique<ScpDownload>(client_, *files_, *command);
  }
  transfer_->Start();
}

bool ScpSubsystem::SetUpRoots() {
  try {
    const Impersonator attempt(*session_->GetUser());
  } catch (const std::system_error& error) {
    const Status cause(static_cast<uint32_t>(error.code().value()));
    client_.Fail(msg::ImpersonationFailed, cause);
    return false;
  }
  const Status status = WaitFor([&](auto done) {
    files_->SetupConfiguredRoots(
        [done](const Status&, const Status& forClient) { done(forClient); });
  });
  if (!status) client_.Fail(status.GetReport());
  return status.Succeeded();
}

// ---- The channel. ----

void ScpSubsystem::OnChannelReceive(SSHPacket::Bytes data, SSHPacket&) {
  const SSH2::OutputHold hold(pump_);
  if (transfer_ && !client_.IsEnding()) return transfer_->Receive(data);
  client_.ReopenWindow(data.size());
}

void ScpSubsystem::OnWindowAdjust() {
  const SSH2::OutputHold hold(pump_);
  client_.SendWaiting();
  if (transfer_) transfer_->Continue();
}

void ScpSubsystem::OnPacketSent(SSHPacket*, uint64_t size) {
  client_.OnPacketSent(size);
  if (transfer_) transfer_->Continue();
}

void ScpSubsystem::OnEof() {
  if (transfer_ && !client_.IsEnding()) transfer_->OnEof();
}

void ScpSubsystem::OnClose(const IReportMessageParams& reason) {
  client_.OnClose();
  if (transfer_) transfer_->Abandon();
  LogForSession(*session_, topic::kFiles, msg::ScpTerminated);
  SubsystemSink::OnClose(reason);
}
