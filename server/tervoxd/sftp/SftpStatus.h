#pragma once

#include "ssh/sftp/SftpProtocol.h"

// How an operation that ended with this message or errno ended for a client of this version.
SSH2::SftpStatusCode GetSftpStatusCode(uint32_t message, uint32_t version);
