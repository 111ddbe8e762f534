/*
 * Splits the text that names an identity into options, a certificate file and the path to open.
 * Suffixes are cut from the end, «::rawkey» before «::suppress», so they are recognised only in
 * the documented order. The disk is then probed to get from a public key or certificate to the
 * private key beside it.
 */
#include "ssh/client/KeyStoreName.h"

#include "Library/VUtils/system/FileNameTemplate.h"
#include "Library/VUtils/system/VFileStatus.h"

namespace SSH2 {

enum class Case { Exact, Any };

static bool CutEnding(VUnicodeString& text, std::wstring_view ending, Case compared) {
  if (text.length() <= ending.size()) return false;
  const VUnicodeString end = text.Right(ending.size());
  if ((compared == Case::Exact ? end.Compare(ending) : end.CompareNoCase(ending)) != 0) {
    return false;
  }
  text = text.Left(text.length() - ending.size());
  return true;
}

static bool IsFile(const VUnicodeString& path) {
  return VFileStatus(path.c_str()).IsRegularFile();
}

KeyStoreName::KeyStoreName(VUnicodeString text) {
  constexpr std::wstring_view kCertificateMark = L"::OpenSSHCert=";
  options.rawKeys = CutEnding(text, L"::rawkey", Case::Exact);
  options.ignoreValidity = CutEnding(text, L"::suppress", Case::Exact);
  store = expanded = ExpandFileNameTemplate(text, {.lenient = true});
  if (const size_t mark = store.find(kCertificateMark.data()); mark != VUnicodeString::npos) {
    certificateFile =
        VUnicodeString(std::wstring_view(store).substr(mark + kCertificateMark.size()));
    store = store.Left(mark);
  }

  // If «id.pub» or «id-cert.pub» is named, the private key is «id»; or else it may be «id.ppk».
  VUnicodeString candidate = store;
  CutEnding(candidate, L".pub", Case::Any);
  if (!IsFile(candidate)) {
    // «id-cert.pub» has become «id-cert» here; if that is no file, «id» is tried, and the name as
    // given becomes the certificate file unless one was named explicitly.
    const bool isCertificate = CutEnding(candidate, L"-cert", Case::Any);
    if (!isCertificate) candidate += L".ppk";
    if (!IsFile(candidate)) return;
    if (isCertificate && certificateFile.IsEmpty() && IsFile(store)) certificateFile = store;
  }
  store = candidate;
}

}  // namespace SSH2
