#include "httpsd/methods/PropFindRequest.h"

#include <algorithm>

#include "httpsd/message/HttpMessages.h"
#include "httpsd/text/AsciiText.h"
#include "httpsd/text/HttpDate.h"
#include "httpsd/text/MimeTypes.h"
#include "httpsd/text/UrlText.h"
#include "server/vfs/FileCalls.h"

namespace {

struct Resource {
  std::string_view path;
  const SSH2::SftpAttrib& attributes;
};

struct Property {
  std::string name;
  std::string (*getText)(const Resource&) = nullptr;  // null where it has none
  bool showsKind = false;
  uint32_t source = 0;  // the attribute that a file may lack
};

const Property kProperties[] = {
    {"creationdate",
     [](const Resource& of) {
       return FormatUtcTime(of.attributes.createTime.seconds, "%Y-%m-%dT%H:%M:%SZ");
     },
     false, SSH2::sftp_attr::kCreateTime},
    {"displayname", [](const Resource& of) { return std::string(GetLastComponent(of.path)); }},
    {"getcontentlanguage"},
    {"getcontentlength",
     [](const Resource& of) { return std::to_string(of.path == "/" ? 0 : of.attributes.size); }},
    {"getcontenttype",
     [](const Resource& of) {
       return std::string(IsDirectory(of.attributes) ? "" : GetMimeTypeForPath(of.path));
     }},
    {"getetag"},
    {"getlastmodified",
     [](const Resource& of) { return FormatHttpDate(of.attributes.modifyTime.seconds); }},
    {"resourcetype", nullptr, true},
};
constexpr uint32_t kAllProperties = (1 << std::size(kProperties)) - 1;

bool Has(const SSH2::SftpAttrib& attributes, const Property& property) {
  return property.source == 0 || attributes.Has(property.source);
}

void AddValue(XmlWriter& answer, const Property& property, const Resource& resource) {
  const std::string name = "D:" + property.name;
  if (property.getText) return answer.AddElement(name, property.getText(resource));
  answer.Open(name);
  if (property.showsKind && IsDirectory(resource.attributes)) answer.AddElement("D:collection");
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
  for (const XmlNode& choice : root->children) {
    if (!request.ParseChoice(choice)) return std::nullopt;
  }
  if (request.wanted_ == 0 && !request.wantsNamesOnly_) return std::nullopt;

  std::vector<const XmlNode*>& named = request.unknown_;
  request.missing_ = request.missingWithDate_ = NamedProperties(named);
  if (request.creationDate_) {
    named.push_back(request.creationDate_);
    request.missingWithDate_ = NamedProperties(named);
  }
  return request;
}

bool PropFindRequest::ParseChoice(const XmlNode& choice) {
  if (choice.Is("DAV:prop")) return !wantsNamesOnly_ && ParsePropList(choice);
  if (choice.Is("DAV:allprop")) wanted_ = kAllProperties;
  if (choice.Is("DAV:propname")) wantsNamesOnly_ = true;
  return wanted_ == 0 || !wantsNamesOnly_;
}

bool PropFindRequest::ParsePropList(const XmlNode& list) {
  for (const XmlNode& element : list.children) {
    if (!element.children.empty() || element.localName.empty()) return false;
    const auto known = std::ranges::find_if(
        kProperties, [&](const Property& property) { return element.Is("DAV:" + property.name); });
    if (known == std::end(kProperties)) {
      unknown_.push_back(&element);
    } else {
      wanted_ |= 1 << (known - kProperties);
      if (known->source != 0) creationDate_ = &element;
    }
  }
  return true;
}

void PropFindRequest::AddResponse(MultiStatus& answer, std::string_view path,
                                  const SSH2::SftpAttrib& attributes) const {
  const bool hasDate = attributes.Has(SSH2::sftp_attr::kCreateTime);
  const NamedProperties& missing = hasDate ? missing_ : missingWithDate_;
  answer.OpenResponse(path, IsDirectory(attributes), missing.GetNamespaces());
  answer.OpenPropStat(http_status::kOk, [&] {
    for (size_t i = 0; i < std::size(kProperties); ++i) {
      if (wantsNamesOnly_) answer.AddElement("D:" + kProperties[i].name);
      if ((wanted_ >> i & 1) && Has(attributes, kProperties[i])) {
        AddValue(answer, kProperties[i], {path, attributes});
      }
    }
  });
  answer.Close();

  if (!missing.GetElements().empty()) {
    answer.OpenPropStat(http_status::kNotFound, missing);
    answer.AddElement("D:responsedescription",
                      Str::ToUtf8(VReportMessageParams(msg::PropertyMissing).GetSingleLineText()));
    answer.Close();
  }
  answer.Close();
}
