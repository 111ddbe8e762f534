#pragma once

#include <deque>

#include "httpsd/methods/PropFindRequest.h"
#include "httpsd/methods/PropertyProcessor.h"
#include "server/vfs/DirectoryReader.h"

// PROPFIND: the properties of a file or directory, and of what lies below it as deep as "Depth"
// says.
class PropFindProcessor final : public PropertyProcessor {
 public:
  explicit PropFindProcessor(IRequestProcessorSink& sink) : PropertyProcessor(sink, "PROPFIND") {}

  void End() override;

 private:
  struct Folder {
    Folder(VirtualFileSystem& files, HandlePointer directory, const std::string& itsPath);

    std::string path;
    DirectoryReader reader;
  };

  void ProcessRequest(const XmlNode* root) override;
  Status Enter(const std::string& path);
  bool HasMore() const override { return !folders_.empty(); }
  Status AddMore() override;
  void OnAnswered() override;
  Status AddNextMember();
  Status AddMember(const std::string& path, const SSH2::SftpAttrib& attributes);
  void AddUnreadableFolder(const std::string& path);
  void LogFailure(const std::string& path, const Status& status);

  std::optional<PropFindRequest> request_;
  std::deque<Folder> folders_;  // being read, each within the one before it
};
