#pragma once

#include "Library/VUtils/reports/VReportMessageParams.h"
#include "ssh/sftp/SftpProtocol.h"

namespace SSH2 {

// How a request ended; message 0 is success. Its extra value is the SFTP status code.
using SftpReport = VReportMessageParams;

// `text` is the server's; null when it sent none.
SftpReport SftpStatusToReport(uint32_t code, const wchar_t* text = nullptr);

const wchar_t* GetSftpPacketName(uint8_t type);  // for traces

}  // namespace SSH2
