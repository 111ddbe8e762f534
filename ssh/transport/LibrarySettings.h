#pragma once

#include "Library/VUtils/log/Report.h"
#include "Library/VUtils/net/ISocket.h"

namespace SSH2 {

// Process-wide settings of the SSH library, set while a program starts and read by every transport.

struct Identification {
  VString name, version, comment;
};
void SetServerIdentification(const char* name, const char* version, const char* comment);
void SetClientIdentification(const char* name, const char* version);
const Identification& GetIdentification(bool isServer);

void SetRekeyLimitMiB(uint64_t mebibytes);  // of servers; 0 never re-keys by volume
uint64_t GetRekeyByteLimit(bool isServer);

// How long the start of the library took, in the units of VFileTime.
void SetInitDuration(uint64_t duration);
uint64_t GetInitDuration();
std::wstring GetLibraryVersionText();  // «2.1.0.17»
// What each transport reports first.
VReportMessageParams GetLibraryVersionMessage(bool withTiming);

}  // namespace SSH2
