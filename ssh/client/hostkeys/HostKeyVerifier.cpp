/*
 * Decides whether a server's key lets the key exchange go on. A certificate that names an
 * authority on record stands or falls by its own validity; from any other, the plain key is looked
 * up in the databases in their configured order, up to the first that has entries for the host.
 * When the key isn't found, the state of that search moves into a reference-counted decision
 * object, which asks the user and passes one answer to the transport. The list of databases is
 * built at the first look-up and then kept.
 */
#include "ssh/client/hostkeys/HostKeyVerifier.h"

#include <algorithm>

#include "Library/VUtils/system/VFileStatus.h"
#include "Library/VUtils/text/Tokenize.h"
#include "ssh/client/hostkeys/HostKeyMessages.h"
#include "ssh/keys/OpenSSHCertificate.h"

namespace SSH2 {

namespace {

// Where the search for a host ended without its key.
struct Search {
  HostKeyKind kind;
  std::optional<HostKeyDatabase> database;  // none when the configuration names none
  HostKeyDatabase::Entries entries;
  bool isOwnDatabase = true;
  bool isNewHost = false;
};

uint32_t ChooseMessage(const Search& search, bool hasAddress) {
  // A common database ends the search only when it has entries, so no count is needed here. With
  // no database at all, the defaults of Search lead to the texts for an unknown server.
  if (!search.isOwnDatabase) return msg::ServerKeyUnmatchedInCommon;
  switch (search.entries.size()) {
    case 0:
      return hasAddress ? msg::ServerUnknown : msg::ServerNameUnknown;
    case 1:
      return hasAddress ? msg::ServerKeyChanged : msg::ServerNameKeyChanged;
    default:
      return hasAddress ? msg::ServerKeyUnmatched : msg::ServerNameKeyUnmatched;
  }
}

HostKeyDoubt DescribeDoubt(const Search& search, const KnownHost& host, const PublicKey& key) {
  const bool hasAddress = !host.address.IsEmpty();  // a firewall may hide it
  // Saving needs one clear target: without an entry one is added, and a single entry gets the new
  // key. With two or more, nothing tells which of them the key should replace.
  HostKeyDoubt doubt{VReportMessageParams(ChooseMessage(search, hasAddress)), search.isNewHost,
                     search.database && search.isOwnDatabase && search.entries.size() <= 1};
  VUnicodeString warnings;
  key.AppendWarnings(warnings);
  // Whichever text was chosen gets the same four inserts in this order: name, address, port,
  // warnings.
  doubt.message.With(host.name).With(hasAddress ? host.address.c_str() : "firewall");
  doubt.message.AddFormattedInsert(L"%1!d!", host.port);
  doubt.message.With(warnings);
  return doubt;
}

// Has all that the user's answer needs, as the connection may be gone by then.
class Decision final : public VUnknown<IHostKeyDecision> {
 public:
  Decision(Search search, const KnownHost& host, const PublicKey& key,
           VUnknownPointer<IHostKeyUI> ui, IHostkeyProcessor* processor)
      : search_(std::move(search)),
        host_(host),
        key_(key.Clone()),
        doubt_(DescribeDoubt(search_, host, key)),
        ui_(std::move(ui)),
        processor_(VUnknownPointer<IHostkeyProcessor>::Retain(processor)) {}

  void Ask() {
    // An answer given during the call makes Finish release ui_, so this copy keeps the UI alive
    // until VerifyHostKey returns.
    const auto ui = ui_;
    if (ui) {
      ui->VerifyHostKey(doubt_, *key_, this);
    } else {
      RejectHostKey();
    }
  }

  void ContinueKeyExchange() override {
    if (const auto processor = Finish()) processor->ContinueKeyExchange();
  }
  void AcceptHostKey() override {
    // The test of processor_ keeps a second answer from saving again. It also vouches for ui_, as
    // Finish clears both together. A failed save is only shown, and the connection goes on.
    if (processor_ && doubt_.maySave && !Save()) ui_->ShowMessage(search_.database->GetLastError());
    ContinueKeyExchange();
  }
  void RejectHostKey() override {
    if (const auto processor = Finish()) processor->RejectHostKey();
  }

 private:
  // Relies on maySave: there is a database, and at most one entry.
  bool Save() {
    HostKeyDatabase& database = *search_.database;
    return search_.entries.empty() ? database.AddEntry(*key_, search_.kind, host_)
                                   : database.SaveEntryKey(search_.entries.front(), *key_);
  }
  VUnknownPointer<IHostkeyProcessor> Finish() {
    // Both pointers are given up before the processor is called, so a later answer gets null here
    // and does nothing.
    ui_.Release();
    return std::move(processor_);
  }

  // Must stay declared before doubt_, which is built from this member once the constructor's
  // argument has been moved away.
  Search search_;
  const KnownHost host_;
  const std::unique_ptr<PublicKey> key_;
  const HostKeyDoubt doubt_;
  VUnknownPointer<IHostKeyUI> ui_;
  VUnknownPointer<IHostkeyProcessor> processor_;  // until the answer
};

KnownHost ToKnownHost(const IHostKeyVerifier::Host& host) {
  return {host.name, host.address ? host.address->ToNarrowString(/*withPort=*/false) : VString(),
          host.port};
}

bool HoldsKey(HostKeyDatabase& database, const HostKeyDatabase::Entries& entries,
              const PublicKey& key) {
  return std::ranges::any_of(
      entries, [&](const HostKeyEntry& entry) { return database.EntryHasKey(entry, key); });
}

}  // namespace

std::vector<HostKeyDatabase>& HostKeyVerifier::GetDatabases() {
  if (databases_) return *databases_;
  databases_.emplace();
  VArray<VUnicodeString> parts;
  // «A;;B» gives the folders A and B, since empty parts are erased. B, the last, is the user's own
  // and is kept even if it doesn't exist yet; A is dropped when it is missing.
  VSplitString(pump_.GetConfig()->GetHostKeyDatabasePath().c_str(), parts, L';');
  std::vector<VUnicodeString> folders(parts.begin(), parts.end());
  std::erase(folders, VUnicodeString());
  for (const VUnicodeString& folder : folders) {
    const VUnicodeString& expanded = databases_->emplace_back(folder).GetFolder();
    pump_.Trace(kLevelEvents, expanded == folder ? L"SEARCH: %1" : L"SEARCH: %1 (%2)", folder,
                expanded);
    // A look-up would create a missing folder with mode 0700. Made by root, the common folder would
    // then be closed to all other users.
    const bool isCommon = &folder != &folders.back();
    if (isCommon && !VFileStatus(expanded.c_str()).Exists()) databases_->pop_back();
  }
  return *databases_;
}

HostKeyDatabase::Entries HostKeyVerifier::Find(HostKeyDatabase& database, HostKeyKind kind,
                                               const KnownHost& host) {
  HostKeyDatabase::Entries entries = database.Find(kind, host);
  const VReportMessageParams& error = database.GetLastError();
  // An error is only traced, and the search goes on with the entries that were returned.
  if (error != 0) pump_.Trace(kLevelEvents, L"%1", error.GetSingleLineTextTrimmed());
  return entries;
}

VString HostKeyVerifier::GetKnownHostKeyAlgorithms(const Host& host) {
  VArray<VString> names;
  for (HostKeyDatabase& database : GetDatabases()) {
    for (const HostKeyEntry& entry : database.Find(HostKeyKind::SSH2, ToKnownHost(host))) {
      const auto key = database.LoadEntryKey(entry);
      if (!key) continue;
      const VString name = key->GetAlgorithmName();
      // An RSA key has one name but can sign in three ways, so all three are listed, the strongest
      // hash first. Entries with an RSA and an Ed25519 key give
      // «rsa-sha2-512,rsa-sha2-256,ssh-rsa,ssh-ed25519».
      names.Add(name == "ssh-rsa" ? "rsa-sha2-512,rsa-sha2-256,ssh-rsa" : name);
    }
  }
  return VJoinStrings(names, ",");
}

void HostKeyVerifier::VerifyHostKey(const PublicKey& key, const Host& server,
                                    IHostkeyProcessor* processor) {
  const KnownHost host = ToKnownHost(server);
  const auto* certificate = dynamic_cast<const OpenSSHCertificate*>(&key);
  const PublicKey* authority = certificate ? certificate->GetAuthority() : nullptr;
  // A certificate from an unknown authority isn't refused: the key inside it is checked like one
  // that came without a certificate.
  if (!authority || !IsKnownAuthority(*authority, host)) {
    return VerifyPlainKey(key.GetPlainKey(), host, processor);
  }

  // The check leaves its reason in the certificate, so it is made on a copy.
  SSHPacket blob;
  key.GetBlob(blob);
  VReportMessageParams error;
  const auto copy = ReadPublicKey(blob.GetView(), error);
  auto* checked = dynamic_cast<OpenSSHCertificate*>(copy.get());
  if (checked && checked->IsValidForHost(host.name.c_str())) {
    return processor->ContinueKeyExchange();
  }
  // Once the authority is known, a failed check is final. The plain key isn't tried and the user
  // isn't asked.
  pump_.Trace(kLevelEvents, L"%1",
              (checked ? checked->GetLastError() : error).GetSingleLineTextTrimmed());
  processor->OnCertificateAuthorityFailure();
}

bool HostKeyVerifier::IsKnownAuthority(const PublicKey& key, const KnownHost& host) {
  // Port 0 stands for an unknown port, so the port of this connection plays no part in finding an
  // authority.
  const KnownHost anyPort{host.name, host.address, 0};
  return std::ranges::any_of(GetDatabases(), [&](HostKeyDatabase& database) {
    return HoldsKey(database, Find(database, HostKeyKind::Authority, anyPort), key);
  });
}

// Entries are stored with the host's address. An impostor who leads a known name to another address
// must not pass for a new host, so entries of the name count whatever their address.
bool HostKeyVerifier::IsNameKnownWithOtherKeys(HostKeyKind kind, const KnownHost& host,
                                               const PublicKey& key) {
  bool isNameKnown = false;
  for (HostKeyDatabase& database : GetDatabases()) {
    const HostKeyDatabase::Entries entries = database.Find(kind, {host.name, {}, host.port});
    if (HoldsKey(database, entries, key)) return false;
    isNameKnown = isNameKnown || !entries.empty();
  }
  return isNameKnown;
}

void HostKeyVerifier::VerifyPlainKey(const PublicKey& key, const KnownHost& host,
                                     IHostkeyProcessor* processor) {
  Search search;
  search.kind = pump_.GetProtocolVersion() == 1 ? HostKeyKind::SSH1 : HostKeyKind::SSH2;
  for (HostKeyDatabase& database : GetDatabases()) {
    search.entries = Find(database, search.kind, host);
    if (HoldsKey(database, search.entries, key)) return processor->ContinueKeyExchange();
    // A copy, because the decision may outlive this verifier. Each round replaces it, so it ends
    // as the database that was searched last, the one `entries` came from.
    search.database.emplace(database);
    search.isOwnDatabase = &database == &GetDatabases().back();
    // The user's own database, the last one, can't overrule the entry of a common one.
    if (!search.entries.empty()) break;
  }
  search.isNewHost = search.entries.empty() && !IsNameKnownWithOtherKeys(search.kind, host, key);
  // The temporary pointer holds the decision only until Ask returns. A UI that answers later must
  // keep its own reference.
  MakeObject<Decision>(std::move(search), host, key, CreateHostKeyUI(), processor)->Ask();
}

}  // namespace SSH2
