// The operations of a back end as SFTP requests.

#include <algorithm>
#include <cerrno>

#include "Library/VUtils/messages/PlatformMessages.h"
#include "Library/VUtils/system/Paths.h"
#include "Library/VUtils/text/Encoding.h"
#include "server/interfaces/LogTopics.h"
#include "server/remote/Later.h"
#include "server/remote/RemoteAnswers.h"
#include "server/remote/RemoteMessages.h"
#include "server/remote/RemoteSftpDirectoryHandle.h"
#include "server/remote/RemoteSftpFileHandle.h"
#include "server/remote/SftpVirtualRootConnection.h"
#include "server/users/UserPaths.h"
#include "server/vfs/NameRules.h"
#include "server/vfs/PathSyntax.h"
#include "server/vfs/VfsMessages.h"
#include "server/vfs/VirtualFileSystem.h"
#include "ssh/sftp/SftpAttribVersions.h"
#include "ssh/sftp/client/SftpClientMessages.h"

using namespace SSH2;

// Each request below comes through here: wait for the connection, run Locate, then let `send` make
// the real request with the path on the server. `Values` are the results that `done` takes beside
// the status; on failure they are passed default-made, so `done` mustn't use them before it has
// looked at the status.
template <class... Values, class Send>
void SftpVirtualRootConnection::Submit(const VString& path, FinalLink finalLink,
                                       std::function<void(const Status&, Values...)> done,
                                       Send send) {
  WhenReady([=, this, done = Later(std::move(done))](const Status& connected) {
    if (!connected) return done(connected, Values()...);
    Locate(path, finalLink, done, send);
  });
}

// Completes through `done` itself only on failure. On success it hands `done` on, and `send` must
// then see that it is called. It doesn't wait for the connection, so call it only from Submit or
// from within a sender, as Rename and CreateLink do for their second path.
template <class... Values, class Send>
void SftpVirtualRootConnection::Locate(VString path, FinalLink finalLink,
                                       std::function<void(const Status&, Values...)> done,
                                       Send send) {
  // A copy, since ToServerPath converts in place and directory_ must stay as it is for the next
  // request.
  VString root = directory_;
  if (!ToServerPath(*channel_, root) || !ToServerPath(*channel_, path)) {
    return done(Status::FromSystemResult(false), Values()...);
  }
  // The answer may come after the caller has let go of this object, and the senders capture a bare
  // `this`. So a reference is held until `send` has run.
  CheckLinks(channel_, root, knownRoot_, path, finalLink,
             [=, self = Self::Retain(this)](const Status& status, const auto& there) {
               if (!status) return done(status, Values()...);
               send(*there, done);
             });
}

// If a name exists already, servers of SFTP version 3 answer with a mere "failure". Callers must be
// able to tell this case from others. So this asks whether the name exists, and completes with
// EEXIST.
static SftpChannel::StatusSink ExplainExistingName(const SftpChannelPointer& channel,
                                                   const VString& path, StatusCompletion done) {
  // Later versions have a code of their own for an existing name, so their reports pass unchanged.
  if (channel->GetVersion() > 3) return ToStatusSink(std::move(done));
  return [=](const SftpReport& report) {
    // Other codes, such as "permission denied", already tell the cause and need no second request.
    if (report.GetExtraValue() != SSH_FX_FAILURE) return done(ToStatus(report));
    // LStat, not Stat: a link that leads nowhere takes up the name too. If nothing is found, the
    // first report is passed on, not that of this question.
    channel->LStat(path, 0, [=](const SftpReport& found, const auto&) {
      done(found == 0 ? Status(EEXIST) : ToStatus(report));
    });
  };
}

// The path may have led through a link to a file with another name, for which other rules hold.
Status SftpVirtualRootConnection::CheckNameForWriting(const VString& there) const {
  // `there` is in the server's form, so it is turned back before the session's rules are applied
  // to it.
  return CheckFileName(files_->GetSession(), FromServerPath(*channel_, there), msg::CreateFile);
}

// Whether `there` is the root's own folder and several users share it. Then one of them mustn't
// change its mode for all. `there` never lies above the root, but may end with a slash.
bool SftpVirtualRootConnection::IsSharedRoot(const VString& there) const {
  // Asks whether the root lies within `there`, not the reverse. With the root /srv/data this holds
  // for /srv/data and /srv/data/, but not for /srv/data/a. knownRoot_ is dereferenced unchecked,
  // so ask only from a sender, after CheckLinks has had it.
  return IsPathWithin(*knownRoot_, there) && !IsPersonalPath(settings_.directory);
}

// ---- Opening. ----

void SftpVirtualRootConnection::CreateFile(const VString& path, OpenRequest request,
                                           Completion<VUnknownPointer<IFileHandle>> done) {
  using namespace file_access;
  const uint32_t disposition = request.flags & open_flag::kDispositionMask;
  // kTruncateExisting is the highest disposition accepted. Anything above it is refused before the
  // connection is even waited for.
  if (disposition > open_flag::kTruncateExisting) return done(Status(EINVAL), {});
  // Of the client's flags, only the disposition goes to the server. Appending is derived from the
  // access instead: a client that may append but not write elsewhere gets atomic appending.
  const uint32_t flags =
      disposition | (IsOnlyAppending(request.access) ? +open_flag::kAppendAtomic : 0);
  // A new file never gets the set-ID bits from its creator. This must come before Submit, because
  // the sender copies `request`.
  request.attributes.permissions &= ~kSetIdBits;

  Submit(path, FinalLink::Followed, std::move(done), [=, this](const VString& there, auto opened) {
    // Creating or emptying a file changes it even if the client asks for read access alone, so the
    // name is checked then too.
    const bool mayWrite = IsCreating(flags) || IsEmptying(flags) || IsWriting(request.access);
    if (const Status allowed = mayWrite ? CheckNameForWriting(there) : Status(); !allowed) {
      return opened(allowed, {});
    }
    // The second argument is the file's new size, as in SetStat: an emptied file has 0 bytes.
    if (IsEmptying(flags)) ReadAhead::OnChange(*traffic_, 0);
    // All that the handle needs is captured now, as the server's answer comes later. `owner` keeps
    // the file system alive until then. `shown` is made from the path the client gave, not from
    // `there`.
    const auto finish = [=, owner = VUnknownPointer<VirtualFileSystem>::Retain(files_),
                         shown = settings_.Describe(path), isSharedRoot = IsSharedRoot(there),
                         traffic = traffic_](const SftpHandlePointer& file, uint64_t size) {
      const auto handle = MakeObject<RemoteSftpFileHandle>(*owner, file, request, size, traffic);
      handle->SetRealPath(shown);
      // SetStat refuses to change a shared root's access by path, and an open handle must keep to
      // the same rule.
      if (isSharedRoot) handle->ForbidAttributeChanges();
      opened({}, handle);
    };
    const StatusCompletion fail = [opened](const Status& status) { opened(status, {}); };
    // Only kCreateNew fails because the name exists, so only then is a second question worth its
    // round trip.
    const SftpChannel::StatusSink refuse = disposition == open_flag::kCreateNew
                                               ? ExplainExistingName(channel_, there, fail)
                                               : ToStatusSink(fail);

    channel_->Open(there, request.access, flags, request.attributes,
                   [=](const SftpReport& report, const SftpHandlePointer& file) {
                     if (!file) return refuse(report);
                     // The size serves reading ahead. Without read access it isn't needed, which
                     // saves a request.
                     if (!(request.access & file_access::kReadData)) {
                       return finish(file, ReadAhead::kUnknownSize);
                     }
                     // If the server can't describe the open file, the whole opening fails. If it
                     // answers but leaves out the size, the file opens with an unknown one.
                     file->GetChannel().FStat(*file, 0, [=](const SftpReport& known, auto found) {
                       if (!found) return fail(ToStatus(known));
                       finish(file,
                              found->Has(sftp_attr::kSize) ? found->size : ReadAhead::kUnknownSize);
                     });
                   });
  });
}

// Sends no request about the folder itself. Submit is used for its wait and its check of links, so
// a bad connection or a forbidden path shows up here and not at the first listing.
void SftpVirtualRootConnection::MakeDirectoryHandle(
    const VString& path, Completion<VUnknownPointer<IDirectoryHandle>> done) {
  // The handle passes `path` to this object's functions, so it can't take the path on the server.
  Submit(path, FinalLink::Followed, std::move(done), [=, this](const VString&, auto created) {
    const auto directory = MakeObject<RemoteSftpDirectoryHandle>(*files_, *this, *channel_, path);
    directory->SetRealPath(settings_.Describe(path));
    created({}, directory);
  });
}

// ---- Attributes. ----

void SftpVirtualRootConnection::Stat(const VString& path, uint32_t attributes,
                                     AttribCompletion done) {
  Submit(path, FinalLink::Followed, std::move(done), [=, this](const VString& there, auto answer) {
    // The server and the client may speak different versions of SFTP, so the answer is converted
    // to the version that files_ names.
    channel_->Stat(there, attributes, ToStatSink(std::move(answer), files_->GetAttributeVersion()));
  });
}

void SftpVirtualRootConnection::LStat(const VString& path, uint32_t attributes,
                                      AttribCompletion done) {
  // The final link isn't followed, so the answer describes the link and not its target.
  Submit(path, FinalLink::Itself, std::move(done), [=, this](const VString& there, auto answer) {
    channel_->LStat(there, attributes,
                    ToStatSink(std::move(answer), files_->GetAttributeVersion()));
  });
}

// Refusals are settled first, without a request. Then the set-ID bits and the rules for folders
// may require the type of the file, which costs an LStat before the change.
void SftpVirtualRootConnection::SetStat(const VString& path, const SftpAttrib& attributes,
                                        StatusCompletion done) {
  Submit(path, FinalLink::Followed, std::move(done), [=, this](const VString& there, auto answer) {
    Status allowed;
    if (IsSharedRoot(there) && attributes.SetsAccess()) allowed = Status(EACCES);
    // A new size changes the contents, so it counts as writing. The name is checked only if
    // nothing was refused before, so an earlier EACCES isn't overwritten by a success.
    if (attributes.Has(sftp_attr::kSize)) {
      if (allowed) allowed = CheckNameForWriting(there);
      ReadAhead::OnChange(*traffic_, attributes.size);
    }
    if (!allowed) return answer(allowed);
    const auto change = [=, this](const SftpAttrib& changes) {
      channel_->SetStat(there, changes, ToStatusSink(answer));
    };
    SftpAttrib wanted = attributes;
    // S_ISUID goes for files and folders alike. S_ISGID stays until the type is known.
    wanted.permissions &= ~S_ISUID;
    const bool keepsFolderAccess =
        wanted.SetsAccess() && !files_->MayChangeFolderAccess(/*areLocal=*/false);
    // `permissions` means something only if its flag is set, hence the test of both. A change to
    // mode 0644 goes out at once if folders may be changed; mode 02755 needs the LStat first.
    const bool setsGroupId = wanted.Has(sftp_attr::kPermissions) && wanted.permissions & S_ISGID;
    if (!setsGroupId && !keepsFolderAccess) return change(wanted);
    // S_ISGID on a folder only hands on the folder's group, so clients may set it. A folder that
    // may be another user's root keeps its mode and owner.
    channel_->LStat(there, sftp_attr::kPermissions,
                    [=](const SftpReport& report, const auto& found) {
                      // Without the type neither rule can be applied, so nothing is changed at
                      // all.
                      if (!found) return answer(ToStatus(report));
                      const bool isFolder = found->type == SftpFileType::Directory;
                      SftpAttrib changes = wanted;
                      // Mode 02755 becomes 0755 on a file and stays 02755 on a folder, unless the
                      // next line drops it.
                      if (!isFolder) changes.permissions &= ~kSetIdBits;
                      // Only the access is dropped. Other changes in the same request, such as
                      // times, still go to the server.
                      if (isFolder && keepsFolderAccess) changes.DropAccess();
                      change(changes);
                    });
  });
}

// Must not follow the final link, or there would be no link left to read. The target is the text
// stored in the link, converted but not resolved.
void SftpVirtualRootConnection::ReadLink(const VString& path, PathCompletion done) {
  Submit(path, FinalLink::Itself, std::move(done), [this](const VString& there, auto answer) {
    channel_->ReadLink(there, [answer, channel = channel_](const SftpReport& report, auto target) {
      if (!target) return answer(ToStatus(report), {});
      answer({}, FromServerPath(*channel, target->name));
    });
  });
}

void SftpVirtualRootConnection::Realpath(const VString& path, Completion<Canonical> done) {
  Submit(path, FinalLink::Followed, std::move(done), [this](const VString& there, auto answer) {
    // StatAlways asks for the attributes along with the name, so that one request fills both parts
    // of Canonical.
    channel_->RealPath(".", {there}, SftpChannel::Check::StatAlways,
                       [answer, channel = channel_, version = files_->GetAttributeVersion()](
                           const SftpReport& report, auto real) {
                         if (!real) return answer(ToStatus(report), {});
                         answer({}, Canonical{FromServerPath(*channel, real->name),
                                              ConvertFromServer(real->attributes, version)});
                       });
  });
}

void SftpVirtualRootConnection::GetSpaceAvailable(const VString& path, Completion<vfstat> done) {
  Submit(path, FinalLink::Followed, std::move(done), [this](const VString& there, auto answer) {
    // `space` is passed on after a failure too; the status tells whether it holds anything.
    channel_->StatVfs(there, [answer](const SftpReport& report, const auto& space) {
      answer(ToStatus(report), space);
    });
  });
}

// ---- Names. ----

// If the user has several roots on the server, a link in a path may lead from one into another one
// with other rights. Then a name behind a link is refused.
FinalLink SftpVirtualRootConnection::GetRuleForNewName() const {
  const auto isHere = [this](const VirtualDirectory& root) {
    return !root.isLocal && root.remote.IsOnServerOf(settings_);
  };
  // The count includes this root, so 2 means that another one lies on the same server. One remote
  // and one local root count as 1, and links on the way stay allowed.
  const bool isAlone = !files_ || std::ranges::count_if(files_->GetRoots(), isHere) < 2;
  return isAlone ? FinalLink::Itself : FinalLink::ItselfBehindNoLink;
}

void SftpVirtualRootConnection::CreateDirectory(const VString& path, const SftpAttrib& attributes,
                                                StatusCompletion done) {
  // With FinalLink::Itself a link of that name isn't followed, so the request meets the taken name
  // instead of creating a folder where the link leads.
  Submit(path, FinalLink::Itself, std::move(done), [=, this](const VString& there, auto answer) {
    channel_->MakeDir(there, attributes, ExplainExistingName(channel_, there, std::move(answer)));
  });
}

void SftpVirtualRootConnection::DeleteDirectory(const VString& path, StatusCompletion done) {
  // Following a final link here would remove the folder it leads to.
  Submit(path, FinalLink::Itself, std::move(done), [this](const VString& there, auto answer) {
    channel_->RemoveDir(there, ToStatusSink(std::move(answer)));
  });
}

void SftpVirtualRootConnection::DeleteFile(const VString& path, StatusCompletion done) {
  // Deleting a link removes the link and leaves its target alone.
  Submit(path, FinalLink::Itself, std::move(done), [this](const VString& there, auto answer) {
    channel_->Remove(there, ToStatusSink(std::move(answer)));
  });
}

// Both names are located before the one request is sent, the old one first. Either check may fail,
// and Locate then completes through the shared `answer`, so the rename isn't tried.
void SftpVirtualRootConnection::Rename(const VString& from, const VString& to, uint32_t flags,
                                       StatusCompletion done) {
  const FinalLink rule = GetRuleForNewName();
  Submit(from, rule, std::move(done), [=, this](const VString& oldPath, auto answer) {
    Locate(to, rule, answer, [=, this](const VString& newPath, auto) {
      // With kOverwrite an existing new name is no reason to fail, so there is nothing to explain.
      channel_->Rename(oldPath, newPath, flags,
                       flags & rename_flag::kOverwrite
                           ? ToStatusSink(answer)
                           : ExplainExistingName(channel_, newPath, answer));
    });
  });
}

void SftpVirtualRootConnection::CreateLink(const VString& link, const VString& target,
                                           bool symbolic, StatusCompletion done) {
  const FinalLink rule = GetRuleForNewName();
  Submit(link, rule, std::move(done), [=, this](const VString& name, auto answer) {
    // A symbolic link holds mere text, which may be relative or lead nowhere. So it is converted
    // but not located; links are checked when a path leads through them.
    if (symbolic) {
      VString text = target;
      if (!ToServerPath(*channel_, text)) return answer(Status::FromSystemResult(false));
      return channel_->CreateLink(name, text, symbolic, ToStatusSink(answer));
    }
    // The server may follow links when it makes a hard link. So links are followed here, and the
    // new link is made to the file where they lead, if the rules allow that.
    Locate(target, FinalLink::Followed, answer, [=, this](const VString& file, auto) {
      // `file` is already in the server's form, and Locate converts its argument. Without turning
      // it back, the path would be converted twice. This second pass applies the rule for new
      // names to the place that the links led to.
      Locate(FromServerPath(*channel_, file), rule, answer, [=, this](const VString& place, auto) {
        // The file could be written through its new name, so the rules for its present name must
        // allow writing.
        const Status allowed = CheckNameForWriting(place);
        if (!allowed) return answer(allowed);
        channel_->CreateLink(name, place, symbolic, ToStatusSink(answer));
      });
    });
  });
}
