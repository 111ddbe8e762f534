#pragma once

#include "Library/VUtils/gssapi/GssapiTypes.h"
#include "Library/VUtils/system/VSharedLibrary.h"

namespace gss {

// The entry points of the provider, the system's GSSAPI library, by their names without "gss_". The
// first argument receives the minor status. None may be called unless `loadStatus` is 0.
struct Functions {
  Status (*display_status)(Status*, Status code, StatusKind, const Oid* mechanism,
                           uint32_t* messageContext, Buffer* text);
  Status (*release_name)(Status*, Name**);
  Status (*release_buffer)(Status*, Buffer*);
  Status (*release_oid_set)(Status*, OidSet**);
  Status (*indicate_mechs)(Status*, OidSet**);
  Status (*import_name)(Status*, const Buffer* text, const Oid* nameType, Name**);
  Status (*init_sec_context)(Status*, Credential*, Context**, Name* target, const Oid* mechanism,
                             uint32_t wantedFlags, uint32_t lifetime, const void* channelBindings,
                             const Buffer* input, Oid** actualMechanism, Buffer* output,
                             uint32_t* flags, uint32_t* actualLifetime);
  Status (*unwrap)(Status*, Context*, const Buffer* input, Buffer* output, int* wasEncrypted,
                   uint32_t* protection);
  Status (*acquire_cred)(Status*, Name*, uint32_t lifetime, const OidSet* mechanisms,
                         CredentialUsage, Credential**, OidSet** actualMechanisms,
                         uint32_t* actualLifetime);
  Status (*release_cred)(Status*, Credential**);
  Status (*accept_sec_context)(Status*, Context**, Credential*, const Buffer* input,
                               const void* channelBindings, Name** peer, Oid** mechanism,
                               Buffer* output, uint32_t* flags, uint32_t* lifetime,
                               Credential** delegated);
  Status (*delete_sec_context)(Status*, Context**, Buffer* output);
  Status (*create_empty_oid_set)(Status*, OidSet**);
  Status (*add_oid_set_member)(Status*, const Oid*, OidSet**);
  Status (*test_oid_set_member)(Status*, const Oid*, const OidSet*, int* isMember);
  Status (*display_name)(Status*, Name*, Buffer* text, Oid** nameType);
  Status (*get_mic)(Status*, Context*, uint32_t protection, const Buffer* message, Buffer* mic);
  Status (*verify_mic)(Status*, Context*, const Buffer* message, const Buffer* mic,
                       uint32_t* protection);

  VReportMessageParams loadStatus{0};

  VString TakeText(Buffer& buffer) const;  // releases the buffer, which the provider has made
};

}  // namespace gss

// Loaded on first use, for the life of the process. A load that failed isn't tried again.
const gss::Functions& GetGssapiFunctions();
inline const VReportMessageParams& GetGssapiLoadStatus() {
  return GetGssapiFunctions().loadStatus;
}

// Binds further entry points of the same provider, such as the extensions of a mechanism.
VReportMessageParams LoadGssapiSymbols(VLibrarySymbols symbols);

// The provider's texts for a failure, one a line. `mechanism` is dotted text, or empty.
VString FormatGssapiStatus(gss::Status major, gss::Status minor, const VString& mechanism);
