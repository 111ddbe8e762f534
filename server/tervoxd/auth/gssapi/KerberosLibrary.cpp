#include "server/tervoxd/auth/gssapi/KerberosLibrary.h"

#include "Library/VUtils/gssapi/GssapiFunctions.h"

namespace krb5 {

static Functions functions;

const Functions& GetFunctions() {
  return functions;
}

// If a function has two entries, the first one that the library has is used.
VReportMessageParams LoadLibraries() {
  constexpr int kOptional = VLibrarySymbol::kOptional | VLibrarySymbol::kKeepIfSet;
  const VLibrarySymbol kerberos[] = {
      {&functions.init_context, "krb5_init_context"},
      {&functions.free_context, "krb5_free_context"},
      {&functions.init_ets, "krb5_init_ets", kOptional},
      {&functions.free_ets, "krb5_free_ets", kOptional},
      {&functions.parse_name, "krb5_parse_name"},
      {&functions.kuserok, "krb5_kuserok"},
      {&functions.cc_resolve, "krb5_cc_resolve", kOptional},
      {&functions.cc_initialize, "krb5_cc_initialize", kOptional},
      {&functions.cc_initialize, "krb5_fcc_initialize", kOptional},
      {&functions.cc_close, "krb5_cc_close", kOptional},
      {&functions.cc_close, "krb5_fcc_close", kOptional},
      {&functions.cc_destroy, "krb5_cc_destroy", kOptional},
      {&functions.cc_destroy, "krb5_fcc_destroy", kOptional},
      {&functions.free_principal, "krb5_free_principal"},
      {&functions.error_message, "error_message", kOptional},
  };
  const VLibrarySymbol errorTexts[] = {{&functions.error_message, "error_message", kOptional}};
  const VLibrarySymbol gssapi[] = {{&functions.copy_ccache, "gss_krb5_copy_ccache", kOptional}};

  const VReportMessageParams status = VLoadSharedLibrary(L"libkrb5.so", kerberos, L"libkrb5.so.3");
  if (status != 0) return status;
  VLoadSharedLibrary(L"libcom_err.so", errorTexts, L"libcom_err.so.2");
  LoadGssapiSymbols(gssapi);
  return status;
}

std::shared_ptr<Context> CreateContext(Error& error) {
  Context* context = nullptr;
  error = functions.init_context(&context);
  if (error != 0) return nullptr;
  if (functions.init_ets) functions.init_ets(context);
  return {context, [](Context* done) {
            if (functions.free_ets) functions.free_ets(done);
            functions.free_context(done);
          }};
}

VString GetErrorText(Error error) {
  if (functions.error_message) return functions.error_message(error);
  // The text names another function: the one that is missing is error_message.
  VString text;
  text.FormatMessage(
      "An error occured, but krb5_get_err_text cannot be found to display the text.  Err # %1!d!",
      error);
  return text;
}

}  // namespace krb5
