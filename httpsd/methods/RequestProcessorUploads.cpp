#include <cerrno>

#include "httpsd/message/HttpMessages.h"
#include "httpsd/methods/Conditions.h"
#include "httpsd/methods/RequestProcessor.h"
#include "server/vfs/FileCalls.h"

// The file that a request writes.

// Of a folder, other servers say only that it can't be opened, or that the user may not.
static bool IsRemoteFolder(VirtualFileSystem& files, const std::string& path) {
  VirtualFileSystem::RealPath at;
  SSH2::SftpAttrib attributes(6);
  return files.VirtualToRealPath(VString(path), at, root_right::kWriteFile) &&
         files.IsRemoteRoot(at.root) && file_calls::Stat(files, path, attributes) &&
         IsDirectory(attributes);
}

Status RequestProcessor::OpenForWriting(const std::string& path, uint32_t openFlags,
                                        bool keepsContent) {
  const HttpHeaders& headers = sink_.GetRequestHeaders();
  // Whether there is a file already shows when it is opened.
  const bool isForNewFile = openFlags == open_flag::kCreateTruncate && IsForNewFile(headers);
  if (!isForNewFile && !MeetsConditions(headers, GetFiles(), path)) {
    return Status(msg::ConditionNotMet);
  }
  const Status status =
      file_calls::CreateFile(GetFiles(), path,
                             {.flags = isForNewFile ? +open_flag::kCreateNew : openFlags,
                              .access = file_access::kWriteData,
                              .isTry = isForNewFile,
                              .keepsContent = keepsContent},
                             handle_);
  if (isForNewFile && status.GetId() == EEXIST) return Status(msg::ConditionNotMet);
  if (!status && IsRemoteFolder(GetFiles(), path)) return Status(EISDIR);
  if (!status || dynamic_cast<IFileHandle*>(handle_.Get())) return status;
  handle_.Release();  // "/" above the roots
  return Status(EISDIR);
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
  return handle ? handle->Close(reason) : Status();
}
