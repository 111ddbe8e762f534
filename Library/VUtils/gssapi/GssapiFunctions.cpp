/*
 * Binds the provider's functions at run time and turns its status codes into text. The first call
 * of GetGssapiFunctions fills the table and stores the load's outcome beside the pointers, and
 * later calls get the same table. FormatGssapiStatus collects the lines for the major code and
 * then the minor one through AddStatusLines, which calls back into that table, so it needs a
 * provider that has loaded.
 */
#include "Library/VUtils/gssapi/GssapiFunctions.h"

#include "Library/VUtils/gssapi/GssapiMessages.h"
#include "Library/VUtils/system/SystemMessages.h"
#include "Library/VUtils/text/FormatText.h"
#include "Library/VUtils/text/ObjectIdentifier.h"
#include "Library/VUtils/text/Tokenize.h"

// The text is built by length, without relying on a terminator, and before the release, which ends
// the life of the provider's bytes. A null value gives an empty text and no release.
VString gss::Functions::TakeText(Buffer& buffer) const {
  if (!buffer.value) return {};
  const VString text(static_cast<const char*>(buffer.value), buffer.length);
  Status minor;
  release_buffer(&minor, &buffer);
  return text;
}

// Without a development package, Debian has MIT's provider only under its versioned name.
VReportMessageParams LoadGssapiSymbols(VLibrarySymbols symbols) {
  return VLoadSharedLibrary(L"libgssapi.so", symbols, L"libgssapi_krb5.so.2");
}

static gss::Functions LoadGssapiLibrary() {
  gss::Functions functions{};
  const VLibrarySymbol symbols[] = {
      {&functions.display_status, "gss_display_status"},
      {&functions.release_name, "gss_release_name"},
      {&functions.release_buffer, "gss_release_buffer"},
      {&functions.release_oid_set, "gss_release_oid_set"},
      {&functions.indicate_mechs, "gss_indicate_mechs"},
      {&functions.import_name, "gss_import_name"},
      {&functions.init_sec_context, "gss_init_sec_context"},
      {&functions.unwrap, "gss_unwrap"},
      {&functions.acquire_cred, "gss_acquire_cred"},
      {&functions.release_cred, "gss_release_cred"},
      {&functions.accept_sec_context, "gss_accept_sec_context"},
      {&functions.delete_sec_context, "gss_delete_sec_context"},
      {&functions.create_empty_oid_set, "gss_create_empty_oid_set"},
      {&functions.add_oid_set_member, "gss_add_oid_set_member"},
      {&functions.test_oid_set_member, "gss_test_oid_set_member"},
      {&functions.display_name, "gss_display_name"},
      {&functions.get_mic, "gss_get_mic"},
      {&functions.verify_mic, "gss_verify_mic"},
  };
  functions.loadStatus = LoadGssapiSymbols(symbols);
  // Only this status is exchanged for GSSAPI's own message; any other keeps what the loader
  // reported.
  if (functions.loadStatus == msg::LibraryNotLoaded) {
    functions.loadStatus.Reset(msg::GssapiLibraryMissing);
  }
  return functions;
}

const gss::Functions& GetGssapiFunctions() {
  // The language runs this initialisation once, even if several threads arrive together.
  static const gss::Functions functions = LoadGssapiLibrary();
  return functions;
}

static void AddStatusLines(VArray<VString>& lines, gss::Status code, gss::StatusKind kind,
                           const gss::Oid* mechanism) {
  const gss::Functions& functions = GetGssapiFunctions();
  // The provider keeps its place in `next`: 0 asks for the first text, and it stays nonzero while
  // more follow. If a call fails, a line with the raw code ends the list, and the lines before it
  // remain.
  uint32_t next = 0;
  do {
    gss::Status minor;
    gss::Buffer text;
    if (functions.display_status(&minor, code, kind, mechanism, &next, &text) != gss::kComplete) {
      lines.Add(VString(VFormatText(0, "gss_display_status() failed: u%1Code = %2!d!",
                                    kind == gss::kMajorCode ? "Major" : "Minor", code)));
      return;
    }
    lines.Add(functions.TakeText(text));
  } while (next != 0);
}

VString FormatGssapiStatus(gss::Status major, gss::Status minor, const VString& mechanism) {
  VArray<VString> lines;
  AddStatusLines(lines, major, gss::kMajorCode, nullptr);
  if (minor != 0) {
    const VString bytes = VOidFromText(mechanism.c_str(), /*withHeader=*/false);
    // `oid` only points into `bytes`, which must therefore live until the call returns. Without a
    // mechanism, null lets the provider use its default.
    const gss::Oid oid = {static_cast<uint32_t>(bytes.length()), bytes.c_str()};
    AddStatusLines(lines, minor, gss::kMechanismCode, bytes.IsEmpty() ? nullptr : &oid);
  }
  return VJoinStrings(lines, "\n");
}
