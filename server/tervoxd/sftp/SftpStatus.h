#pragma once

#include "ssh/sftp/SftpProtocol.h"

// The SFTP status code for a message or errno, in the given version of the protocol.
SSH2::SftpStatusCode GetSftpStatusCode(uint32_t message, uint32_t version);
