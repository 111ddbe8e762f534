#pragma once

#include "httpsd/message/ErrorResponse.h"

// The answer to a log-in that fails at a connection limit. The daemon sets none so far: a browser
// opens many connections for one page. No program uses this yet, only its tests.
enum class ConnectionLimit { Total, PerUser };
ErrorResponse RefuseAtConnectionLimit(const IErrorResponseSink& sink, ConnectionLimit limit,
                                      const VUnicodeString& userName);
