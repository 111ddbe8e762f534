/*
 * Answers MKCOL: tests the body and the conditions, creates the directory, and turns the status
 * into a response.
 */
#include "httpsd/methods/MkcolProcessor.h"

#include <cerrno>

#include "httpsd/message/HttpMessages.h"
#include "httpsd/text/UrlText.h"
#include "server/vfs/FileCalls.h"

void MkcolProcessor::ProcessData(HttpData& data) {
  // Comes before any change, so that a refused request leaves no directory behind. With
  // Body::Ignored, a body makes no difference.
  if (body_ == Body::Refused && data.HasBody()) {
    return sink_.LogAndSendError(MakeMessage(msg::MkcolHasBody), "Unsupported MKCOL request body.");
  }
  if (!CheckConditions()) return;
  const Status status =
      file_calls::CreateDirectory(GetFiles(), StripTrailingSlashes(path_), SSH2::SftpAttrib());
  if (status) return SendEmptyResponse(http_status::kCreated);

  sink_.Log(topic::kHttps, msg::MkcolFailed, path_, status.GetReport());
  // Only the message depends on the error; the log gets the full report.
  sink_.SendError(status.GetId() == ENOENT   ? MakeMessage(msg::MkcolParentMissing)
                  : status.GetId() == EEXIST ? MakeMessage(msg::MkcolPathInUse)
                                             : status.GetReport(),
                  "The directory failed to be created.");
}
