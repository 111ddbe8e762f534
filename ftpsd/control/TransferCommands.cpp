// The commands that prepare a data connection, and those that use it.

#include <netinet/in.h>

#include "Library/VUtils/net/InternetAddress.h"
#include "ftpsd/control/FtpCommandProcessor.h"
#include "ftpsd/data/DirectoryListing.h"
#include "ftpsd/data/FileTransfers.h"
#include "ftpsd/protocol/DataAddress.h"
#include "ftpsd/protocol/FtpMessages.h"
#include "ftpsd/protocol/Words.h"
#include "server/vfs/FileCalls.h"

// The address families of the server, as RFC 2428 numbers them.
static const char* ListFamilies() {
  return IsIPv6Supported() ? "1,2" : "1";
}

// ---- Passive. ----

void FtpCommandProcessor::ProcessPasv() {
  connector_.Reset();
  if (isEpsvAll_) return Reply(msg::FtpPasvAfterEpsvAll);
  const AddressPointer listening = OpenPassiveListener(msg::FtpPasvFailed);
  if (!listening) return;
  const AddressPointer address = FindAnnouncedAddress(listening);
  if (address->GetFamily() != AF_INET) {
    connector_.Reset();
    return Reply(msg::FtpPasvOverIPv6);
  }
  const void* host = nullptr;
  int size = 0;
  address->GetRawAddress(&host, &size);
  VReportMessageParams reply(msg::FtpPassiveMode);
  for (const uint8_t byte : std::span(static_cast<const uint8_t*>(host), size)) {
    reply.With(std::to_string(byte));
  }
  const uint16_t port = listening->GetPort();
  SendReply(reply.With(std::to_string(port >> 8)).With(std::to_string(port & 0xFF)));
}

AddressPointer FtpCommandProcessor::FindAnnouncedAddress(const AddressPointer& listening) const {
  const auto config = GetServerConfig();
  const VUnicodeString text = config->FTPSAlternatePASVAddress;
  if (!config->FTPSUseAlternatePASVAddress || text.IsEmpty()) return listening;
  const AddressPointer address = CreateInternetAddressFromText(text.c_str(), listening->GetPort());
  if (address && address->GetFamily() == AF_INET) return address;
  Log(topic::kWarning, VReportMessageParams(address ? msg::FtpAlternateAddressNotIPv4
                                                    : msg::FtpAlternateAddressInvalid)
                           .With(text));
  return listening;
}

void FtpCommandProcessor::ProcessEpsv() {
  connector_.Reset();
  if (IsWord(argument_, "ALL")) {
    isEpsvAll_ = true;
    return Reply(msg::FtpEpsvAllOkay);
  }
  if (!argument_.IsEmpty()) {
    const bool wantsIPv6 = argument_ == "2" && IsIPv6Supported();
    if (!wantsIPv6 && argument_ != "1") return Reply(msg::FtpEpsvFamilyUnknown, ListFamilies());
    if (session_.GetServerAddress()->GetFamily() != (wantsIPv6 ? AF_INET6 : AF_INET)) {
      return Reply(msg::FtpEpsvFamilyDiffers);
    }
  }
  if (const AddressPointer listening = OpenPassiveListener(msg::FtpEpsvFailed)) {
    Reply(msg::FtpExtendedPassiveMode, std::to_string(listening->GetPort()));
  }
}

AddressPointer FtpCommandProcessor::OpenPassiveListener(uint32_t failureReply) {
  VReportMessageParams error;
  const AddressPointer listening = connector_.Listen(error);
  if (!listening) {
    LogCommandEvent(error);
    Reply(failureReply);
  }
  return listening;
}

// ---- Active. ----

void FtpCommandProcessor::ProcessPort() {
  connector_.Reset();
  const auto parsed = ParsePortArgument(argument_);
  const AddressPointer address = parsed ? parsed->Create() : AddressPointer();
  if (!address) return Reply(msg::FtpPortSyntaxInvalid);
  if (session_.GetServerAddress()->GetFamily() != AF_INET) return Reply(msg::FtpPortOverIPv6);
  SetActiveTarget(address, msg::FtpPortOkay);
}

void FtpCommandProcessor::ProcessEprt() {
  connector_.Reset();
  const auto parsed = ParseEprtArgument(argument_);
  if (!parsed) return Reply(msg::FtpEprtSyntaxInvalid);
  const AddressPointer address = parsed->Create();
  if (!address) return Reply(msg::FtpEprtFamilyUnknown, ListFamilies());
  if (address->GetFamily() != session_.GetServerAddress()->GetFamily()) {
    return Reply(msg::FtpEprtFamilyDiffers);
  }
  SetActiveTarget(address, msg::FtpEprtOkay);
}

// The server connects to the client's own host alone, and to none of its privileged ports: a
// service might trust connections that come from the server's address and port (RFC 2577).
void FtpCommandProcessor::SetActiveTarget(const AddressPointer& address, uint32_t reply) {
  const AddressPointer client = session_.GetClientAddress();
  if (!IsSameHost(*address, *client)) return Reply(msg::FtpDataAddressDiffers);
  if (address->GetPort() < IPPORT_RESERVED) return Reply(msg::FtpPortSyntaxInvalid);
  connector_.SetTarget(WithPort(*client, address->GetPort()));
  Reply(reply);
}

// ---- Transfers. ----

void FtpCommandProcessor::ProcessMlsd() {
  SSH2::SftpAttrib attributes;
  const Status status =
      file_calls::Stat(GetFiles(), argument_.IsEmpty() ? "." : argument_, attributes);
  if (!status) return ReplyFailure(status, msg::FtpMlsdFailed);
  if (attributes.type != SSH2::SftpFileType::Directory) return Reply(msg::FtpNotADirectory);
  RunTransferCommand(TransferKind::Mlsd);
}

static std::unique_ptr<Transfer> MakeTransfer(VirtualFileSystem& files,
                                              const TransferRequest& request,
                                              const ClientEncoding& encoding) {
  if (request.IsListing()) return std::make_unique<DirectoryListing>(files, request, encoding);
  if (request.IsUpload()) return std::make_unique<Upload>(files, request);
  return std::make_unique<Download>(files, request);
}

void FtpCommandProcessor::RunTransferCommand(TransferKind kind) {
  TransferRequest request{kind, argument_, /*offset=*/0, isText_, facts_};
  // REST holds for one upload or download, and is used up even if that is refused. Clients may list
  // a folder or prepare the connection in between. APPE has no offset: it always writes to the end.
  if (!request.IsListing()) {
    const uint64_t offset = std::exchange(restartOffset_, 0);
    if (kind != TransferKind::Appe) request.offset = offset;
  }
  if (const uint32_t refusal = connector_.GetRefusal()) return Reply(refusal);
  std::unique_ptr<Transfer> transfer = MakeTransfer(GetFiles(), request, encoding_);
  if (const Status opened = transfer->Open(); !opened) {
    LogCommandEvent(opened.GetReport());
    ReplyFailure(opened, msg::FtpFileUnavailable);
    // Some clients drop the control connection, too, if the data connection ends before the reply.
    return control_->AfterReplies([this] { connector_.Reset(); });
  }
  VReportMessageParams reply(connector_.IsReady() ? msg::FtpTransferStarting
                                                  : msg::FtpOpeningDataConnection);
  if (const auto size = transfer->GetSize()) {
    reply = VReportMessageParams(msg::FtpDownloadStarting).With(std::to_string(*size));
  }
  SendReply(reply, /*isOfTransfer=*/true);
  data_.Start(std::move(transfer));
}

void FtpCommandProcessor::StartDataTls(Channel& channel) {
  channel.StartTls(*settings_.certificate, settings_.GetDataTlsFlags(), control_->GetTlsSocket());
}

void FtpCommandProcessor::OnTransferEnded(const VReportMessageParams& reply) {
  // Clients use each TLS session ticket once, and get none on data connections. So each transfer's
  // last reply comes with a new ticket, for the next data connection.
  if (control_->IsProtected()) control_->GetTlsSocket()->SendSessionTicket();
  SendReply(reply, /*isOfTransfer=*/true);
  control_->Resume();  // which hands over the commands that have come meanwhile
}

// If there was a transfer, OnCommandDuringTransfer has aborted it.
void FtpCommandProcessor::ProcessAbor() {
  Reply(msg::FtpInterrupted);
}
