#include "server/interfaces/SessionLog.h"

#include <algorithm>

// What clients send may be long, and a few bytes of theirs may unfold to it: the log would fill the
// disk. A user's paths are kept, and so is what the debug log shows of packets.
static void SetMessage(VLogEvent& event, const IReportMessageParams& message, bool isOfStranger) {
  const size_t longest = isOfStranger ? 1'000 : 10'000;
  const auto& inserts = message.GetInserts();
  const auto isShort = [longest](const VUnicodeString& text) { return text.length() <= longest; };
  if (event.GetTopic() == topic::kDebug || std::ranges::all_of(inserts, isShort)) {
    return event.SetReportMessage(message);
  }

  VReportMessageParams cut(message.GetMessageId(), message.GetModule());
  for (const VUnicodeString& text : inserts) {
    cut.AddInsert(isShort(text) ? text : text.Left(longest) + L"...");
  }
  event.SetReportMessage(cut);
}

VLogEvent MakeSessionEvent(const IClientSession& session, int32_t topic,
                           const IReportMessageParams& message) {
  VLogEvent event(topic);
  session.SetLogEventInfo(event);
  SetMessage(event, message, !session.GetUser()->IsEnvironmentBuilt());
  return event;
}

void LogForSession(const IClientSession& session, int32_t topic,
                   const IReportMessageParams& message) {
  PostLogEvent(MakeSessionEvent(session, topic, message));
}
