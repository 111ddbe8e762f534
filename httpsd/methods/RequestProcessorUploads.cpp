#include <cerrno>

#include "Library/VUtils/system/Paths.h"
#include "Library/VUtils/system/VFileStatus.h"
#include "httpsd/message/HttpMessages.h"
#include "httpsd/methods/Conditions.h"
#include "httpsd/methods/RequestProcessor.h"
#include "server/vfs/FileCalls.h"
#include "server/vfs/SystemPath.h"

// The file that a request writes.

// Of a folder, other servers say only that it can't be opened.
static bool IsRemoteFolder(VirtualFileSystem& files, const std::string& path) {
  VirtualFileSystem::RealPath at;
  SSH2::SftpAttrib attributes(6);
  return files.VirtualToRealPath(VString(path), at) && files.IsRemoteRoot(at.root) &&
         file_calls::Stat(files, path, attributes) && IsDirectory(attributes);
}

Status RequestProcessor::OpenForWriting(const std::string& path, uint32_t openFlags) {
  const HttpHeaders& headers = sink_.GetRequestHeaders();
  const bool isWhole = openFlags == open_flag::kCreateTruncate;
  const bool isForNewFile = isWhole && IsForNewFile(headers);
  const auto meetsConditions = [&] { return MeetsConditions(headers, GetFiles(), path); };
  // What the same client has made of a new file in an earlier try goes with that.
  if (!isForNewFile && !meetsConditions()) return Status(msg::ConditionNotMet);
  if (isWhole) {
    if (const Status turn = TakeTurn(path, isForNewFile); !turn) return turn;
  }
  if (isForNewFile && !meetsConditions()) return Status(msg::ConditionNotMet);

  const Status status =
      file_calls::CreateFile(GetFiles(), path,
                             {.flags = isForNewFile ? +open_flag::kCreateNew : openFlags,
                              .access = file_access::kWriteData},
                             handle_);
  if (turn_ && status) turn_->OnOpened();
  if (isForNewFile && status.GetId() == EEXIST) return Status(msg::ConditionNotMet);
  if (isForNewFile && status) createdPath_ = path;
  if (!status && status.GetId() != EACCES && IsRemoteFolder(GetFiles(), path)) {
    return Status(msg::UploadOntoFolder);
  }
  if (!status || dynamic_cast<IFileHandle*>(handle_.Get())) return status;
  handle_.Release();  // "/" above the roots
  return Status(EISDIR);
}

// A bind mount shows a folder in several places. The daemon asks, so that all users get one answer.
static std::string IdentifyFolder(const VString& path) {
  std::string native;
  if (!ToSystemPath(path, native)) return path.c_str();
  const VFileStatus folder(native.c_str());
  if (!folder.Exists()) return path.c_str();
  return std::to_string(folder.GetStat().st_dev) + ':' + std::to_string(folder.GetStat().st_ino);
}

// Two users may reach one file by roots of their own.
static std::string GetUploadTarget(VirtualFileSystem& files, const std::string& path) {
  VirtualFileSystem::RealPath at;
  if (!files.VirtualToRealPath(VString(path), at)) return path;
  if (!files.IsRemoteRoot(at.root)) {
    VString name;
    const VString folder = VSplitPath(file_calls::FindTarget(files, at), name);
    return IdentifyFolder(folder) + '/' + name.c_str();
  }
  const VirtualRoot::Remote& server = files.GetRoots()[*at.root].remote;
  return Str::ToUtf8(server.host) + ':' + std::to_string(server.port) + at.path.c_str();
}

Status RequestProcessor::TakeTurn(const std::string& path, bool isForNewFile) {
  VirtualFileSystem& files = GetFiles();
  const VString user(files.GetSession().GetUser()->GetUserName());
  turn_.emplace(GetUploadTarget(files, path), user, isForNewFile, [this] { LetGo(); });
  if (!turn_->HasRivals()) return {};

  // Nobody may break off an upload to a file that he can't write.
  HandlePointer existing;
  const Status opened =
      file_calls::CreateFile(files, path, {.access = file_access::kWriteData}, existing);
  if (opened) {
    existing->SuppressAccessLog();
    (void)existing->Close(0);
  } else if (opened.GetId() != ENOENT) {
    return opened;
  }
  return turn_->Take();
}

void RequestProcessor::LetGo() {
  const auto self = ProcessorPointer::Retain(this);
  sink_.HoldInput();
  sink_.LogSendErrorResponse(MakeMessage(msg::UploadReplaced), "Replaced Upload");
  sink_.ReleaseInput();
}

Status RequestProcessor::WriteDataToFile(HttpData& data, size_t count, uint64_t& offset) {
  const std::string_view bytes = data.Peek().substr(0, count);
  if (bytes.empty()) return {};
  const Status status = file_calls::Write(
      static_cast<IFileHandle&>(*handle_),
      {reinterpret_cast<const uint8_t*>(bytes.data()), bytes.size()}, *data.GetHolder(), offset);
  data.Skip(bytes.size());
  offset += bytes.size();
  return status;
}

Status RequestProcessor::CloseHandle(uint32_t reason) {
  const HandlePointer handle = std::move(handle_);
  if (!handle) return {};
  SSH2::SftpAttrib written(6);
  const bool isKnown = !createdPath_.empty() && file_calls::Stat(*handle, written);
  const Status status = handle->Close(reason);
  if (isKnown && (reason != 0 || !status)) DeletePart(written);
  turn_.reset();
  return status;
}

// A part of a file that was to be new would keep its client from trying again. Another file may
// have its name by now.
void RequestProcessor::DeletePart(const SSH2::SftpAttrib& written) {
  SSH2::SftpAttrib found(6);
  if (!file_calls::LStat(GetFiles(), createdPath_, found) || found.size != written.size ||
      found.modifyTime != written.modifyTime) {
    return;
  }
  std::wstring reason;
  (void)file_calls::DeleteFile(GetFiles(), createdPath_, reason);
}
