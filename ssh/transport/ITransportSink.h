#pragma once

#include "Library/VUtils/reports/VReportMessageParams.h"
#include "ssh/transport/VConfigFixupOffer.h"

namespace SSH2 {

enum class CloseInitiator { Nobody = 0, ThisSide = 1, Peer = 2, SmartCardRemoved = 3 };

enum class TransportPhase { KeyExchangeExpected = 1, KeyExchange = 3, Connection = 4 };

// Where a text comes from.
enum TraceFlags : uint32_t {
  kFromPeer = 0,  // a DEBUG message of the peer
  kToPeer = 1,    // a DEBUG message to the peer; none is reported yet
  kLocal = 2,     // a trace of this side, also of what it receives
  kTraceError = 3,
  kAlwaysDisplay = 0x10,  // added if the peer asks to show its text at any level
};

// Peer's DISCONNECT said «Change of username or service not allowed».
inline constexpr uint32_t kCloseChangeNotAllowed = 1;

// Receives a transport's events and traces.
class ITransportSink : public IUnknown {
 public:
  virtual void OnConnected() = 0;  // the log-in is done
  // Once, at the end. `offer` proposes other algorithms after a failed negotiation, or is null.
  virtual void OnClosed(const IReportMessageParams& error, CloseInitiator initiator, uint32_t flags,
                        const VConfigFixupOffer* offer) = 0;
  virtual void OnStateChange(TransportPhase phase) = 0;
  virtual void OnReportMessage(const IReportMessageParams& message, int level, uint32_t flags) = 0;
  virtual bool OnDebugText(const VUnicodeString& text, int level,
                           uint32_t flags) = 0;  // true: taken
  virtual int GetDebugLevel() = 0;
};

}  // namespace SSH2
