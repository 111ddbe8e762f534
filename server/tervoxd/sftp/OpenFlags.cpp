#include "server/tervoxd/sftp/OpenFlags.h"

#include "server/vfs/VfsMessages.h"

Status TranslateOpenFlags(uint32_t flags, const KovelConfig& config, OpenRequest& request) {
  using namespace old_open_flag;
  const auto has = [&](uint32_t flag) { return (flags & flag) != 0; };

  request.access = 0;
  if (has(kReading)) request.access |= file_access::kRead;
  if (has(kWriting | kTruncating)) request.access |= file_access::kWrite;
  if (has(kAppending)) {
    request.access = (request.access & ~file_access::kWriteData) | file_access::kAppendData;
  }

  if (!has(kCreating)) {
    if (has(kExclusive)) return Status(msg::OpenModeIllegal);
    request.flags = has(kTruncating) ? open_flag::kTruncateExisting : open_flag::kOpenExisting;
  } else if (has(kExclusive)) {
    request.flags = open_flag::kCreateNew;
  } else {
    request.flags = has(kTruncating) ? open_flag::kCreateTruncate : open_flag::kOpenOrCreate;
  }

  if (has(kText)) request.flags |= open_flag::kTextMode;
  AddBlockFlags(config, request);
  return {};
}

void AddBlockFlags(const KovelConfig& config, OpenRequest& request) {
  enum Sharing { kNever, kAlways, kUnlessOnlyWriting };
  const int32_t sharing = config.EnableSharingForSFTPOpen;
  const uint32_t access = ExpandGenericAccess(request.access);
  const bool writes = IsWriting(access);
  const bool onlyWrites = writes && !(access & file_access::kReadData);
  if (sharing == kAlways || (sharing == kUnlessOnlyWriting && !onlyWrites)) return;
  request.flags |= open_flag::kBlockWrite | open_flag::kBlockDelete;
  if (writes) request.flags |= open_flag::kBlockRead;
}
