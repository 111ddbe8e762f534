#include "server/remote/LinkCheck.h"

#include <cerrno>

#include "Library/VUtils/system/Paths.h"
#include "server/vfs/PathSyntax.h"
#include "ssh/sftp/client/SftpClientMessages.h"

using namespace SSH2;

namespace {

// Sends its questions together: about the folder and the last name, then about a link's target.
struct LinkCheck : std::enable_shared_from_this<LinkCheck> {
  // The sink for one more answer, of which `keep` takes what it needs.
  auto Expect(auto keep) {
    ++unanswered;
    return [self = shared_from_this(), keep](const SftpReport& report, const auto& value) {
      keep(report, value);
      if (--self->unanswered == 0) self->OnAnswered();
    };
  }

  void Resolve(const VString& asked, VString& real) {
    channel->ResolveLinks(asked, Expect([this, &real](const SftpReport& report, const auto& found) {
                            if (found) real = found->name;
                            KeepFailure(report);
                          }));
  }

  void Locate(const VString& place) {
    Resolve(root, realRoot);
    Resolve(place, realPlace);
  }

  void KeepFailure(const SftpReport& report) {
    if (failure.Succeeded()) failure = Status(report);
  }

  void Start(LastName lastName) {
    const VString folder = VGetDirectoryPart(path);
    if (!IsPathWithin(root, folder)) Locate(folder);
    if (lastName == LastName::Followed || HasSlash()) {
      // A failure is left to the request: the name may be new, or the server may only take uploads.
      channel->LStat(VString(WithoutSlash()), 0,
                     Expect([this](const SftpReport&, const auto& found) {
                       isLink = found && found->type == SftpFileType::SymbolicLink;
                     }));
    }
    usesTarget = lastName == LastName::Followed;
    if (unanswered == 0) done({}, path);
  }

  void OnAnswered() {
    if (channel->IsClosed()) return done(Status(msg::SftpChannelClosed), {});
    if (!failure) return done(failure, {});
    if (!IsPathWithin(realPlace, realRoot)) return done(Status(ENOENT), {});
    if (!isLink) return done({}, path);
    if (std::exchange(isLinkFollowed, true)) {
      return done({}, !usesTarget ? path : HasSlash() ? realPlace + VString("/") : realPlace);
    }
    // Of a link to nothing, some servers give the name itself.
    channel->Stat(path, 0,
                  Expect([this](const SftpReport& report, const auto&) { KeepFailure(report); }));
    Locate(path);
  }

  bool HasSlash() const { return std::string_view(path).ends_with('/'); }
  std::string_view WithoutSlash() const {
    return std::string_view(path).substr(0, path.length() - HasSlash());
  }

  SftpChannelPointer channel;
  VString root, path;
  PathCompletion done;
  VString realRoot, realPlace;  // both empty while nothing had to be located
  int unanswered = 0;
  Status failure;
  bool isLink = false, isLinkFollowed = false, usesTarget = false;
};

}  // namespace

void CheckLinks(const SftpChannelPointer& channel, const VString& root, const VString& path,
                LastName lastName, PathCompletion done) {
  if (IsPathWithin(root, path)) return done({}, path);  // the administrator's own
  const auto check = std::make_shared<LinkCheck>();
  check->channel = channel;
  check->root = root;
  check->path = path;
  check->done = std::move(done);
  check->Start(lastName);
}
