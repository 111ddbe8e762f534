#include "server/remote/LinkRequest.h"

#include <utility>

#include "Library/VUtils/loop/VSelector.h"
#include "server/remote/RemoteAnswers.h"
#include "server/vfs/CompletionWaiter.h"
#include "ssh/sftp/SftpMessages.h"
#include "ssh/sftp/client/SftpClientMessages.h"

LinkRequest::LinkRequest(const VString& link, const VString& target, bool symbolic,
                         StatusCompletion done)
    : link_(link), target_(target), symbolic_(symbolic), done_(std::move(done)) {}

void LinkRequest::Send(SSH2::IPacketPump& pump) {
  SSH2::SftpChannelOptions options;
  options.requestedVersion = "6";
  options.sendsOwnRequests = false;
  channel_ = MakeObject<SSH2::SftpChannel>(pump, GetRemoteLoop(), *this, options);
  channel_->Start();
}

void LinkRequest::OnReady() {
  if (!channel_->CanCreateLink(symbolic_)) return Finish(Status(msg::SftpOperationUnsupported));
  if (!ToServerPath(*channel_, link_) || !ToServerPath(*channel_, target_)) {
    return Finish(Status::FromSystemResult(false));
  }
  channel_->CreateLink(link_, target_, symbolic_,
                       [self = VUnknownPointer<LinkRequest>::Retain(this)](
                           const SSH2::SftpReport& report) { self->Finish(ToStatus(report)); });
}

void LinkRequest::OnChannelClosed(const VReportMessageParams& error) {
  channel_.Release();
  Finish(error == 0 ? Status(msg::SftpChannelClosed) : ToStatus(error));
}

void LinkRequest::Finish(const Status& status) {
  if (const StatusCompletion done = std::exchange(done_, {})) done(status);
  if (const auto channel = std::move(channel_)) channel->Close();
}
