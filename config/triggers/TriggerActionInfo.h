#pragma once

#include <variant>

#include "Library/VUtils/text/VBasicString.h"

// What a trigger does. These types only describe it; the server runs it.
//
// Every trigger that can be configured runs a command. No program uses the other kinds of actions
// yet: no option makes them, and the server can't run them.

struct ActionInfoCommand {
  VUnicodeString command;  // with the variables still in it

  bool operator==(const ActionInfoCommand&) const = default;
};

struct ActionInfoEmail {
  VUnicodeString sender;
  VUnicodeString recipients;
  VUnicodeString subject;
  VUnicodeString body;

  bool operator==(const ActionInfoEmail&) const = default;
};

struct ActionInfoFileOps {
  VUnicodeString operation = L"Copy";
  bool overwrite = false;
  VUnicodeString folder;
  VUnicodeString fileName;

  bool operator==(const ActionInfoFileOps&) const = default;
};

// Sends the event's file to another SFTP server.
struct ActionInfoTransfer {
  VUnicodeString host;
  uint16_t port = 22;
  bool acceptHostKey = false;
  VUnicodeString folder;
  VUnicodeString fileName;
  bool deleteSource = false;
  bool logOutput = false;
  VUnicodeString logFileName;
  VUnicodeString authentications = L"password,publickey";

  bool operator==(const ActionInfoTransfer&) const = default;
};

struct TriggerActionInfo {
  std::variant<ActionInfoCommand, ActionInfoEmail, ActionInfoFileOps, ActionInfoTransfer> action;
  bool wait = false;  // the trigger's next action starts when this one has ended

  VUnicodeString GetDisplayText() const;  // as log lines call it
  bool operator==(const TriggerActionInfo&) const = default;
};
