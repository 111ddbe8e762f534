/*
 * Answers a DELETE: conditions first, then the refusal of roots, then the deletion through
 * Deletion::Run, with an empty 204 answer when all is gone. A refused root and a failed deletion
 * both go through Fail, which logs the message with the paths and gives the client only the cause.
 */
#include "httpsd/methods/DeleteProcessor.h"

#include "httpsd/message/HttpMessages.h"
#include "httpsd/methods/Conditions.h"
#include "server/vfs/Deletion.h"
#include "server/vfs/FileCalls.h"

static VReportMessageParams DescribeFailure(const Deletion& deletion, const std::string& path) {
  const VReportMessageParams& cause = deletion.status.GetReport();
  // A member goes first: its message names both paths, and refusedBy is then left out.
  if (!deletion.member.empty()) {
    return MakeMessage(msg::HttpDeleteMemberFailed, path, deletion.member, cause);
  }
  if (deletion.refusedBy.empty()) return MakeMessage(msg::HttpDeleteFailed, path, cause);
  return MakeMessage(msg::HttpDeleteRefused, path, deletion.refusedBy, cause);
}

void DeleteProcessor::ProcessData(HttpData&) {
  if (!CheckConditions()) return;
  // Must come before Run, which empties a directory before it tries to delete the directory
  // itself.
  if (file_calls::IsVirtualRootPath(GetFiles(), path_)) {
    const VReportMessageParams cause(msg::DeleteOfRoot);
    return Fail(MakeMessage(msg::HttpDeleteFailed, path_, cause), cause, "Unsupported DELETE");
  }
  const Deletion deletion = Deletion::Run(GetFiles(), path_);
  if (!deletion.status) {
    return Fail(DescribeFailure(deletion, path_), deletion.status.GetReport(),
                "Unable to delete resource.");
  }
  SendEmptyResponse(http_status::kNoContent);
}

void DeleteProcessor::Fail(const IReportMessageParams& messageForLog,
                           const IReportMessageParams& cause, std::string_view title) {
  sink_.Log(topic::kHttps, msg::HttpError, messageForLog);
  sink_.SendError(cause, title);
}
