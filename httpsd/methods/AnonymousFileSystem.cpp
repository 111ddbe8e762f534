/*
 * Maps request paths to files in a few folders on the disk, and opens them for reading.
 * SplitAtFolder divides a path, FindFolder looks up its first part in `folders_`, and GetLocalPath
 * joins the rest to the folder's directory. GetLocalPath doesn't look for "..", so Has and
 * CreateFile call HasParentReference before they use its result.
 */
#include "httpsd/methods/AnonymousFileSystem.h"

#include <algorithm>
#include <cerrno>

#include "Library/VUtils/objects/VBasicBuffer.h"
#include "Library/VUtils/system/VFileStatus.h"
#include "httpsd/text/UrlText.h"
#include "server/vfs/FileCalls.h"
#include "server/vfs/LocalFileHandle.h"

// Splits a path into the name of its topmost folder and the path within that. Both are empty if one
// is missing.
static Str::Halves SplitAtFolder(std::string_view path) {
  // «/a/b/c» gives «a» and «b/c». «/a» and «/a/» give empty halves, so a folder's own path isn't
  // found as a path within it.
  if (!path.starts_with('/')) return {};
  const Str::Halves halves = Str::Cut(path.substr(1), '/');
  return halves.after.value_or("").empty() ? Str::Halves() : halves;
}

AnonymousFileSystem::AnonymousFileSystem() : folders_{{kConfigFolder, {kConfigDirectory, true}}} {}

// An existing entry is left as it is. Names are compared without case, so «.Config» is refused
// too: the constructor has already added «.config».
bool AnonymousFileSystem::AddFolder(const std::string& name, const std::string& directory) {
  return folders_.emplace(name, Folder{directory, false}).second;
}

// A result other than null means that the path has a part after the folder; GetLocalPath depends
// on this when it dereferences `after`. The pointer stays valid when folders are added, as a map
// doesn't move its elements.
const AnonymousFileSystem::Folder* AnonymousFileSystem::FindFolder(std::string_view path) const {
  const auto [name, rest] = SplitAtFolder(path);
  const auto folder = folders_.find(name);
  return rest && folder != folders_.end() ? &folder->second : nullptr;
}

// Without `wantsPage`, «/.config/index.html» isn't anonymous, but a path in an added folder still
// is.
bool AnonymousFileSystem::IsAnonymousPath(std::string_view path, bool wantsPage) const {
  const Folder* const folder = FindFolder(path);
  return folder && (wantsPage || !folder->isBuiltIn);
}

// Meant for paths that IsAnonymousPath accepts, since GetLocalPath returns others unchanged.
bool AnonymousFileSystem::Has(std::string_view path) const {
  return !HasParentReference(path) && VFileStatus(GetLocalPath(path).c_str()).IsRegularFile();
}

bool AnonymousFileSystem::IsConfigPath(std::string_view path) {
  return path == "/" || Str::EqualsNoCase(SplitAtFolder(path).before, kConfigFolder);
}

bool AnonymousFileSystem::HasParentReference(std::string_view path) {
  // Brings each character into its shortest encoding: "/" and "." may hide in longer ones.
  std::string shortest = Str::ToUtf8(Str::ToText(path));
  // A backslash counts as a separator here, so the ".." in «a\..\b» is found.
  std::ranges::replace(shortest, '\\', '/');
  // Only a whole segment counts: «a..b» passes, but «a/../b» doesn't, though it would stay within
  // the folder.
  return std::ranges::count(Str::Split(shortest, '/'), "..") > 0;
}

// «/.config/index.html» becomes «/usr/local/etc/HttpsFiles/index.html».
std::string AnonymousFileSystem::GetLocalPath(std::string_view path) const {
  const Folder* const folder = FindFolder(path);
  return folder ? JoinPath(folder->directory, *SplitAtFolder(path).after) : std::string(path);
}

// Sets `file` only on success. A path outside the folders and one with ".." both fail with ENOENT,
// for which LookupStatus has 404.
Status AnonymousFileSystem::CreateFile(std::string_view path, VirtualFileSystem& files,
                                       HandlePointer& file, SSH2::SftpAttrib& attributes) const {
  const Folder* const folder = FindFolder(path);
  if (!folder || HasParentReference(path)) return Status(ENOENT);
  const auto opened = MakeObject<LocalFileHandle>(files);
  if (folder->isBuiltIn) opened->SuppressTriggers();
  // Links are followed: in the browser client's folder, only the administrator can create them.
  Status status = opened->Open(VString(GetLocalPath(path)), OpenRequest(), Links::Follow);
  if (!status) return status;
  // The callback writes to local variables, so it must run before Stat returns. If it ran later,
  // the checks below would see the status of Open and attributes not yet filled in.
  opened->Stat(0, [&](const Status& known, auto found) {  // a local file answers at once
    status = known;
    if (known) attributes = *found;
  });
  // Unix lets a directory be opened for reading, so success of Open doesn't show that this is a
  // file.
  if (status && IsDirectory(attributes)) return Status(EISDIR);
  if (status) file = opened;
  return status;
}

std::optional<std::string> AnonymousFileSystem::ReadIndexPage(VirtualFileSystem& files) const {
  HandlePointer file;
  SSH2::SftpAttrib attributes;
  if (!CreateFile(kIndexPage, files, file, attributes)) return std::nullopt;
  const auto page = MakeObject<VBasicBuffer>(attributes.size);
  size_t count = 0;
  const Status status = file_calls::Read(static_cast<IFileHandle&>(*file),
                                         {static_cast<uint8_t*>(page->GetData()), attributes.size},
                                         *page, 0, IFileHandle::Counting::Transfer, count);
  // If the file has shrunk since CreateFile took its size, fewer bytes arrive, and no page is
  // returned rather than a truncated one.
  if (!status || count < attributes.size) return std::nullopt;
  return std::string(static_cast<const char*>(page->GetData()), count);
}
