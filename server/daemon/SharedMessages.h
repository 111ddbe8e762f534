#pragma once

// Registers the message lists of the rooms that all daemons link.
void CarrySharedMessages();
