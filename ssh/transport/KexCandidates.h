#pragma once

#include <vector>

#include "ssh/transport/IKexMethod.h"

namespace SSH2 {

// Finds out which of the configured key-exchange methods can be offered. Each method is asked, and
// may answer later.
class KexCandidates {
 public:
  KexCandidates(IKexTransport& transport, IPacketPump& pump) : transport_(transport), pump_(pump) {}

  // False when the user cancelled. Further calls do nothing until Clear.
  bool Start(const VString& methods, ITransportConfig* config);
  // The answer of a method that was asked. True when it was the last one due.
  bool OnAnswer(const char* method, bool include);
  void Clear();

  bool IsReady() const { return pending_ == 0; }
  int GetPendingCount() const { return pending_; }
  VString GetNames() const;                                      // once it is ready
  bool AllowsNullHostKey() const { return allowsNullHostKey_; }  // one of them does

 private:
  struct Candidate {
    VString name;             // empty: it isn't offered
    KexMethodPointer method;  // while its answer is due
  };

  bool Ask(Candidate& candidate, ITransportConfig* config);
  void Include(const IKexMethod& method);
  void Drop(Candidate& candidate, uint32_t reason);
  void FinishOne();

  IKexTransport& transport_;
  IPacketPump& pump_;
  std::vector<Candidate> candidates_;
  int pending_ = 0;  // answers that are due, and one more while Start asks
  bool allowsNullHostKey_ = false;
};

}  // namespace SSH2
