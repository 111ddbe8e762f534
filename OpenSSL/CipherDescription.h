#pragma once

#include "OpenSSL/ISocketCredentials.h"

namespace OpenSSL {

// Both answer success, or why there is no description.
VReportMessageParams DescribeCurrentCipher(const SSL* ssl, CipherInfo& info);
VReportMessageParams DescribeProtocolSupport(const SSL* ssl, ProtocolSupport& support);

}  // namespace OpenSSL
