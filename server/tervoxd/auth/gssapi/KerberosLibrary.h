#pragma once

#include <memory>

#include "Library/VUtils/gssapi/GssapiTypes.h"
#include "Library/VUtils/reports/VReportMessageParams.h"

// The Kerberos 5 library, bound at run time, for what GSSAPI itself can't do: deciding whose
// account a principal may use, and writing tickets to a file.
namespace krb5 {

inline constexpr char kMechanism[] = "1.2.840.113554.1.2.2";

using Error = int32_t;

// The library's own objects.
struct Context;
struct Principal;
struct Cache;

// The entry points, by their names without "krb5_".
struct Functions {
  Error (*init_context)(Context**);
  void (*free_context)(Context*);
  Error (*parse_name)(Context*, const char* name, Principal**);
  void (*free_principal)(Context*, Principal*);
  unsigned (*kuserok)(Context*, Principal*, const char* user);

  // Null if the library lacks them.
  void (*init_ets)(Context*);
  void (*free_ets)(Context*);
  const char* (*error_message)(long code);
  Error (*cc_resolve)(Context*, const char* name, Cache**);
  Error (*cc_initialize)(Context*, Cache*, Principal*);
  Error (*cc_close)(Context*, Cache*);
  Error (*cc_destroy)(Context*, Cache*);
  gss::Status (*copy_ccache)(gss::Status* minor, gss::Credential*, Cache*);

  bool CanStoreTickets() const {
    return cc_resolve && cc_initialize && cc_close && cc_destroy && copy_ccache;
  }
};

VReportMessageParams LoadLibraries();  // identifier 0: the functions below can be used
const Functions& GetFunctions();

std::shared_ptr<Context> CreateContext(Error& error);  // null with the error
VString GetErrorText(Error error);

}  // namespace krb5
