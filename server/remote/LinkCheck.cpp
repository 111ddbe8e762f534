#include "server/remote/LinkCheck.h"

#include <cerrno>

#include "Library/VUtils/system/Paths.h"
#include "server/remote/RemoteAnswers.h"
#include "server/vfs/PathSyntax.h"
#include "server/vfs/SystemPath.h"
#include "server/vfs/VfsMessages.h"
#include "ssh/sftp/client/SftpClientMessages.h"

using namespace SSH2;

namespace {

// Asks about the folder and the last name at the same time, and then about the target if the last
// name is a link that the request will follow.
struct LinkCheck : std::enable_shared_from_this<LinkCheck> {
  // Returns the sink for one answer, from which `keep` takes what it needs. The last answer that
  // is outstanding calls `whenAnswered`.
  auto Expect(auto keep) {
    ++unanswered;
    return [self = shared_from_this(), keep](const SftpReport& report, const auto& value) {
      keep(report, value);
      if (--self->unanswered == 0) (self.get()->*self->whenAnswered)();
    };
  }

  void Resolve(const VString& asked, VString& real) {
    channel->ResolveLinks(asked, Expect([this, &real](const SftpReport& report, const auto& found) {
                            if (found) real = found->name;
                            KeepFailure(report);
                          }));
  }

  void KeepFailure(const SftpReport& report) {
    if (outcome.Succeeded()) outcome = ToStatus(report);
  }

  void Start() {
    const VString directory = VGetDirectoryPart(path);
    Resolve(root, realRoot);
    Resolve(HoldsRoot(directory) ? root : directory, realFolder);
    // These two may fail: the name may be new, or the server may only take uploads.
    const VString name(WithoutSlash());
    channel->LStat(name, 0, Expect([this](const SftpReport&, const auto& found) {
                     isLink = found && found->type == SftpFileType::SymbolicLink;
                   }));
    channel->ResolveLinks(name, Expect([this](const SftpReport&, const auto& found) {
                            if (found) realName = found->name;
                          }));
  }

  void OnAnswered() {
    if (channel->IsClosed()) return done(Status(msg::SftpChannelClosed), {});
    if (!outcome) return done(outcome, {});
    if (knownRoot->IsEmpty()) *knownRoot = realRoot;
    if (realRoot != *knownRoot) return done(Status(ENOENT), {});

    if (HoldsRoot(path)) return done({}, path);  // the path is the root itself
    if (!IsPathWithin(realFolder, realRoot)) return done(Status(ENOENT), {});
    // If a link in the folder's path leads elsewhere in this root, another root of the user may
    // show that place with other rights.
    const bool isBehindLink = finalLink == FinalLink::ItselfBehindNoLink &&
                              !IsPathWithin(NormalizePath(MovePath(realFolder, realRoot, root)),
                                            NormalizePath(VGetDirectoryPart(path)));
    if (isBehindLink) return done(Status(EACCES), {});
    const bool actsOnLink = finalLink != FinalLink::Followed && !HasSlash();
    if (isLink ? actsOnLink : !IsHiddenLink()) return done({}, path);
    // STAT fails for a link to nothing. REALPATH may not: some servers answer with the link's path.
    channel->Stat(path, 0,
                  Expect([this](const SftpReport& report, const auto&) { KeepFailure(report); }));
    Resolve(path, realTarget);
    whenAnswered = &LinkCheck::OnTargetKnown;
  }

  void OnTargetKnown() {
    if (channel->IsClosed()) return done(Status(msg::SftpChannelClosed), {});
    if (!outcome) return done(outcome, {});
    if (!IsPathWithin(realTarget, realRoot)) return done(Status(ENOENT), {});
    if (finalLink != FinalLink::Followed) return done({}, path);
    done({}, HasSlash() ? realTarget + VString("/") : realTarget);
  }

  // Whether the last name is a link although LSTAT doesn't say so. Some servers follow links even
  // in LSTAT and REMOVE. Only REALPATH shows such a link: it answers with the target's path.
  bool IsHiddenLink() const {
    VString name;
    VSplitPath(path, name);
    return !realName.IsEmpty() && realName != WithoutSlash() &&
           realName != VCombinePath(realFolder, name);
  }

  // Whether `place` is the root or a folder above it.
  bool HoldsRoot(const VString& place) const { return IsPathWithin(root, place); }
  bool HasSlash() const { return std::string_view(path).ends_with('/'); }
  std::string_view WithoutSlash() const {
    return std::string_view(path).substr(0, path.length() - HasSlash());
  }

  SftpChannelPointer channel;
  VString root, path;
  std::shared_ptr<VString> knownRoot;
  FinalLink finalLink;
  PathCompletion done;
  VString realRoot, realFolder, realName, realTarget;
  int unanswered = 0;
  void (LinkCheck::*whenAnswered)() = &LinkCheck::OnAnswered;
  Status outcome;  // the first failure, if any
  bool isLink = false;
};

}  // namespace

void CheckLinks(const SftpChannelPointer& channel, const VString& root,
                const std::shared_ptr<VString>& knownRoot, const VString& path, FinalLink finalLink,
                PathCompletion done) {
  const auto check = std::make_shared<LinkCheck>();
  check->channel = channel;
  check->root = root;
  check->knownRoot = knownRoot;
  check->path = path;
  check->finalLink = finalLink;
  check->done = std::move(done);
  check->Start();
}
