/*
 * Works out which of the configured key-exchange methods can be offered. Start turns the list into
 * candidates and asks each one; those that can't tell at once keep their method object until
 * OnAnswer settles them. A counter tracks the answers still to come. A rejected candidate keeps
 * its place with an empty name, as callers are looping over the list at that time.
 */
#include "ssh/transport/KexCandidates.h"

#include "Library/VUtils/text/Tokenize.h"
#include "ssh/packet/SshMessages.h"

namespace SSH2 {

bool KexCandidates::Start(const VString& methods, ITransportConfig* config) {
  // A repeated Start keeps the earlier candidates and answers; a new list needs Clear first.
  if (!candidates_.empty()) return true;
  VArray<VString> names;
  VSplitString(methods.c_str(), names, ',');
  for (const VString& name : names) {
    // Older peers know this method only by the name that it had before it became a standard.
    if (name == "curve25519-sha256") candidates_.push_back({"curve25519-sha256@libssh.org", {}});
    // The alias goes in ahead of the standard name, and each of the two is asked separately.
    candidates_.push_back({name, {}});
  }

  allowsNullHostKey_ = false;
  // The extra one stands for the loop below and keeps the count above zero until every method was
  // asked. With two methods, the second pending, it goes 1, 2, 1, 2, and FinishOne leaves 1 for
  // OnAnswer.
  pending_ = 1;
  for (Candidate& candidate : candidates_) {
    if (!Ask(candidate, config)) return false;
  }
  FinishOne();
  return true;
}

bool KexCandidates::Ask(Candidate& candidate, ITransportConfig* config) {
  if (candidate.name == "diffie-hellman-group-exchange-sha1" && !pump_.SupportsNewGroupExchange()) {
    Drop(candidate, msg::KexMethodFilteredForPeer);
    return true;
  }
  const KexMethodPointer method = CreateKexMethod(candidate.name.c_str(), transport_);
  if (!method) {
    Drop(candidate, msg::KexMethodFilteredUnknown);
    return true;
  }
  if (!method->Initialize(config)) return false;

  // Counted and stored before asking, so that an answer arriving during CheckAvailable finds its
  // candidate.
  ++pending_;
  candidate.method = method;
  switch (method->CheckAvailable()) {
    case IKexMethod::Availability::Pending:
      return true;
    case IKexMethod::Availability::Include:
      Include(*method);
      break;
    case IKexMethod::Availability::Exclude:
      Drop(candidate, msg::KexMethodFilteredUnsupported);
      break;
  }
  candidate.method.Release();
  --pending_;
  return true;
}

void KexCandidates::Include(const IKexMethod& method) {
  allowsNullHostKey_ = allowsNullHostKey_ || method.AllowsNullHostKey();
}

void KexCandidates::Drop(Candidate& candidate, uint32_t reason) {
  pump_.Trace(kLevelEvents, L"%1", VReportMessageParams(reason).With(candidate.name).GetText());
  candidate.name.Empty();
}

bool KexCandidates::OnAnswer(const char* method, bool include) {
  pump_.Trace(kLevelDetails, L"Kex filter %1!hs! completes: %2", method,
              include ? L"INCLUDE" : L"DISCARD");
  for (Candidate& candidate : candidates_) {
    // Only a waiting candidate holds a method, so a repeated or unknown answer changes nothing and
    // returns false.
    if (!candidate.method || candidate.name != method) continue;
    if (include) {
      Include(*candidate.method);
    } else {
      candidate.name.Empty();
    }
    candidate.method.Release();
    FinishOne();
    return IsReady();
  }
  return false;
}

void KexCandidates::FinishOne() {
  --pending_;
  pump_.Trace(kLevelDetails, L"Pending Kex Filters: %1!d!", pending_);
}

void KexCandidates::Clear() {
  candidates_.clear();
  pending_ = 0;
}

VString KexCandidates::GetNames() const {
  VArray<VString> names;
  for (const Candidate& candidate : candidates_) names.Add(candidate.name);
  return VJoinStrings(names, ",");
}

}  // namespace SSH2
