#pragma once

#include <functional>
#include <optional>

#include "Library/VUtils/reports/VReportMessageParams.h"
#include "ssh/sftp/SftpAttrib.h"

// How an operation on files ended: success, or why not. The identifier of a failure is an errno or
// a message.
class [[nodiscard]] Status {
 public:
  Status() = default;
  explicit Status(uint32_t error) : report_(error) {}
  explicit Status(const VReportMessageParams& report) : report_(report) {}
  // The thread's last error unless `succeeded`.
  static Status FromSystemResult(bool succeeded);

  bool Succeeded() const { return report_.GetMessageId() == 0; }
  explicit operator bool() const { return Succeeded(); }
  uint32_t GetId() const { return report_.GetMessageId(); }
  const VReportMessageParams& GetReport() const { return report_; }

 private:
  VReportMessageParams report_;
};

// An operation calls its completion exactly once. For a local file it does so before it returns;
// for a remote root mostly later, from the event loop. The value is present on success only.
using StatusCompletion = std::function<void(const Status&)>;
template <class T>
using Completion = std::function<void(const Status&, std::optional<T>)>;
using AttribCompletion = Completion<SSH2::SftpAttrib>;
using PathCompletion = Completion<VString>;
