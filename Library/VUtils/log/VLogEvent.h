#pragma once

#include "Library/VUtils/net/IInternetAddress.h"
#include "Library/VUtils/reports/VReportMessageParams.h"
#include "Library/VUtils/system/VTime.h"

// What a record of the log is about; each destination writes the topics that it lists.
namespace topic {
inline constexpr int32_t kError = 0;
inline constexpr int32_t kWarning = 1;
inline constexpr int32_t kInformation = 2;
inline constexpr int32_t kDebug = 3;
inline constexpr int32_t kConnection = 100;
inline constexpr int32_t kAuthentication = 101;
}  // namespace topic

// The text of a report as the log has it. Inserts may be names that clients have chosen: a line end
// in one shows as «\n» and begins no line.
std::wstring GetRecordText(const IReportMessageParams& message);

// One record of the log: the columns of a W3C line. It holds a report message or a plain text;
// setting one clears the other.
class VLogEvent {
 public:
  VLogEvent();  // stamped with the present time
  explicit VLogEvent(int32_t topic) : VLogEvent() { topic_ = topic; }

  VFileTime GetTime() const { return time_; }
  void SetTime(VFileTime time) { time_ = time; }
  uint32_t GetSessionId() const { return sessionId_; }
  void SetSessionId(uint32_t id) { sessionId_ = id; }
  int32_t GetTopic() const { return topic_; }
  void SetTopic(int32_t topic) { topic_ = topic; }
  const IInternetAddress* GetClientAddress() const { return client_.Get(); }
  void SetClientAddress(IInternetAddress* address) { client_ = address; }
  const IInternetAddress* GetServerAddress() const { return server_.Get(); }
  void SetServerAddress(IInternetAddress* address) { server_ = address; }
  const VUnicodeString& GetUserName() const { return userName_; }
  void SetUserName(const wchar_t* name) { userName_ = name; }
  const VUnicodeString& GetMethod() const { return method_; }
  void SetMethod(const wchar_t* method) { method_ = method; }
  const VUnicodeString& GetUriStem() const { return uriStem_; }
  void SetUriStem(const wchar_t* path) { uriStem_ = path; }
  int32_t GetStatus() const { return status_; }
  void SetStatus(int32_t status) { status_ = status; }
  uint64_t GetBytesReceived() const { return bytesReceived_; }
  void SetBytesReceived(uint64_t bytes) { bytesReceived_ = bytes; }
  uint64_t GetBytesSent() const { return bytesSent_; }
  void SetBytesSent(uint64_t bytes) { bytesSent_ = bytes; }

  const VReportMessageParams* GetReportMessage() const;  // null when a text is held
  void SetReportMessage(const IReportMessageParams& message);
  const std::wstring& GetMessageText() const { return messageText_; }
  void SetMessageText(std::wstring text);
  std::wstring GetText() const;  // of whichever is held, for a record

 private:
  VFileTime time_;
  uint32_t sessionId_ = 0;
  int32_t topic_ = topic::kInformation;
  AddressPointer client_;
  AddressPointer server_;
  VUnicodeString userName_, method_, uriStem_;
  int32_t status_ = 0;
  uint64_t bytesReceived_ = 0, bytesSent_ = 0;
  std::optional<VReportMessageParams> report_;
  std::wstring messageText_;
};

using ILogEvent = VLogEvent;  // no program uses this name yet
