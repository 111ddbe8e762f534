#include <cerrno>

#include "Library/VUtils/system/Paths.h"
#include "server/vfs/FileCalls.h"
#include "server/vfs/PathSyntax.h"
#include "server/vfs/VfsMessages.h"
#include "server/vfs/VirtualFileSystem.h"
#include "server/vfs/VirtualFileSystemUnix.h"

// Making links, and reading them. A relative link keeps its text, so that it outlives a copy of its
// tree. An absolute one holds the real path, and clients see the virtual one.

// ---- Making them. ----

static bool HasExtension(const VString& path) {
  VString name;
  VSplitPath(path, name);
  return name.find('.') != VString::npos;
}

void VirtualFileSystem::CreateLink(const VString& link, const VString& target, bool symbolic,
                                   StatusCompletion done) {
  done = AnswerAsSelf(std::move(done));
  const auto create = [&](const RealPath& name, const RealPath& file) {
    const StatusCompletion made = [=, this](const Status& status) {
      if (status) RunAsSelf([&] { LogChange(msg::Linked, name, &file); });
      done(status);
    };
    // A second name is a file like any other. So is a symbolic link, but one to a folder needs no
    // extension. It may have none that files can't have: a file can take the folder's place.
    Status allowed = symbolic ? Status() : CheckExtension(name.path, msg::CreateLink);
    if (allowed) allowed = CheckCharacters(name.path, msg::CreateLink);
    // By its new name a file could be written that its own protects.
    RealPath written = file;
    if (allowed && !symbolic) allowed = CheckFileName(written, msg::CreateLink);
    // Another server would create the file that it names, were it made just ahead of an open.
    if (allowed && symbolic && !IsLocal(file)) allowed = CheckNewName(file.path, msg::CreateLink);
    if (!allowed) return done(allowed);
    if (!AreServedTogether(name, file)) return done(Status(EXDEV));
    if (LeadsARootAway(name, /*isDirectory=*/false)) return done(Status(EACCES));
    if (symbolic) {
      const auto make = [=, this](const Status& found, const auto& text) {
        if (!found) return done(found);
        GetBackEnd(name).CreateLink(name.GetTarget(), *text, /*symbolic=*/true, made);
      };
      if (!HasNameRules()) return FindLinkText(name, file, target, make);
      const auto check = [=, this](const Status& known, const auto& attributes) {
        const bool isFree = known && IsDirectory(*attributes) && !HasExtension(name.path);
        const Status named = isFree ? Status() : CheckExtension(name.path, msg::CreateLink);
        named ? FindLinkText(name, file, target, make) : done(named);
      };
      return GetBackEnd(file).Stat(file.GetTarget(), 0, check);
    }
    if (!MayAddName(name, file)) return done(Status(EACCES));
    if (!IsLocal(name) || !name.root) {
      return GetBackEnd(name).CreateLink(name.GetTarget(), file.GetTarget(), /*symbolic=*/false,
                                         made);
    }
    // Others may have moved the folders since.
    const auto isAllowed = [&](const NamePlaces& found) {
      const bool isAsChecked = found.from == file.target && found.to == name.target;
      return isAsChecked ||
             MayAddName({name.path, name.root, found.to}, {file.path, file.root, found.from});
    };
    made(localFiles_->AddName(file.GetTarget(), name.GetTarget(), isAllowed));
  };

  // The relative target of a symbolic link begins at the link's folder, as everywhere.
  VString start = target;
  if (symbolic && !std::string_view(target).starts_with('/')) {
    if (const Status found = GetParent(link, start); !found) return done(found);
    start = VCombinePath(start, target);
  }

  const auto createFor = [&](const Status& found, const RealPath& file) {
    if (!found) return done(found);
    WorkOn(link, Place::NewName, root_right::kCreateLink,
           [&](const Status& reached, const RealPath& name) {
             reached ? create(name, file) : done(reached);
           });
  };
  if (symbolic) return WorkOn(start, Place::Target, 0, createFor);
  // A link gets a second name like any file. But another server's system may follow it.
  WorkOn(start, GetPlaceOfLink(start), 0, [&](const Status& found, const RealPath& file) {
    const bool isSure = !found || IsLocal(file);
    isSure ? createFor(found, file) : WorkOn(start, Place::Existing, 0, createFor);
  });
}

// In another root, each of the two names would pass by the rights of the other, also those that it
// gets later, and show what others write there. Within one, a second name keeps what others delete,
// and keeps them from moving the file elsewhere.
bool VirtualFileSystem::MayAddName(const RealPath& name, const RealPath& file) const {
  return HasRights(name, root_right::kCreateLink) &&
         HasRights(file, root_right::kReadFile | root_right::kDeleteFile) &&
         StaysInItsRoots(file, name) && StaysInItsRoots(name, file);
}

// What the link will hold: what the client wrote, or the real path of the file.
void VirtualFileSystem::FindLinkText(const RealPath& link, const RealPath& file,
                                     const VString& written, const PathCompletion& done) const {
  if (LeadsTo(link, written, file)) return done({}, written);
  const VirtualDirectory* const root = GetRoot(file);
  if (!root || root->isLocal || std::string_view(root->directory).starts_with('/')) {
    return done({}, file.path);
  }
  // The root's directory is relative to the account's home. As the text of a link it would begin
  // at the link's folder, and lead elsewhere.
  root->backEnd->Realpath(root->directory, [done, path = file.path, directory = root->directory](
                                               const Status& status, const auto& real) {
    status ? done({}, MovePath(path, directory, real->path)) : done(status, {});
  });
}

// From the folder in which the link really lies, and which the client may have reached by another.
bool VirtualFileSystem::LeadsTo(const RealPath& link, const VString& text,
                                const RealPath& file) const {
  if (syntax_.hasMultipleRoots) return false;
  if (!link.root) return true;
  if (std::string_view(text).starts_with('/')) return false;
  RealPath reached{VCombinePath(VGetDirectoryPart(link.GetTarget()), text), link.root};
  if (!IsLocal(link)) return NormalizePath(reached.path) == NormalizePath(file.path);
  return FollowLinks(reached, Place::Target) && reached.target == file.target;
}

// ---- Reading them. ----

void VirtualFileSystem::ReadLink(const VString& path, PathCompletion done) {
  done = AnswerAsSelf(std::move(done));
  WorkOn(path, GetPlaceOfLink(path), root_right::kReadLink,
         [&](const Status& found, const RealPath& at) {
           if (!found) return done(found, {});
           GetBackEnd(at).ReadLink(at.GetTarget(), [=, this](const Status& status, auto text) {
             status ? ShowLinkText(at, *text, done) : done(status, {});
           });
         });
}

// A real path that lies in no root stays unknown.
void VirtualFileSystem::ShowLinkText(const RealPath& link, const VString& text,
                                     const PathCompletion& done) const {
  const bool isShownAsItIs = !link.root || !std::string_view(text).starts_with('/');
  if (isShownAsItIs || BeginsAtTop(text)) return done({}, text);
  VString target = NormalizePath(text);
  if (IsLocal(link)) {
    Status status = RealToClientPath(target, link.root);
    if (RealPath file{text, link.root}; !status && FollowLinks(file, Place::NameItself)) {
      target = file.target;
      status = RealToClientPath(target, link.root);
    }
    return status ? done({}, target) : done(status, {});
  }

  const VirtualDirectory& root = *GetRoot(link);
  const auto show = [this, done, target, top = root.virtualPath](const VString& directory) {
    if (!IsPathWithin(target, directory)) return done(Status(ENOENT), {});
    done({}, ToClientPath(MovePath(target, directory, top)));
  };
  if (IsPathWithin(target, root.directory)) return show(root.directory);
  root.backEnd->Realpath(root.directory, [done, show](const Status& status, const auto& real) {
    status ? show(real->path) : done(status, {});
  });
}
