/*
 * Carries out a PROPPATCH, in which only the time of the last change can be set. The form of the
 * XML, the number of properties and the request's conditions are checked before the file is
 * opened, so a refusal at that stage leaves it untouched. Apply then makes the change through the
 * open handle and writes the outcome into the answer, which is sent last.
 */
#include "httpsd/methods/PropPatchProcessor.h"

#include <cerrno>

#include "httpsd/message/HttpMessages.h"
#include "httpsd/text/HttpDate.h"
#include "server/vfs/FileCalls.h"

// Lists the properties to set and those to remove. An element that asks to remove the time has no
// text, so SetLastModified refuses it as a malformed date.
static std::optional<std::vector<const XmlNode*>> ListProperties(const XmlNode& update) {
  std::vector<const XmlNode*> properties;
  for (const XmlNode& change : update.children) {
    if (!change.Is("DAV:set") && !change.Is("DAV:remove")) return std::nullopt;
    for (const XmlNode& list : change.children) {
      if (list.children.empty()) return std::nullopt;
      for (const XmlNode& property : list.children) {
        if (property.localName.empty()) return std::nullopt;
        // These pointers lead into the XML document, which the base class keeps only until
        // ProcessRequest returns.
        properties.push_back(&property);
      }
    }
  }
  return properties;
}

void PropPatchProcessor::ProcessData(HttpData& data) {
  if (!data.HasBody()) return RefuseMalformed(msg::PropPatchHasNoBody);
  PropertyProcessor::ProcessData(data);
}

void PropPatchProcessor::ProcessRequest(const XmlNode* root) {
  if (root && !root->Is("DAV:propertyupdate")) return RefuseMalformed(msg::PropertyUpdateMissing);
  // A body without elements has no root, and is refused in the same way as a malformed list.
  const auto properties = root ? ListProperties(*root) : std::nullopt;
  if (!properties) return RefuseMalformed(msg::XmlNotConforming);
  if (NamedProperties(*properties).AreTooMany()) return RefuseTooMany();
  if (!CheckConditions()) return;

  SSH2::SftpAttrib attributes;
  const Status opened = file_calls::Open(
      GetFiles(), path_, {.access = file_access::kWriteAttributes}, handle_, attributes);
  if (!opened) {
    sink_.Log(topic::kHttps, msg::PropPatchFailed, path_, opened.GetReport());
    // The client is told ENOENT whatever the cause was; the real status goes only to the log.
    return sink_.SendError(MakeMessage(ENOENT), "PROPPATCH failure");
  }

  answer_.OpenResponse(file_calls::ToClient(path_), IsDirectory(attributes));
  Apply(*properties);
  sink_.Log(topic::kHttps, msg::PropPatchCalled, GetUserName(), path_);
  (void)SendMultiStatus();  // only AddMore can fail, and there is no more to add
}

void PropPatchProcessor::Apply(const std::vector<const XmlNode*>& properties) {
  const auto report = [this](HttpStatus status, const std::vector<const XmlNode*>& list) {
    if (list.empty()) return;
    const NamedProperties named(list);
    answer_.OpenPropStat(
        status, [&] { answer_.AddWritten(named.GetElements()); }, named.GetNamespaces());
    answer_.Close();
  };
  std::vector<const XmlNode*> times, others;
  for (const XmlNode* property : properties) {
    (property->Is("DAV:getlastmodified") ? times : others).push_back(property);
  }
  // It is all or nothing: if a request names getlastmodified and displayname, displayname gets 403
  // and getlastmodified 424, and SetLastModified isn't called.
  if (!others.empty()) {
    report(http_status::kForbidden, others);
    return report(http_status::kFailedDependency, times);
  }
  report(SetLastModified(times) ? http_status::kOk : http_status::kForbidden, times);
}

// If there are several dates, the last one counts. If one can't be read, nothing is changed.
bool PropPatchProcessor::SetLastModified(const std::vector<const XmlNode*>& dates) {
  std::optional<int64_t> time;
  for (const XmlNode* date : dates) {
    time = ParseHttpDate(date->text);
    if (!time) return false;
  }
  // Without dates there is nothing to do, which counts as success. Apply then reports nothing,
  // because its list is empty.
  if (!time) return true;
  SSH2::SftpAttrib attributes;
  attributes.SetModifyTime({.seconds = *time});
  return file_calls::SetStat(*handle_, attributes).Succeeded();
}
