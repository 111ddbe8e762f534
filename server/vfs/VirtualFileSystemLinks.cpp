#include <cerrno>

#include "Library/VUtils/system/Paths.h"
#include "server/vfs/FixedPlaces.h"
#include "server/vfs/NameCalls.h"
#include "server/vfs/NameRules.h"
#include "server/vfs/PathSyntax.h"
#include "server/vfs/RootReach.h"
#include "server/vfs/VfsMessages.h"
#include "server/vfs/VirtualFileSystem.h"
#include "server/vfs/VirtualFileSystemUnix.h"

// Making links, and reading them. A relative link keeps its text, so that it still works in a copy
// of its tree. An absolute one holds the real path, and clients see the virtual one.

class VirtualFileSystem::NewLink {
 public:
  NewLink(const VirtualFileSystem& files, const RealPath& name, const RealPath& file)
      : files_(files), name_(name), file_(file) {}

  void CreateSymbolic(const VString& written, const StatusCompletion& done) const;
  void CreateHard(const StatusCompletion& done);

 private:
  Status Check() const;
  StatusCompletion LogBefore(const StatusCompletion& done) const;

  void FindText(const VString& written, const PathCompletion& done) const;
  bool LeadsToFile(const VString& text) const;

  Status AddLocalName();
  bool MayAddName() const;
  bool EntersNoOtherRoot(const RealPath& from, const RealPath& to) const;

  const VirtualFileSystem& files_;
  RealPath name_, file_;
};

// ---- Making links. ----

void VirtualFileSystem::CreateLink(const VString& link, const VString& target, bool symbolic,
                                   StatusCompletion done) {
  done = AnswerAsSelf(std::move(done));
  // The relative target of a symbolic link begins at the link's folder, as everywhere.
  VString start = target;
  if (symbolic && !std::string_view(target).starts_with('/')) {
    if (const Status found = GetParent(link, start); !found) return done(found);
    start = VCombinePath(start, target);
  }

  const auto createFor = [&](const Status& found, const RealPath& file) {
    if (!found) return done(found);
    WorkOn(link, Expected::NameItself, root_right::kCreateLink,
           [&](const Status& reached, const RealPath& name) {
             if (!reached) return done(reached);
             NewLink made(*this, name, file);
             if (symbolic) return made.CreateSymbolic(target, done);
             made.CreateHard(done);
           });
  };
  if (symbolic) return WorkOn(start, Expected::LinkTarget, 0, createFor);
  // A hard link to a symbolic one leads to the link itself. But another server may follow it.
  WorkOn(start, ExpectLinkOrTarget(start), 0, [&](const Status& found, const RealPath& file) {
    if (!found || IsLocal(file)) return createFor(found, file);
    WorkOn(start, Expected::Existing, 0, createFor);
  });
}

// Why a link of either kind may be refused.
Status VirtualFileSystem::NewLink::Check() const {
  if (!files_.AreServedTogether(name_, file_)) return Status(EXDEV);
  const Status named = CheckFileName(files_.session_, name_.path, msg::CreateLink);
  if (!named || files_.IsLocal(name_)) return named;
  // On another server, no link may take the place of a root or of a folder above one: that server
  // would follow it anywhere. On this machine, ResolveRootPath follows no link that a user has
  // made.
  const RootReach reach(files_.session_, *files_.GetRoot(name_), files_.roots_);
  return Status(reach.IsOnWayToRoot(name_.path, /*isDirectory=*/false) ? EACCES : 0);
}

StatusCompletion VirtualFileSystem::NewLink::LogBefore(const StatusCompletion& done) const {
  return [link = *this, done](const Status& status) {
    if (status) RunAsSelf([&] { link.files_.LogChange(msg::Linked, link.name_, &link.file_); });
    done(status);
  };
}

// ---- Symbolic links. ----

void VirtualFileSystem::NewLink::CreateSymbolic(const VString& written,
                                                const StatusCompletion& done) const {
  Status allowed = Check();
  // A program on the other server that writes through the link may create the file that it names.
  // So that name is checked, too.
  if (allowed && !files_.IsLocal(file_)) {
    allowed = CheckFileName(files_.session_, file_.path, msg::CreateLink);
  }
  if (!allowed) return done(allowed);
  FindText(written, [link = *this, done](const Status& found, const auto& text) {
    if (!found) return done(found);
    link.files_.GetBackEnd(link.name_)
        .CreateLink(link.name_.GetTarget(), *text, /*symbolic=*/true, link.LogBefore(done));
  });
}

// Finds the text of the link: what the client has sent, or the real path of the file.
void VirtualFileSystem::NewLink::FindText(const VString& written,
                                          const PathCompletion& done) const {
  if (LeadsToFile(written)) return done({}, written);
  const VirtualDirectory* const root = files_.GetRoot(file_);
  if (!root || root->isLocal || std::string_view(root->directory).starts_with('/')) {
    return done({}, file_.path);
  }
  // The root's directory is relative to the account's home. In the text of a link it would begin at
  // the link's folder, and lead elsewhere.
  root->backEnd->Realpath(root->directory, [done, path = file_.path, directory = root->directory](
                                               const Status& status, const auto& real) {
    if (!status) return done(status, {});
    done({}, MovePath(path, directory, real->path));
  });
}

// Whether the text leads to the file from the folder in which the link really lies. The client may
// have reached that folder through a link.
bool VirtualFileSystem::NewLink::LeadsToFile(const VString& text) const {
  if (files_.syntax_.hasRootPrefixes) return false;
  if (!name_.root) return true;
  if (std::string_view(text).starts_with('/')) return false;
  RealPath reached{VCombinePath(VGetDirectoryPart(name_.GetTarget()), text), name_.root};
  if (!files_.IsLocal(name_)) return NormalizePath(reached.path) == NormalizePath(file_.path);
  return files_.FollowLinks(reached, Expected::LinkTarget) && reached.target == file_.target;
}

// ---- Hard links. ----

void VirtualFileSystem::NewLink::CreateHard(const StatusCompletion& done) {
  Status allowed = Check();
  // The file's own name counts, too: through the link, a client could write a file that it may not
  // write by that name.
  RealPath checked = file_;
  if (allowed) allowed = files_.CheckOpenedName(checked, msg::CreateLink);
  if (!allowed) return done(allowed);

  const StatusCompletion created = LogBefore(done);
  if (files_.IsLocal(name_)) return created(AddLocalName());
  if (!MayAddName()) return done(Status(EACCES));
  files_.GetBackEnd(name_).CreateLink(name_.path, file_.path, /*symbolic=*/false, created);
}

Status VirtualFileSystem::NewLink::AddLocalName() {
  const HeldName file(file_.GetTarget(), GetLinkRule(files_));
  if (!file) return Status::FromSystemResult(false);
  const HeldName name(name_.GetTarget(), GetLinkRule(files_));
  if (!name) return Status::FromSystemResult(false);

  // Other processes may have renamed folders since the paths were resolved.
  std::optional<FixedPlaces> places;
  if (!files_.isUnrestricted_) {
    if (!places.emplace(file, name)) return Status::FromSystemResult(false);
    file_.target = places->GetFilePath();
    name_.target = places->GetNewPath();
  }
  return MayAddName() ? Status::FromSystemResult(Link(file, name) == 0) : Status(EACCES);
}

// Both names of the file must lie in the same roots: through a hard link in another root, the user
// could read what others write to the file later, past the rights of its own root. Within one root,
// the link keeps a file that others delete, and files with several hard links can't be moved to
// another root. So it takes the right to delete the file.
bool VirtualFileSystem::NewLink::MayAddName() const {
  return files_.HasRights(name_, root_right::kCreateLink) &&
         files_.HasRights(file_, root_right::kReadFile | root_right::kDeleteFile) &&
         EntersNoOtherRoot(file_, name_) && EntersNoOtherRoot(name_, file_);
}

// Whether each root that shows `to` shows `from`, too.
bool VirtualFileSystem::NewLink::EntersNoOtherRoot(const RealPath& from, const RealPath& to) const {
  const VirtualDirectory* const root = files_.GetRoot(to);
  return !root || RootReach(files_.session_, *root, files_.roots_)
                      .EntersNoOtherRoot(from.GetTarget(), to.GetTarget());
}

// ---- Reading links. ----

void VirtualFileSystem::ReadLink(const VString& path, PathCompletion done) {
  done = AnswerAsSelf(std::move(done));
  WorkOn(path, ExpectLinkOrTarget(path), root_right::kReadLink,
         [&](const Status& found, const RealPath& at) {
           if (!found) return done(found, {});
           GetBackEnd(at).ReadLink(at.GetTarget(), [=, this](const Status& status, auto text) {
             if (!status) return done(status, {});
             ShowLinkText(at, *text, done);
           });
         });
}

// Shows the client path of an absolute target, unless the link was made for a chrooted user's
// programs: their "/" is the client's, too. A target outside the roots isn't shown.
void VirtualFileSystem::ShowLinkText(const RealPath& link, const VString& text,
                                     const PathCompletion& done) const {
  const bool isShownAsItIs = !link.root || !std::string_view(text).starts_with('/');
  if (isShownAsItIs || IsRelativeToChroot(text)) return done({}, text);
  VString target = NormalizePath(text);
  if (IsLocal(link)) {
    Status status = RealToClientPath(target, link.root);
    // A path outside the roots may lead into one by way of other links.
    if (RealPath file{text, link.root}; !status && FollowLinks(file, Expected::NameItself)) {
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
    if (!status) return done(status, {});
    show(real->path);
  });
}
