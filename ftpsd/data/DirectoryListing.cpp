#include "ftpsd/data/DirectoryListing.h"

#include "Library/VUtils/messages/PlatformMessages.h"
#include "Library/VUtils/text/Encoding.h"
#include "Library/VUtils/text/Wildcard.h"
#include "ftpsd/protocol/Facts.h"
#include "ftpsd/protocol/Words.h"
#include "server/vfs/FileCalls.h"
#include "server/vfs/SftpLongName.h"

static constexpr size_t kBytesPerWrite = 16 * 1024;

Status DirectoryListing::Open() {
  std::string_view path = request_.path;
  const Status status = OpenList(path);
  if (status || request_.kind != TransferKind::List || !path.starts_with('-')) return status;
  // Options of ls, which change nothing here.
  return OpenList(TakeUpTo(path, ' ') ? path : "");
}

Status DirectoryListing::OpenList(std::string_view text) {
  pattern_.Empty();
  // MLSD is given a directory, whatever characters its name has.
  if (request_.kind != TransferKind::Mlsd && text.find_first_of("*?") != text.npos) {
    const size_t cut = text.find_last_of("/\\");
    pattern_ = ToWide(text.substr(cut + 1));
    text = cut == text.npos ? "" : cut == 0 ? "/" : text.substr(0, cut);
  }
  const VString path(text.empty() ? "." : text);

  SSH2::SftpAttrib attributes(kAttributeVersion);
  if (const Status status = file_calls::Stat(files_, path, attributes); !status) return status;
  if (attributes.type != SSH2::SftpFileType::Directory) {
    AddLine(path, attributes);
    end_ = Status(msg::NoMoreFiles);
    return {};
  }
  return file_calls::OpenDirectory(files_, path, directory_);
}

Status DirectoryListing::Move(IBuffer& block) {
  for (bool isFirst = true; end_ && lines_.size() < kBytesPerWrite; isFirst = false) {
    // The event loop doesn't run in this one, which may be long: the pattern may match none of very
    // many names.
    if (!isFirst && files_.GetSession().IsEnding()) return Status(ECANCELED);
    ReadEntries();
  }
  if (lines_.empty()) return end_.GetId() == msg::NoMoreFiles ? Status(msg::EndOfFile) : end_;
  block.SetDataLength(0);
  block.Append(lines_.data(), lines_.size());
  lines_.clear();
  return {};
}

void DirectoryListing::ReadEntries() {
  std::vector<DirectoryEntry> entries;
  end_ = file_calls::GetNextEntries(*directory_, entries);
  for (const DirectoryEntry& entry : entries) {
    if (pattern_.IsEmpty() ||
        VMatchWildcard(pattern_, ToWide(entry.name), files_.IsCaseSensitive())) {
      AddLine(entry.name, entry.attributes);
    }
  }
}

void DirectoryListing::AddLine(const VString& path, const SSH2::SftpAttrib& attributes) {
  const VString name = encoding_.ShowPath(path);
  VString line = name;
  if (request_.kind == TransferKind::List) {
    line = VUnicodeToUTF8(FormatSftpLongName(ToWide(name), attributes, long_name::kColumns));
  } else if (request_.kind == TransferKind::Mlsd) {
    line = FormatFactEntry(request_.facts | fact::kInListing, attributes, name);
  }
  lines_ += encoding_.EncodeLine(line) + "\r\n";
}

Status DirectoryListing::Close(uint32_t) {
  if (directory_) (void)directory_->Close(0);  // it was only read
  return {};
}
