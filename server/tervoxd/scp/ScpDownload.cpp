#include "server/tervoxd/scp/ScpDownload.h"

#include <algorithm>
#include <cerrno>

#include "Library/VUtils/system/Paths.h"
#include "server/tervoxd/scp/ScpMatches.h"
#include "server/tervoxd/scp/ScpMessages.h"
#include "server/vfs/ClientNames.h"
#include "server/vfs/FileCalls.h"

using SSH2::SftpAttrib;

// ---- Steps. ----

// A client may send answers before they are due. They are kept. The client's window opens again
// only as they are used, so it can't fill the memory with them.
void ScpDownload::Receive(Bytes data) {
  answers_.append(data.begin(), data.end());
  Continue();
}

// Answers that the client has sent ahead still count.
void ScpDownload::OnEof() {
  hasEof_ = true;
  Continue();
}

// While MakeStep is sending, the transport may call OnPacketSent, which calls this function again.
// The loop that is running then goes on by itself: a second one would send in between.
void ScpDownload::Continue() {
  if (std::exchange(isMakingSteps_, true)) return;
  while (!client_.IsEnding() && MakeStep()) {
  }
  isMakingSteps_ = false;
}

// False if the next step has to wait: for the client's answer, or for room to send.
bool ScpDownload::MakeStep() {
  if (step_ == Step::SendData) return SendData();
  if (step_ != Step::ChooseItem) return TakeKeptAnswer();
  if (!client_.HasRoom() || files_.GetSession().IsEnding()) return false;
  if (directories_.empty()) {
    ChooseItem();
  } else {
    ChooseFromDirectory();
  }
  return true;
}

bool ScpDownload::TakeKeptAnswer() {
  if (answers_.empty()) {
    if (hasEof_) EndWithoutAnswer();
    return false;
  }
  const auto* const bytes = reinterpret_cast<const uint8_t*>(answers_.data());
  Bytes data(bytes, answers_.size());
  const Answer answer = TakeAnswer(data, item_ ? item_->path : VString());
  const size_t size = answers_.size() - data.size();
  answers_.erase(0, size);
  client_.ReopenWindow(size);
  if (answer == Answer::Incomplete) return hasEof_;  // after EOF, the next step ends the transfer

  if (answer == Answer::Refusal) {  // the client wants nothing more of this item
    CloseItem(msg::ScpFileClosedAbnormally);
    step_ = Step::ChooseItem;
  } else if (step_ == Step::AnswerToTimes) {
    Announce();
  } else if (step_ == Step::AnswerToItem && item_->file) {
    step_ = Step::SendData;
  } else {
    if (step_ == Step::AnswerToItem) directories_.push_back(std::move(*item_));
    CloseItem(0);
    step_ = Step::ChooseItem;
  }
  return true;
}

// libssh2 sends EOF in place of its last answer.
void ScpDownload::EndWithoutAnswer() {
  const bool isAllSent =
      step_ == Step::AnswerToEnd && !HasPathsLeft() && directories_.empty() && line_.empty();
  if (isAllSent) {
    CloseItem(0);
  } else {
    Abandon();
  }
  client_.End();
}

void ScpDownload::CloseItem(uint32_t reason) {
  if (item_ && item_->file) (void)item_->file->Close(reason);  // it was only read
  item_.reset();
}

void ScpDownload::Abandon() {
  client_.SetFailed();
  CloseItem(msg::ScpFileClosedAbnormally);
}

// ---- What is sent. ----

void ScpDownload::ExpandNextPath() {
  const ScpPath& path = command_.paths[nextPath_++];
  // Clients check the names that they are sent, and may end the transfer at a name whose case
  // differs from the pattern. So such names are sent only if no name matches exactly.
  matches_ = FindMatches(files_, path, Case::Matters);
  if (matches_.empty()) matches_ = FindMatches(files_, path, Case::IsIgnored);
  if (matches_.empty()) matches_ = {path.text};
  nextMatch_ = 0;
}

void ScpDownload::ChooseItem() {
  if (!HasPathsLeft()) return client_.End();
  if (nextMatch_ == matches_.size()) ExpandNextPath();
  VString path = matches_[nextMatch_++];
  path.TrimRight('/');  // clients may write «file/» even for a file
  if (path.IsEmpty()) path = "/";
  SftpAttrib attributes;
  const Status found = file_calls::Stat(files_, path, attributes);
  if (!found) return client_.Warn(msg::ScpNotTransmitted, path, found);
  Offer(path, std::move(attributes));
}

void ScpDownload::ChooseFromDirectory() {
  const Item& directory = directories_.back();
  if (const DirectoryEntry* const entry = directory.entries->Next()) {
    return OfferEntry(VCombinePath(directory.path, entry->name), entry->attributes);
  }
  const Status status = directory.entries->GetEndStatus();
  if (!status) client_.Warn(msg::ScpNotTransmitted, directory.path, status);
  directories_.pop_back();
  client_.Send("E\n");
  step_ = Step::AnswerToEnd;
}

// What a link leads to is sent under the link's name.
void ScpDownload::OfferEntry(const VString& path, SftpAttrib attributes) {
  if (attributes.type == SSH2::SftpFileType::SymbolicLink) {
    Status found = file_calls::Stat(files_, path, attributes);
    if (found && IsDirectory(attributes) && LeadsBack(path)) found = Status(ELOOP);
    if (!found) return client_.Warn(msg::ScpNotTransmitted, path, found);
  }
  Offer(path, std::move(attributes));
}

// Whether the link leads to a directory that is being sent, whose copy would then have no end.
bool ScpDownload::LeadsBack(const VString& link) const {
  const auto followLinks = [this](const VString& path) {
    VirtualFileSystem::RealPath at;
    return files_.VirtualToRealPath(path, at) ? file_calls::FindTarget(files_, at) : path;
  };
  const VString target = followLinks(link);
  return std::ranges::any_of(
      directories_, [&](const Item& directory) { return followLinks(directory.path) == target; });
}

void ScpDownload::Offer(const VString& path, SftpAttrib attributes) {
  using SSH2::SftpFileType;
  const bool isDirectory = attributes.type == SftpFileType::Directory;
  if (isDirectory && !command_.isRecursive) return client_.Warn(msg::ScpDirectorySkipped, path);
  if (!isDirectory && attributes.type != SftpFileType::Regular) {
    return client_.Warn(msg::ScpSpecialFileSkipped, path);
  }

  Item item{.path = path};
  VString name;
  VSplitPath(path, name);
  if (name == "." || name == "..") {  // which clients refuse
    VString absolute = path;
    if (files_.MakeAbsoluteClientPath(absolute)) VSplitPath(absolute, name);
  }
  item.announcement.name = std::string_view(PathToClient(name));
  // To the client, what follows a line feed in the name would be a record of its own.
  if (item.announcement.name.find('\n') != std::string::npos) {
    return client_.Warn(msg::ScpNameSkipped, path);
  }

  const Status opened = isDirectory ? OpenDirectory(item) : Open(item, attributes);
  if (!opened) return client_.Warn(msg::ScpNotTransmitted, path, opened);
  const bool hasMode = attributes.Has(SSH2::sftp_attr::kPermissions);
  const uint32_t usualMode = isDirectory ? 0777 : 0666;
  const uint32_t keptBits = isDirectory ? ALLPERMS : ACCESSPERMS;
  item.announcement.mode = hasMode ? attributes.permissions & keptBits : usualMode;
  if (!isDirectory) item.announcement.size = attributes.size;
  item_ = std::move(item);

  if (!command_.preserves) return Announce();
  client_.Send(FormatScpTimes({attributes.modifyTime.seconds, attributes.accessTime.seconds}));
  step_ = Step::AnswerToTimes;
}

Status ScpDownload::OpenDirectory(Item& item) {
  VUnknownPointer<IDirectoryHandle> directory;
  const Status status = file_calls::OpenDirectory(files_, item.path, directory);
  if (status) item.entries = std::make_unique<DirectoryReader>(files_, directory);
  return status;
}

// Takes the size from the open file: the one in the directory's listing may be out of date.
Status ScpDownload::Open(Item& item, SftpAttrib& attributes) {
  const Status opened = OpenFile(item.path, OpenRequest(), item.file);
  if (!opened) return opened;
  const Status status = file_calls::Stat(*item.file, attributes);
  if (!status) (void)item.file->Close(msg::ScpFileClosedAbnormally);
  return status;
}

void ScpDownload::Announce() {
  client_.Send(FormatScpItem(item_->file ? 'C' : 'D', item_->announcement));
  step_ = Step::AnswerToItem;
}

// ---- Files. ----

bool ScpDownload::SendData() {
  const uint64_t left = item_->announcement.size - item_->sent;
  if (left == 0) {
    step_ = Step::AnswerToEnd;
    if (item_->status) {
      client_.SendOk();
    } else {
      client_.Warn(msg::ScpNotTransmitted, item_->path, item_->status);
    }
    return true;
  }
  auto size = static_cast<uint32_t>(std::min<uint64_t>(left, UINT32_MAX));
  const SSH2::SSHPacketPointer packet = client_.CreateDataPacket(&size);
  if (!packet) return false;
  packet->PutUInt32(size);
  Read(packet, {packet->PutRoom(size), size});
  item_->sent += size;
  client_.SendPacket(packet);
  return true;
}

// Reads the next part of the file into `room`, which lies in the packet. Where reading fails, zeros
// fill it.
void ScpDownload::Read(const SSH2::SSHPacketPointer& packet, std::span<uint8_t> room) {
  uint64_t offset = item_->sent;
  while (!room.empty() && item_->status) {
    size_t count = 0;
    item_->status = file_calls::Read(*item_->file, room, *packet, offset,
                                     IFileHandle::Counting::Transfer, count);
    room = room.subspan(count);
    offset += count;
  }
  std::ranges::fill(room, 0);
}
