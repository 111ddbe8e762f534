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

struct Resource {
  std::string_view path;
  const SSH2::SftpAttrib& attributes;
  std::string entityTag;
};

struct Property {
  std::string name;
  std::string (*getText)(const Resource&);     // null for the kind, which is an element
  bool (*isThere)(const Resource&) = nullptr;  // null where no file lacks it
};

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
     }},
    {"getetag", [](const Resource& of) { return of.entityTag; },
     [](const Resource& of) { return !of.entityTag.empty(); }},
    {"getlastmodified",
     [](const Resource& of) { return FormatHttpDate(of.attributes.modifyTime.seconds); }},
    {"resourcetype", nullptr},
};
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
  for (const XmlNode& choice : root->children) {
    if (!request.ParseChoice(choice)) return std::nullopt;
  }
  if (request.wantsValues_ == request.wantsNames_) return std::nullopt;
  return request;
}

bool PropFindRequest::ParseChoice(const XmlNode& choice) {
  const bool isList = choice.Is("DAV:prop"), isForAll = choice.Is("DAV:allprop");
  if (isForAll) wanted_ = kAllProperties;
  wantsValues_ |= isList || isForAll;
  wantsNames_ |= choice.Is("DAV:propname");
  return !isList || ParsePropList(choice);
}

bool PropFindRequest::ParsePropList(const XmlNode& list) {
  for (const XmlNode& element : list.children) {
    if (!element.children.empty() || element.localName.empty()) return false;
    const auto known = std::ranges::find_if(
        kProperties, [&](const Property& property) { return element.Is("DAV:" + property.name); });
    if (known == std::end(kProperties)) {
      unknown_.push_back(&element);
    } else {
      const uint32_t property = 1 << (known - kProperties);
      wanted_ |= property;
      if (known->isThere) optional_[property] = &element;
    }
  }
  return true;
}

const NamedProperties& PropFindRequest::FindMissing(uint32_t lacking) {
  uint32_t key = 0;
  for (const auto& [property, element] : optional_) key |= property & lacking;
  const auto [missing, isNew] = missing_.try_emplace(key);
  if (isNew) {
    std::vector<const XmlNode*> named = unknown_;
    for (const auto& [property, element] : optional_) {
      if (property & key) named.push_back(element);
    }
    missing->second = NamedProperties(named);
  }
  return missing->second;
}

void PropFindRequest::AddResponse(MultiStatus& answer, std::string_view path,
                                  const SSH2::SftpAttrib& attributes) {
  const Resource resource = {path, attributes, MakeEntityTag(attributes)};
  const uint32_t lacking = FindLacking(resource);
  const NamedProperties& missing = FindMissing(lacking);
  answer.OpenResponse(path, IsDirectory(attributes), missing.GetNamespaces());
  const uint32_t found = wanted_ & ~lacking;
  if (found != 0 || missing.GetElements().empty()) {
    answer.OpenPropStat(http_status::kOk, [&] {
      for (size_t i = 0; i < std::size(kProperties); ++i) {
        if (wantsNames_) answer.AddElement("D:" + kProperties[i].name);
        if (found >> i & 1) AddValue(answer, kProperties[i], resource);
      }
    });
    answer.Close();
  }
  if (!missing.GetElements().empty()) {
    answer.OpenPropStat(http_status::kNotFound, missing);
    answer.AddElement("D:responsedescription",
                      Str::ToUtf8(VReportMessageParams(msg::PropertyMissing).GetSingleLineText()));
    answer.Close();
  }
  answer.Close();
}
