#include "server/tervoxd/scp/ScpUpload.h"

#include <sys/stat.h>

#include <algorithm>

#include "Library/VUtils/system/Paths.h"
#include "server/tervoxd/scp/ScpMatches.h"
#include "server/tervoxd/scp/ScpMessages.h"
#include "server/vfs/ClientNames.h"
#include "server/vfs/FileCalls.h"

using SSH2::SftpAttrib;

ScpUpload::ScpUpload(ScpClient& client, VirtualFileSystem& files, const ScpCommandLine& command)
    : ScpTransfer(client, files), command_(command), target_(command.paths[0].text) {}

void ScpUpload::Start() {
  SftpAttrib attributes;
  Status found = file_calls::Stat(files_, target_, attributes);
  if (!found) {
    const std::vector<VString> matches = FindMatches(files_, command_.paths[0], Case::Matters);
    if (matches.size() > 1) return client_.Fail(msg::ScpArgumentsInvalid);
    if (matches.size() == 1) found = file_calls::Stat(files_, target_ = matches[0], attributes);
  }
  isDirectory_ = found && !IsDirectory(attributes) ? Status(msg::ScpNotADirectory) : found;
  if (command_.needsDirectory && !isDirectory_) {
    return client_.Fail(msg::ScpTargetNotUsable, target_, isDirectory_);
  }
  client_.SendOk();
}

// ---- What the client sends. ----

void ScpUpload::Receive(Bytes data) {
  const size_t size = data.size();
  while (!data.empty() && !client_.IsEnding()) {
    if (!file_) {
      if (TakeLine(data)) TakeRecord(std::exchange(line_, {}));
    } else if (file_->received < file_->size) {
      Write(data);
    } else {
      const Answer answer = TakeAnswer(data, file_->path);
      if (answer != Answer::Incomplete) FinishFile(answer);
    }
  }
  client_.ReopenWindow(size);
}

void ScpUpload::TakeRecord(const std::string& record) {
  ScpTimes times;
  ScpItem item;
  switch (record.empty() ? 0 : record[0]) {
    case kScpWarning:  // the client can't send an item, and has told its user
      return;
    case kScpFatal:
      client_.SetFailed();
      return client_.End();
    case 'T':
      if (!ParseScpTimes(record, times)) break;
      times_ = times;
      return client_.SendOk();
    case 'C':
      if (!ParseScpItem(record, item)) break;
      return BeginFile(item);
    case 'D':
      if (!ParseScpItem(record, item)) break;
      return BeginDirectory(item);
    case 'E':
      return EndDirectory();
  }
  RefuseLine(record);
}

void ScpUpload::Abandon() {
  // Some clients leave without the status byte that ends the last file.
  const bool isDone = line_.empty() && (!file_ || file_->received == file_->size);
  if (!isDone || !directories_.empty()) client_.SetFailed();
  if (!file_) return;
  if (isDone) return FinishFile(Answer::Success);
  (void)file_->handle->Close(msg::ScpFileClosedAbnormally);  // its log record tells of the failure
  file_.reset();
}

// The item goes into the directory that is being received. If the target is no directory, the
// target is the item's own path.
VString ScpUpload::GetPath(const ScpItem& item) const {
  if (directories_.empty() && !isDirectory_) return target_;
  const VString& directory = directories_.empty() ? target_ : directories_.back().path;
  return VCombinePath(directory, PathFromClient(item.name));
}

// ---- Files. ----

void ScpUpload::BeginFile(const ScpItem& item) {
  const auto times = std::exchange(times_, {});
  const VString path = GetPath(item);
  // Doesn't ask to read the file: some servers behind a remote root take only uploads.
  OpenRequest request{open_flag::kCreateTruncate | open_flag::kBlockWrite, file_access::kWriteData};
  request.attributes = SftpAttrib(3);  // those of version 6 would overrule the user's umask
  request.attributes.SetPermissions(item.mode & 0777);  // at once, as the file may hold a secret
  request.keepsContent = true;                          // a client may copy a file onto itself
  VUnknownPointer<IFileHandle> handle;
  const Status status = OpenFile(path, request, handle);
  if (!status) return client_.Warn(msg::ScpFileNotCreated, path, status);
  file_ = {path, handle, item.mode, times, item.size};
  client_.SendOk();
}

void ScpUpload::Write(Bytes& data) {
  const size_t size = std::min<uint64_t>(data.size(), file_->size - file_->received);
  if (file_->status) {
    file_->status = file_calls::Write(*file_->handle, data.first(size), file_->received);
  }
  file_->received += size;
  data = data.subspan(size);
}

// After the data the client sends its status, and the server answers with its own. If the client
// has reported a failure, TakeAnswer has answered already.
void ScpUpload::FinishFile(Answer answer) {
  File file = *std::exchange(file_, {});
  if (file.status && answer == Answer::Success) file.status = file.handle->CutOffRest();
  Status preserved;
  if (command_.preserves) {  // else a file that was there keeps its mode
    SftpAttrib attributes;
    attributes.SetPermissions(file.mode);
    PutTimes(attributes, file.times);
    preserved = file_calls::SetStat(*file.handle, attributes);
  }

  const bool isWhole = file.status && answer == Answer::Success;
  const Status closed = file.handle->Close(isWhole ? 0 : msg::ScpFileClosedAbnormally);
  const Status& written = file.status ? closed : file.status;
  if (answer == Answer::Refusal) return;
  if (!written) return client_.Warn(msg::ScpNotTransmitted, file.path, written);
  if (!preserved) return client_.Warn(msg::ScpAttributesNotPreserved, file.path, preserved);
  client_.SendOk();
}

void ScpUpload::PutTimes(SftpAttrib& attributes, const std::optional<ScpTimes>& times) const {
  if (!command_.preserves || !times) return;
  attributes.SetAccessTime({times->accessed});
  attributes.SetModifyTime({times->modified});
}

// ---- Directories. ----

void ScpUpload::BeginDirectory(const ScpItem& item) {
  Directory directory{GetPath(item), std::exchange(times_, {}), {}};

  // The user must be able to write to the directory until its files are there.
  SftpAttrib attributes;
  attributes.SetPermissions(item.mode | S_IRWXU);
  const Status created = file_calls::CreateDirectory(files_, directory.path, attributes);
  const bool exists = created || (file_calls::Stat(files_, directory.path, attributes) &&
                                  attributes.type == SSH2::SftpFileType::Directory);
  if (!exists) {
    return client_.Fail(msg::ScpDirectoryNotCreated, directory.path, created);
  }
  const bool hasTemporaryRights = (item.mode & S_IRWXU) != S_IRWXU;
  if (created && (command_.preserves || hasTemporaryRights)) directory.mode = item.mode;
  directories_.push_back(std::move(directory));
  client_.SendOk();
}

void ScpUpload::EndDirectory() {
  if (directories_.empty()) return client_.End();
  const Directory directory = std::move(directories_.back());
  directories_.pop_back();
  SftpAttrib attributes;
  if (directory.mode) attributes.SetPermissions(*directory.mode);
  PutTimes(attributes, directory.times);
  if (attributes.flags != 0) {
    const Status preserved = file_calls::SetStat(files_, directory.path, attributes);
    if (!preserved) {
      return client_.Warn(msg::ScpAttributesNotPreserved, directory.path, preserved);
    }
  }
  client_.SendOk();
}
