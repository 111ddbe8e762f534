#pragma once

#include "httpsd/message/ErrorResponse.h"

// The answer to a log-in that exceeds a connection limit. No program uses this yet: the daemon has
// no such limit, since a browser opens many connections for one page.
enum class ConnectionLimit { Total, PerUser };
ErrorResponse RefuseAtConnectionLimit(const IErrorResponseSink& sink, ConnectionLimit limit,
                                      const VUnicodeString& userName);
