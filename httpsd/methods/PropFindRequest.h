#pragma once

#include <optional>
#include <vector>

#include "httpsd/methods/MultiStatus.h"
#include "ssh/sftp/SftpAttrib.h"

// The properties that a PROPFIND asks for. The server has six, all read from the file, and stores
// none. Most file systems don't tell when a file was created.
class PropFindRequest {
 public:
  // Nothing for a request that breaks the rules. No element at all asks for all. The elements must
  // last.
  static std::optional<PropFindRequest> Parse(const XmlNode* root);

  void AddResponse(MultiStatus& answer, std::string_view path,
                   const SSH2::SftpAttrib& attributes) const;

 private:
  bool ParseChoice(const XmlNode& choice);
  bool ParsePropList(const XmlNode& list);

  uint32_t wanted_ = 0;  // a bit for each of the six
  bool wantsValues_ = false, wantsNames_ = false;
  std::vector<const XmlNode*> unknown_;
  const XmlNode* creationDate_ = nullptr;  // where it is asked for by name
  // What a file lacks of those that were named, whether its date is known or not.
  NamedProperties missing_, missingWithDate_;
};
