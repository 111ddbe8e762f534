#include "server/tervoxd/scp/ScpTransfer.h"

#include <algorithm>

#include "server/tervoxd/scp/ScpMessages.h"
#include "server/vfs/FileCalls.h"
#include "server/vfs/SystemPath.h"

void ScpTransfer::OnEof() {
  Abandon();
  client_.End();
}

bool ScpTransfer::TakeLine(Bytes& data) {
  constexpr size_t kLongestLine = 64 * 1024;
  const auto end = std::ranges::find(data, '\n');
  const bool isWhole = end != data.end();
  line_.append(data.begin(), end);
  data = {isWhole ? end + 1 : end, data.end()};
  if (line_.size() <= kLongestLine) return isWhole;
  RefuseLine(line_);
  return false;
}

void ScpTransfer::RefuseLine(std::string_view line) {
  constexpr size_t kMostShown = 200;
  client_.Fail(msg::ScpRecordMalformed, FromPeerPath(line.substr(0, kMostShown)));
}

ScpTransfer::Answer ScpTransfer::TakeAnswer(Bytes& data, const VString& path) {
  if (line_.empty()) {
    const uint8_t kind = data[0];
    if (kind == kScpOk) {
      data = data.subspan(1);
      return Answer::Success;
    }
    if (kind > kScpFatal) {
      char digits[3];
      snprintf(digits, sizeof digits, "%02x", kind);
      client_.Fail(msg::ScpAnswerInvalid, VString(digits));
      return Answer::Refusal;
    }
  }
  if (!TakeLine(data)) return Answer::Incomplete;
  const std::string line = std::exchange(line_, {});
  const VString text = FromPeerPath(line.substr(1));
  if (line[0] == kScpFatal) {
    client_.Fail(msg::ScpClientFailed, path, text);
  } else {
    client_.Warn(msg::ScpClientFailed, path, text);
  }
  return Answer::Refusal;
}

Status ScpTransfer::OpenFile(const VString& path, const OpenRequest& request,
                             VUnknownPointer<IFileHandle>& file) {
  HandlePointer handle;
  Status status = file_calls::CreateFile(files_, path, request, handle);
  if (status) {
    file = dynamic_cast<IFileHandle*>(handle.Get());
    if (!file) status = Status(EISDIR);
  }
  if (!status) {
    const bool isUpload = request.access & file_access::kWriteData;
    files_.FireFileTrigger(isUpload, path, status.GetId());
  }
  return status;
}
