#pragma once

#include "common/text.h"

#include <QString>

// Messages for the user that a remote caller gets to see too. They act only on the user-interface thread; on any
// other they are dropped. The service shows no box.

/// The service traces the text instead.
void ServiceMessage(const Text& message);
void ServiceMessageText(const QString& message);
/// `format` takes one %s.
void ServiceMessageFormat(const Text& format, const QString& argument);

/// Every service message so far, without separators. Emptied before a remote command and sent back after it.
/// User-interface thread only.
QString& CollectedMessages();
