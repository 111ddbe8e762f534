#include "ftpsd/data/DirectoryListing.h"

#include <algorithm>
#include <tuple>

#include "Library/VUtils/messages/PlatformMessages.h"
#include "Library/VUtils/text/Encoding.h"
#include "Library/VUtils/text/Wildcard.h"
#include "ftpsd/protocol/Facts.h"
#include "ftpsd/protocol/Words.h"
#include "server/vfs/CompletionWaiter.h"
#include "server/vfs/FileCalls.h"
#include "server/vfs/ListingLine.h"

static constexpr size_t kBytesPerWrite = 16 * 1024;
// Names must be in memory to be sorted. Larger folders are listed in the order of the disk.
static constexpr size_t kMostSorted = 1'000'000;

Status DirectoryListing::Open() {
  // MLSD takes no options and no pattern, so "-" and "*" belong to the name of its directory.
  const std::string_view given = request_.path;
  const VString path(request_.kind == TransferKind::Mlsd ? given : TakePattern(TakeOptions(given)));

  SSH2::SftpAttrib attributes;
  const VString folder = path.IsEmpty() ? "." : path;
  if (const Status status = file_calls::Stat(files_, folder, attributes); !status) return status;
  if (!IsDirectory(attributes)) {
    AddLine(path, attributes);
    return {};
  }
  if (folder != ".") prefix_ = std::string_view(path).ends_with('/') ? path : path + "/";
  VUnknownPointer<IDirectoryHandle> directory;
  const Status status = file_calls::OpenDirectory(files_, folder, directory);
  if (status) {
    entries_ = std::make_unique<DirectoryReader>(
        files_, directory, [this](std::string_view name) { return IsWanted(name); });
  }
  return status;
}

// Takes the options of `ls` off the path. Clients send them to every server.
std::string_view DirectoryListing::TakeOptions(std::string_view path) {
  // A folder may be called «-old». If NLST took that for an option, it would list the current
  // folder, and a client that wants to empty «-old» would delete the wrong files. But the first
  // word of LIST is always an option if it begins with "-".
  bool mayBeName = request_.kind == TransferKind::Nlst;
  SSH2::SftpAttrib attributes;
  while (path.starts_with('-') && !(mayBeName && file_calls::Stat(files_, path, attributes))) {
    const std::string_view option = TakeField(path, ' ');
    if (option == "--") break;
    const auto has = [&](char letter) { return option.find(letter) != option.npos; };
    showsDots_ |= has('a');
    showsHidden_ |= has('a') || has('A');
    isByTime_ |= has('t');
    isReversed_ |= has('r');
    mayBeName = true;
  }
  return path;
}

// Takes a pattern off the path, and returns the folder whose names must match it.
std::string_view DirectoryListing::TakePattern(std::string_view path) {
  if (path.find_first_of("*?") == path.npos) return path;
  SSH2::SftpAttrib attributes;
  if (file_calls::Stat(files_, path, attributes) && IsDirectory(attributes)) return path;
  const size_t cut = path.find_last_of("/\\");
  pattern_ = ToWide(path.substr(cut + 1));
  return cut == path.npos ? "" : cut == 0 ? "/" : path.substr(0, cut);
}

Status DirectoryListing::Read(IBuffer& block) {
  while (entries_ && lines_.size() < kBytesPerWrite) {
    const DirectoryEntry* const entry = NextEntry();
    if (!entry) break;
    AddEntry(*entry);
  }
  if (lines_.empty()) {
    const Status end = entries_ ? entries_->GetEndStatus() : Status();
    return end ? Status(msg::EndOfFile) : end;
  }
  block.SetDataLength(0);
  block.Append(lines_.data(), lines_.size());
  lines_.clear();
  return {};
}

bool DirectoryListing::IsWanted(std::string_view name) const {
  if (request_.kind == TransferKind::Mlsd) return true;
  // Some clients take "." and ".." for subfolders, and descend for ever.
  const bool areDotsWanted = showsDots_ && request_.kind == TransferKind::List;
  if (!areDotsWanted && !DirectoryReader::IsMember(name)) return false;
  if (pattern_.IsEmpty()) return showsHidden_ || !name.starts_with('.');
  return VMatchWildcard(pattern_, ToWide(name), /*caseSensitive=*/true);
}

const DirectoryEntry* DirectoryListing::NextEntry() {
  if (!hasReadSorted_) ReadSorted();
  return nextSorted_ < sorted_.size() ? &sorted_[nextSorted_++] : entries_->Next();
}

void DirectoryListing::ReadSorted() {
  static constexpr SSH2::SftpAttribTime kNoTime;
  hasReadSorted_ = true;
  while (sorted_.size() < kMostSorted) {
    const DirectoryEntry* const entry = entries_->Next();
    if (!entry) break;
    sorted_.push_back(*entry);
  }
  if (sorted_.size() == kMostSorted) return;
  std::ranges::sort(sorted_, {}, [this](const DirectoryEntry& entry) {
    const auto& [seconds, nanoseconds] = isByTime_ ? entry.attributes.modifyTime : kNoTime;
    return std::tuple(~seconds, ~nanoseconds, std::string_view(entry.name));  // the newest first
  });
  if (isReversed_) std::ranges::reverse(sorted_);
}

// MLSD can't name a link's target, and clients that mirror by MLSD leave out links. So a link to a
// file is listed as that file. A link to a folder stays a link: a client that walks through the
// tree, perhaps to delete it, would go on in the link's target.
void DirectoryListing::AddEntry(const DirectoryEntry& entry) {
  SSH2::SftpAttrib file;
  const bool isLinkToFile = request_.kind == TransferKind::Mlsd &&
                            entry.attributes.type == SSH2::SftpFileType::SymbolicLink &&
                            file_calls::Stat(files_, prefix_ + entry.name, file) &&
                            file.type == SSH2::SftpFileType::Regular;
  AddLine(entry.name, isLinkToFile ? file : entry.attributes);
}

void DirectoryListing::AddLine(const VString& path, const SSH2::SftpAttrib& attributes) {
  VString line = encoding_.PathToUserLocale(path);
  if (request_.kind == TransferKind::List) {
    if (attributes.type == SSH2::SftpFileType::SymbolicLink) line += FindTarget(prefix_ + path);
    line = VUnicodeToUTF8(FormatListingLine(ToWide(line), attributes, listing_line::kColumns));
  } else if (request_.kind == TransferKind::Mlsd) {
    line = FormatFactEntry(request_.facts | fact::kInListing, attributes, line);
  } else if (entries_) {
    line = encoding_.PathToUserLocale(prefix_ + path);  // clients send it back as it is
  }
  lines_ += encoding_.EncodeLine(line) + "\r\n";
}

// Returns nothing if the link leads out of the client's roots: the client mustn't learn what lies
// outside them.
VString DirectoryListing::FindTarget(const VString& link) const {
  VirtualFileSystem::RealPath at;
  if (!files_.VirtualToRealPath(link, at)) return "";
  VString target;
  if (!WaitFor(target, [&](auto done) { files_.ReadLink(link, done); })) return "";
  return " -> " + encoding_.PathToUserLocale(target);
}
