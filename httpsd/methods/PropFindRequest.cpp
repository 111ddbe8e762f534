/*
 * Turns the XML of a PROPFIND into bit masks over a table of known properties, and writes a
 * resource's entry in the answer from them. Parse comes first and fills the masks; AddResponse
 * then reads them for one resource after another and leaves them unchanged. Bit i stands for row i
 * of the table, in the masks as well as in the output. Elements that the table lacks are kept
 * apart and answered as not found.
 */
#include "httpsd/methods/PropFindRequest.h"

#include <algorithm>

#include "httpsd/message/HttpMessages.h"
#include "httpsd/methods/EntityTag.h"
#include "httpsd/text/AsciiText.h"
#include "httpsd/text/HttpDate.h"
#include "httpsd/text/MimeTypes.h"
#include "httpsd/text/UrlText.h"
#include "server/vfs/FileCalls.h"

namespace {

// Borrows the path and the attributes, so it must not outlive the AddResponse call that builds it.
struct Resource {
  std::string_view path;
  const SSH2::SftpAttrib& attributes;
  std::string entityTag;
};

struct Property {
  std::string name;
  std::string (*getText)(const Resource&);     // null for the resource type, which is an element
  bool (*isThere)(const Resource&) = nullptr;  // null if every file has it
};

// A row's place decides its bit and its place in the answer: "getetag" is row 4, so its bit is 16.
const Property kProperties[] = {
    {"creationdate",
     [](const Resource& of) {
       return FormatUtcTime(of.attributes.createTime.seconds, "%Y-%m-%dT%H:%M:%SZ");
     },
     [](const Resource& of) { return of.attributes.Has(SSH2::sftp_attr::kCreateTime); }},
    {"displayname", [](const Resource& of) { return std::string(GetLastComponent(of.path)); }},
    {"getcontentlength",
     [](const Resource& of) { return std::to_string(of.path == "/" ? 0 : of.attributes.size); }},
    {"getcontenttype",
     [](const Resource& of) {
       return std::string(IsDirectory(of.attributes) ? "" : GetMimeTypeForPath(of.path));
     },
     // An unknown type isn't sent: file managers would use it instead of looking at the name.
     [](const Resource& of) {
       return IsDirectory(of.attributes) || GetMimeTypeForPath(of.path) != kUnknownMimeType;
     }},
    {"getetag", [](const Resource& of) { return of.entityTag; },
     [](const Resource& of) { return !of.entityTag.empty(); }},
    {"getlastmodified",
     [](const Resource& of) { return FormatHttpDate(of.attributes.modifyTime.seconds); }},
    {"resourcetype", nullptr},
};
// Seven rows give (1 << 7) - 1 = 127, which is bits 0 to 6.
constexpr uint32_t kAllProperties = (1 << std::size(kProperties)) - 1;

uint32_t FindLacking(const Resource& resource) {
  uint32_t lacking = 0;
  for (size_t i = 0; i < std::size(kProperties); ++i) {
    const auto isThere = kProperties[i].isThere;
    if (isThere && !isThere(resource)) lacking |= 1 << i;
  }
  return lacking;
}

void AddValue(XmlWriter& answer, const Property& property, const Resource& resource) {
  const std::string name = "D:" + property.name;
  if (property.getText) return answer.AddElement(name, property.getText(resource));
  // A directory gets D:collection inside this element; for a file it stays empty, which says that
  // it is no collection.
  answer.Open(name);
  if (IsDirectory(resource.attributes)) answer.AddElement("D:collection");
  answer.Close();
}

}  // namespace

std::optional<PropFindRequest> PropFindRequest::Parse(const XmlNode* root) {
  PropFindRequest request;
  if (!root) {
    request.wanted_ = kAllProperties;
    return request;
  }
  if (!root->Is("DAV:propfind")) return std::nullopt;
  Elements unknown;
  for (const XmlNode& choice : root->children) {
    if (!request.ParseChoice(choice, unknown)) return std::nullopt;
  }
  request.unknown_ = NamedProperties(unknown);
  // A propfind with none of the three choices leaves both false and is refused too. "prop" beside
  // "allprop" sets only wantsValues_, so that pair passes.
  if (request.wantsValues_ == request.wantsNames_) return std::nullopt;  // one, not both
  return request;
}

bool PropFindRequest::ParseChoice(const XmlNode& choice, Elements& unknown) {
  const bool isList = choice.Is("DAV:prop"), isForAll = choice.Is("DAV:allprop");
  if (isForAll) wanted_ = kAllProperties;
  wantsValues_ |= isList || isForAll;
  wantsNames_ |= choice.Is("DAV:propname");
  return !isList || ParsePropList(choice, unknown);
}

bool PropFindRequest::ParsePropList(const XmlNode& list, Elements& unknown) {
  for (const XmlNode& element : list.children) {
    if (element.localName.empty()) return false;
    const auto known = std::ranges::find_if(
        kProperties, [&](const Property& property) { return element.Is("DAV:" + property.name); });
    if (known == std::end(kProperties)) {
      unknown.push_back(&element);
    } else {
      named_ |= 1 << (known - kProperties);
    }
  }
  wanted_ |= named_;
  return true;
}

void PropFindRequest::AddResponse(MultiStatus& answer, std::string_view path,
                                  const SSH2::SftpAttrib& attributes) const {
  const Resource resource = {path, attributes, MakeEntityTag(attributes)};
  // If a client names displayname (2) and getetag (16), wanted_ and named_ are 18. For a file that
  // lacks only the tag, lacking is 16: found is 2, and the tag is reported as not found. After
  // "allprop" alone named_ is 0, so what a file lacks is left out silently.
  const uint32_t lacking = FindLacking(resource), found = wanted_ & ~lacking;
  const bool hasMissing = !unknown_.GetElements().empty() || (named_ & lacking) != 0;
  const auto addEach = [&](uint32_t properties, const auto& add) {
    for (size_t i = 0; i < std::size(kProperties); ++i) {
      if (properties >> i & 1) add(kProperties[i]);
    }
  };
  const auto addName = [&](const Property& property) { answer.AddElement("D:" + property.name); };

  answer.OpenResponse(path, IsDirectory(attributes), unknown_.GetNamespaces());
  // With "propname" or an empty "prop", nothing is found and nothing is missing. The second test
  // still opens a propstat then, since the response would otherwise have none.
  if (found != 0 || !hasMissing) {
    answer.OpenPropStat(http_status::kOk, [&] {
      if (wantsNames_) addEach(kAllProperties, addName);
      addEach(found, [&](const Property& property) { AddValue(answer, property, resource); });
    });
    answer.Close();
  }
  if (hasMissing) {
    answer.OpenPropStat(http_status::kNotFound, [&] {
      answer.AddWritten(unknown_.GetElements());
      addEach(named_ & lacking, addName);
    });
    answer.AddElement("D:responsedescription",
                      Str::ToUtf8(VReportMessageParams(msg::PropertyMissing).GetSingleLineText()));
    answer.Close();
  }
  answer.Close();
}
