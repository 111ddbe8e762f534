#include "httpsd/methods/PropPatchProcessor.h"

#include <algorithm>
#include <cerrno>

#include "httpsd/message/HttpMessages.h"
#include "httpsd/methods/FileCalls.h"
#include "httpsd/text/HttpDate.h"
#include "server/vfs/CompletionWaiter.h"

// To set or to remove: removing the time is setting it to no date.
static std::optional<std::vector<const XmlNode*>> ListProperties(const XmlNode& update) {
  std::vector<const XmlNode*> properties;
  for (const XmlNode& change : update.children) {
    if (!change.Is("DAV:set") && !change.Is("DAV:remove")) return std::nullopt;
    for (const XmlNode& list : change.children) {
      if (list.children.empty()) return std::nullopt;
      for (const XmlNode& property : list.children) {
        if (property.localName.empty()) return std::nullopt;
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
  const auto properties = root ? ListProperties(*root) : std::nullopt;
  if (!properties) return RefuseMalformed(msg::XmlNotConforming);

  SSH2::SftpAttrib attributes(6);
  const Status opened =
      file_calls::Open(GetFiles(), path_, file_access::kWriteAttributes, handle_, attributes);
  if (!opened) {
    sink_.Log(topic::kHttps, msg::PropPatchFailed, path_, opened.GetReport());
    return sink_.SendError(MakeMessage(ENOENT), "PROPPATCH failure");
  }

  answer_.OpenResponse(file_calls::ToClient(path_), IsDirectory(attributes));
  Apply(*properties);
  sink_.Log(topic::kHttps, msg::PropPatchCalled, GetUserName(), path_);
  SendMultiStatus();
}

void PropPatchProcessor::Apply(MultiStatus::Properties properties) {
  const auto report = [this](HttpStatus status, MultiStatus::Properties named) {
    if (named.empty()) return;
    answer_.OpenPropStat(status, named);
    answer_.Close();
  };
  std::vector<const XmlNode*> times, others;
  for (const XmlNode* property : properties) {
    (property->Is("DAV:getlastmodified") ? times : others).push_back(property);
  }
  if (!others.empty()) {
    report(http_status::kForbidden, others);
    return report(http_status::kFailedDependency, times);
  }
  const bool isSet = std::ranges::all_of(
      times, [this](const XmlNode* time) { return SetLastModified(time->text); });
  report(isSet ? http_status::kOk : http_status::kForbidden, times);
}

bool PropPatchProcessor::SetLastModified(std::string_view date) {
  const auto time = ParseHttpDate(date);
  if (!time) return false;
  SSH2::SftpAttrib attributes(6);
  attributes.SetModifyTime({.seconds = *time});
  CompletionWaiter waiter;
  handle_->SetStat(attributes, waiter.GetCompletion());
  return waiter.Wait().Succeeded();
}
