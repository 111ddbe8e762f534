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
  // A HEAD without the "/" is redirected to the name with it, as by other web servers. Otherwise
  // lftp takes the folder for a file, and writes into the folder above. The address is relative: if
  // it began with "/", lftp would add the user's password to it, and print it.
  if (IsHead() && !sink_.IsBrowser() && !path_.ends_with('/')) {
    HttpPacket packet = CreateResponsePacket(http_status::kMovedPermanently);
    packet.SetHeader(HttpPacket::Group::General, "Location",
                     PercentEncode(GetLastComponent(file_calls::ToClient(path_))) + "/");
    return AnswerHead(std::move(packet));
  }
  path_ = std::string(StripTrailingSlashes(path_));
  listing_ = sink_.IsBrowser() ? &kXmlListing : &kHtmlListing;
  // The answer has no "Last-Modified": mirrors would take the list for unchanged although files in
  // the folder have changed.
  HttpPacket packet = CreateResponsePacket(http_status::kOk);
  packet.SetContentType(listing_->contentType);
  packet.SetHeader(HttpPacket::Group::General, "Transfer-Encoding", "chunked");
  if (IsHead()) return AnswerHead(std::move(packet));

  directory_.emplace(GetFiles(), std::move(handle_),
                     MakeListedNamesFilter(GetFiles(), path_, Parent::Shown));
  chunk_ = listing_->header(file_calls::ToClient(path_), GetFiles().IsTopDirectory(VString(path_)));
  sink_.SendPacket(std::move(packet));
  SendEntries();
}

void GetProcessor::SendEntries() {
  // An empty chunk, for an entry that isn't shown, would end the body.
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
    chunk_ += listing_->footer;
    SendChunk(chunk_);
    SendChunk({});
    sink_.Log(topic::kHttps, msg::ListingProvided, path_);
    Finish();
  }
}

void GetProcessor::AddEntry(const DirectoryEntry& entry) {
  SSH2::SftpAttrib target;
  const SSH2::SftpAttrib* const shown =
      listing_->showsAllTypes
          ? &entry.attributes
          : FindListedAttributes(GetFiles(), JoinPath(path_, entry.name), entry.attributes, target);
  if (!shown) return;
  chunk_ += listing_->entry(file_calls::ToClient(path_), {PathToClient(entry.name), *shown});
}
