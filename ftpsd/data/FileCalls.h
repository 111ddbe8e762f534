#pragma once

#include "server/vfs/CompletionWaiter.h"
#include "server/vfs/VirtualFileSystem.h"

// Calls of the file system whose answers are waited for: commands run one after the other.

using FilePointer = VUnknownPointer<IFileHandle>;

inline constexpr uint32_t kAttributeVersion = 6;
inline constexpr uint32_t kShownAttributes =
    SSH2::sftp_attr::kSize | SSH2::sftp_attr::kPermissions | SSH2::sftp_attr::kModifyTime;

Status GetAttributes(VirtualFileSystem& files, const VString& path, SSH2::SftpAttrib& attributes);
// The canonical path; the one given when there is none.
VString GetFullyQualifiedPath(VirtualFileSystem& files, const VString& path);
Status OpenFile(VirtualFileSystem& files, const VString& path, uint32_t disposition,
                uint32_t access, FilePointer& file);
// Up to the block's capacity. msg::EndOfFile at the end.
Status ReadBlock(IFileHandle& file, uint64_t offset, IFileHandle::Counting counting,
                 IBuffer& block);
