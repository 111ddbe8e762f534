#include <cerrno>

#include "httpsd/message/HttpMessages.h"
#include "httpsd/methods/Conditions.h"
#include "httpsd/methods/RequestProcessor.h"
#include "server/vfs/FileCalls.h"
#include "server/vfs/VfsMessages.h"

// The file that a request writes.

// When a folder is opened as a file, other servers say only that it can't be opened or that the
// user may not.
static bool IsRemoteFolder(VirtualFileSystem& files, const std::string& path) {
  VirtualFileSystem::RealPath at;
  SSH2::SftpAttrib attributes(6);
  return files.VirtualToRealPath(VString(path), at, root_right::kWriteFile) &&
         files.IsRemoteRoot(at.root) && file_calls::Stat(files, path, attributes) &&
         IsDirectory(attributes);
}

// The conditions are checked once the file is open, as other clients may change it before.
static OpenRequest MakeOpenRequest(const HttpHeaders& headers, uint32_t flags,
                                   bool isAllOrNothing) {
  OpenRequest request{.flags = flags | open_flag::kBlockWrite,
                      .access = file_access::kWriteData,
                      .isAllOrNothing = isAllOrNothing};
  if (!HasConditions(headers)) return request;
  request.mayReplace = [&headers](const SSH2::SftpAttrib* present) {
    return Status(MeetsConditions(headers, present) ? 0 : msg::ConditionNotMet);
  };
  const bool isWhole = flags == open_flag::kCreateTruncate;
  if (isWhole && IsForNewFile(headers)) {
    request.flags = open_flag::kCreateNew | open_flag::kBlockWrite;
  } else if (!MeetsConditions(headers, nullptr)) {
    request.flags = open_flag::kBlockWrite |
                    (isWhole ? +open_flag::kTruncateExisting : +open_flag::kOpenExisting);
  }
  return request;
}

static bool IsConditionUnmet(const OpenRequest& request, uint32_t error) {
  if (!request.mayReplace) return false;
  return error == EEXIST || (error == ENOENT && !IsCreating(request.flags));
}

Status RequestProcessor::OpenForWriting(const std::string& path, uint32_t openFlags,
                                        bool isAllOrNothing) {
  const OpenRequest request = MakeOpenRequest(sink_.GetRequestHeaders(), openFlags, isAllOrNothing);
  const Status status = file_calls::CreateFile(GetFiles(), path, request, handle_);
  if (IsConditionUnmet(request, status.GetId())) return Status(msg::ConditionNotMet);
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
