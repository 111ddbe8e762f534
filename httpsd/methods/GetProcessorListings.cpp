#include <algorithm>

#include "httpsd/message/HttpMessages.h"
#include "httpsd/methods/GetProcessor.h"
#include "httpsd/methods/ListedAttributes.h"
#include "httpsd/methods/ListedNames.h"
#include "httpsd/text/UrlText.h"
#include "server/vfs/ClientNames.h"
#include "server/vfs/FileCalls.h"
#include "server/vfs/VirtualFileSystem.h"

// Sending the listing of a directory, in chunks.

void GetProcessor::BeginListing() {
  // If a folder's path lacks the "/" at its end, a HEAD is redirected to the path with it, as by
  // other web servers. If it weren't, lftp would take the folder for a file, and write into the
  // folder above. The new address is relative: if it began with "/", lftp would add the user's
  // password to it, and print it.
  if (IsHead() && !sink_.IsBrowser() && !path_.ends_with('/')) {
    HttpPacket packet = CreateResponsePacket(http_status::kMovedPermanently);
    packet.SetHeader(HttpPacket::Group::General, "Location",
                     PercentEncode(GetLastComponent(file_calls::ToClient(path_))) + "/");
    return AnswerHeadRequest(std::move(packet));
  }
  path_ = std::string(StripTrailingSlashes(path_));
  // A browser shows the browser client's page, whose scripts ask for the listing as XML.
  format_ = sink_.IsBrowser() ? &kXmlListing : &kHtmlListing;
  // The answer has no "Last-Modified": programs that mirror the folder would take the list for
  // unchanged although files in it have changed.
  HttpPacket packet = CreateResponsePacket(http_status::kOk);
  packet.SetContentType(format_->contentType);
  packet.SetHeader(HttpPacket::Group::General, "Transfer-Encoding", "chunked");
  if (IsHead()) return AnswerHeadRequest(std::move(packet));

  directory_.emplace(GetFiles(), std::move(handle_),
                     MakeListedNamesFilter(GetFiles(), path_, Parent::Shown));
  chunk_ = format_->header(file_calls::ToClient(path_), GetFiles().IsTopDirectory(VString(path_)));
  sink_.SendPacket(std::move(packet));
  SendEntries();
}

void GetProcessor::SendEntries() {
  // At least 1: an entry that isn't shown adds nothing, and an empty chunk would end the body.
  const size_t threshold =
      std::max<size_t>(1, GetFiles().GetSession().GetConfig()->HTTPChunkSizeThreshold);
  while (directory_ && sink_.CanSend()) {
    if (const DirectoryEntry* entry = directory_->Next()) {
      AddEntry(*entry);
      if (chunk_.size() >= threshold) SendChunk(std::exchange(chunk_, {}));
      continue;
    }
    // If a client took a part of the list for all of it, it would delete its copies of the other
    // files.
    if (const Status status = directory_->GetEndStatus(); !status) {
      sink_.Log(topic::kHttps, msg::GetOpenFailed, path_, status.GetReport());
      return BreakOff();
    }
    directory_.reset();
    chunk_ += format_->footer;
    SendChunk(chunk_);
    SendChunk({});
    sink_.Log(topic::kHttps, msg::ListingProvided, path_);
    Finish();
  }
}

void GetProcessor::AddEntry(const DirectoryEntry& entry) {
  SSH2::SftpAttrib target;
  const SSH2::SftpAttrib* const shown =
      format_->showsAllTypes
          ? &entry.attributes
          : FindListedAttributes(GetFiles(), JoinPath(path_, entry.name), entry.attributes, target);
  if (!shown) return;
  chunk_ += format_->entry(file_calls::ToClient(path_), {PathToClient(entry.name), *shown});
}
