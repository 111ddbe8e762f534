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

// Sends its questions together: about the folder and the last name, then about a link's target.
struct LinkCheck : std::enable_shared_from_this<LinkCheck> {
  // Returns the sink for one more answer, from which `keep` takes what it needs.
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
    Resolve(IsPathWithin(root, directory) ? root : directory, realFolder);
    // Failures of these two are left to the request that follows: the name may be new, or the
    // server may only take uploads.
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

    if (IsPathWithin(root, path)) return done({}, path);
    if (!IsPathWithin(realFolder, realRoot)) return done(Status(ENOENT), {});
    // Another root of the user may show the folder to which the link leads, with other rights.
    const bool isElsewhere = lastName == LastName::ItselfBehindNoLink &&
                             !IsPathWithin(NormalizePath(MovePath(realFolder, realRoot, root)),
                                           NormalizePath(VGetDirectoryPart(path)));
    if (isElsewhere) return done(Status(EACCES), {});
    const bool isItself = lastName != LastName::Followed && !HasSlash();
    if (isLink ? isItself : !IsFollowedUnseen()) return done({}, path);
    // For a link to nothing, some servers resolve the path to the link itself.
    channel->Stat(path, 0,
                  Expect([this](const SftpReport& report, const auto&) { KeepFailure(report); }));
    Resolve(path, realTarget);
    whenAnswered = &LinkCheck::OnTargetKnown;
  }

  void OnTargetKnown() {
    if (channel->IsClosed()) return done(Status(msg::SftpChannelClosed), {});
    if (!outcome) return done(outcome, {});
    if (!IsPathWithin(realTarget, realRoot)) return done(Status(ENOENT), {});
    if (lastName != LastName::Followed) return done({}, path);
    done({}, HasSlash() ? realTarget + VString("/") : realTarget);
  }

  // Some servers follow links even in LSTAT and REMOVE, and only REALPATH shows it. Other servers
  // resolve folders alone, and answer with the path of a file as it was asked.
  bool IsFollowedUnseen() const {
    VString name;
    VSplitPath(path, name);
    return !realName.IsEmpty() && realName != WithoutSlash() &&
           realName != VCombinePath(realFolder, name);
  }

  bool HasSlash() const { return std::string_view(path).ends_with('/'); }
  std::string_view WithoutSlash() const {
    return std::string_view(path).substr(0, path.length() - HasSlash());
  }

  SftpChannelPointer channel;
  VString root, path;
  std::shared_ptr<VString> knownRoot;
  LastName lastName;
  PathCompletion done;
  VString realRoot, realFolder, realName, realTarget;
  int unanswered = 0;
  void (LinkCheck::*whenAnswered)() = &LinkCheck::OnAnswered;
  Status outcome;  // the first failure, if any
  bool isLink = false;
};

}  // namespace

void CheckLinks(const SftpChannelPointer& channel, const VString& root,
                const std::shared_ptr<VString>& knownRoot, const VString& path, LastName lastName,
                PathCompletion done) {
  const auto check = std::make_shared<LinkCheck>();
  check->channel = channel;
  check->root = root;
  check->knownRoot = knownRoot;
  check->path = path;
  check->lastName = lastName;
  check->done = std::move(done);
  check->Start();
}
