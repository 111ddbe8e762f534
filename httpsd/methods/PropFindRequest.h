#pragma once

#include <optional>
#include <vector>

#include "httpsd/methods/MultiStatus.h"
#include "ssh/sftp/SftpAttrib.h"

// The properties that a PROPFIND asks for. The server stores none, but makes them from the file's
// attributes. A file may lack some, such as the time of its creation.
class PropFindRequest {
 public:
  // Returns nothing if the request doesn't have the form that RFC 4918 demands. A request without
  // elements asks for all properties.
  static std::optional<PropFindRequest> Parse(const XmlNode* root);
  bool NamesTooManyProperties() const { return unknown_.AreTooMany(); }

  void AddResponse(MultiStatus& answer, std::string_view path,
                   const SSH2::SftpAttrib& attributes) const;

 private:
  using Elements = std::vector<const XmlNode*>;
  bool ParseChoice(const XmlNode& choice, Elements& unknown);
  bool ParsePropList(const XmlNode& list, Elements& unknown);

  // A bit for each known property. `named_` has those that the client asks for by name: the answer
  // tells which of them a file lacks.
  uint32_t wanted_ = 0, named_ = 0;
  bool wantsValues_ = false, wantsNames_ = false;
  NamedProperties unknown_;
};
