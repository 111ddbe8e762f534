#pragma once

#include "Library/VUtils/reports/VReportMessageParams.h"

// How the user database keeps passwords, in lower-case hexadecimal digits:
//
//   256 digits: a salt of 64 bytes, then the SHA-512 of the salt and the password in UTF-8
//    64 digits: the SHA-256 of the password in UTF-8, in files of older versions

// Makes the salted form, with a new salt. Fails, and leaves `hash` as it was, if the password has
// no UTF-8 form, or if there are no random bytes.
bool HashPassword(const VUnicodeString& password, VUnicodeString& hash,
                  IReportMessageParams& error);

bool VerifyPasswordHash(const VUnicodeString& hash, const VUnicodeString& password);
