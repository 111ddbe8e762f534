#pragma once

#include <map>
#include <optional>
#include <vector>

#include "httpsd/methods/MultiStatus.h"
#include "ssh/sftp/SftpAttrib.h"

// The properties that a PROPFIND asks for. Those that the server has are all read from the file; it
// stores none. Most file systems don't tell when a file was created, and not every file has a tag.
class PropFindRequest {
 public:
  // Nothing for a request that breaks the rules. No element at all asks for all. The elements must
  // last.
  static std::optional<PropFindRequest> Parse(const XmlNode* root);

  void AddResponse(MultiStatus& answer, std::string_view path, const SSH2::SftpAttrib& attributes);

 private:
  bool ParseChoice(const XmlNode& choice);
  bool ParsePropList(const XmlNode& list);
  const NamedProperties& FindMissing(uint32_t lacking);

  uint32_t wanted_ = 0;  // a bit for each known property
  bool wantsValues_ = false, wantsNames_ = false;
  std::vector<const XmlNode*> unknown_;
  std::map<uint32_t, const XmlNode*> optional_;  // named ones that a file may lack, by their bits
  std::map<uint32_t, NamedProperties> missing_;  // of those that were named, by what a file lacks
};
