#pragma once

#include <vector>

#include "Library/VUtils/log/VLogEvent.h"
#include "Library/VUtils/objects/VUnknown.h"

// A place that log records go to. It writes only the topics in its own table, which also names
// them. Its failures are not returned to the caller but logged to its fallback destination.
class VReportMessageDestination : public VUnknown<IUnknown> {
 public:
  // The fallback may be null. The error topic is added to its table.
  explicit VReportMessageDestination(const wchar_t* name = L"",
                                     VReportMessageDestination* fallback = nullptr);

  virtual void ReportMessage(const IReportMessageParams& message) = 0;
  virtual void LogEvent(const VLogEvent& event) = 0;
  // Called in a forked child after its loop is reset. Drops unwritten lines: the parent has them.
  virtual void ResetAfterFork() {}

  void AddTopic(int32_t topic, const wchar_t* name);
  bool HasTopic(int32_t topic) const;
  const wchar_t* GetTopicName(int32_t topic) const;  // "Unknown" when it isn't listed
  void ClearTopics() { topics_.clear(); }
  const VUnicodeString& GetName() const { return name_; }

 protected:
  // Hands the message to LogEvent as a record; its session number is the one that the text begins
  // with.
  void ReportAsLogEvent(const IReportMessageParams& message);
  void ReportToFallback(int32_t topic, VReportMessageParams message);
  // A tab before each further line keeps it from looking like a record of its own. Names that
  // clients send may hold escape sequences: control characters become dots.
  static std::wstring MakeRecordText(std::wstring_view text, const wchar_t* indent = L"\t");

 private:
  struct Topic {
    int32_t number;
    VUnicodeString name;
  };

  const Topic* FindTopic(int32_t topic) const;

  VUnicodeString name_;
  std::vector<Topic> topics_;
  VUnknownPointer<VReportMessageDestination> fallback_;
};
