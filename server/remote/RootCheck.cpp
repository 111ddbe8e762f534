/*
 * Finds the real path of a root by following its links one at a time, and fails at a link that the
 * rules forbid. Look asks about each name; OnAnswer waits for all answers, puts the target in the
 * place of the first link and calls Look again, until no link is left. The callbacks keep the
 * RootCheck alive.
 */
#include "server/remote/RootCheck.h"

#include <sys/stat.h>

#include <algorithm>
#include <cerrno>

#include "Library/VUtils/system/Paths.h"
#include "Library/VUtils/text/Encoding.h"
#include "server/vfs/PathSyntax.h"
#include "server/vfs/VfsMessages.h"
#include "ssh/sftp/client/SftpClientMessages.h"

using namespace SSH2;

namespace {

// Mode 0755 passes if root owns the folder, 0775 doesn't. Without permissions in the answer, the
// folder counts as unprotected.
bool IsAdministratorsAlone(const SftpAttrib& folder) {
  const bool isRoots = folder.Has(sftp_attr::kUidGid) ? folder.uid == 0 : folder.owner == L"root";
  return isRoots && folder.Has(sftp_attr::kPermissions) &&
         (folder.permissions & (S_IWGRP | S_IWOTH)) == 0;
}

// Asks about all names of the path at once, and again behind each link.
struct RootCheck : std::enable_shared_from_this<RootCheck> {
  struct Step {
    VString folder, path;
    std::optional<VString> link;
    // Tells about `folder`, where a link would lie, not about `path`.
    bool isProtected = false;
  };

  void Start() {
    if (std::string_view(path).starts_with('/')) return Look();
    channel->ResolveLinks(".",
                          [self = shared_from_this()](const SftpReport& report, const auto& home) {
                            if (!home) return self->done(Status(report), {});
                            self->path = VCombinePath(home->name, self->path);
                            self->Look();
                          });
  }

  void Look() {
    path = NormalizePath(path);
    steps.clear();
    VString folder = "/";
    // "/srv/data" gives the steps "/" with "/srv", and "/srv" with "/srv/data".
    for (std::string_view rest = std::string_view(path).substr(1); !rest.empty();) {
      const std::string_view name = rest.substr(0, rest.find('/'));
      rest.remove_prefix(std::min(name.size() + 1, rest.size()));
      steps.push_back({.folder = folder, .path = VCombinePath(folder, name)});
      folder = steps.back().path;
    }
    if (steps.empty()) return done({}, path);
    // The callbacks hold references into steps, which must not change until this count is zero.
    unanswered = 2 * steps.size();
    for (Step& step : steps) {
      channel->ReadLink(step.path,
                        [self = shared_from_this(), &step](const auto&, const auto& target) {
                          if (target) step.link = target->name;
                          self->OnAnswer();
                        });
      channel->Stat(step.folder,
                    sftp_attr::kUidGid | sftp_attr::kOwnerGroup | sftp_attr::kPermissions,
                    [self = shared_from_this(), &step](const auto&, const auto& found) {
                      step.isProtected = found && IsAdministratorsAlone(*found);
                      self->OnAnswer();
                    });
    }
  }

  void OnAnswer() {
    constexpr int kMostLinks = 16;
    if (--unanswered > 0) return;
    // On a closed channel a ReadLink fails as it does for a name that is no link, so the path
    // would pass unchecked.
    if (channel->IsClosed()) return done(Status(msg::SftpChannelClosed), {});
    // No link lies before the first one, so its folder is a real path and can be compared with the
    // target as text.
    const auto link = std::ranges::find_if(steps, [](const Step& step) { return !!step.link; });
    if (link == steps.end()) return done({}, path);
    if (++links > kMostLinks) return done(Status(ELOOP), {});

    // If "/srv/data" leads to "disk1", the target is "/srv/disk1", and the path "/srv/data/web"
    // becomes "/srv/disk1/web".
    const VString target = VCombinePath(
        std::string_view(*link->link).starts_with('/') ? "" : std::string_view(link->folder),
        *link->link);
    std::string_view folder, rest;
    const bool isBelow = IsPathWithin(NormalizePath(target), link->folder);
    // What a ".." behind a name means depends on what that is.
    if (SplitAtParent(*link->link, folder, rest) || !(isBelow || link->isProtected)) {
      return done(
          Status(VReportMessageParams(msg::RootBehindUsersLink).With(VUnicodeString(link->path))),
          {});
    }
    path = MovePath(path, link->path, target);
    // The target may itself contain links. Look clears steps, so `link` can't be used after this.
    Look();
  }

  SftpChannelPointer channel;
  VString path;
  PathCompletion done;
  std::vector<Step> steps;
  size_t unanswered = 0;
  int links = 0;
};

}  // namespace

void CheckRoot(const SftpChannelPointer& channel, const VString& root, PathCompletion done) {
  const auto check = std::make_shared<RootCheck>();
  check->channel = channel;
  check->path = root;
  check->done = std::move(done);
  check->Start();
}
