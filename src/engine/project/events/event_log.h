#pragma once

// A project's event log, the ".log" file: notes of operators, batches and scripts. Any thread.

#include "engine/project/model/state/event_state.h"

#include <QByteArray>

#include <optional>

class CProject;
namespace platform {
class File;
}

inline constexpr int MaxEventTextLength = 100;

struct EventLogOptions {
    bool notify = true;                   ///< tell the windows and the remote clients
    std::optional<QString> userName = {}; ///< none for the logged-in user's
    std::optional<QString> userId = {};
};

/// The time 0 means now. False for an empty text, and when neither the file nor a remote view's server took it.
bool AddEventLogEntry(CProject& project, const QString& text, TimeValue time = 0, const EventLogOptions& options = {});
/// An entry of the logged-in user, which the audit trail records too.
bool AddUserEvent(CProject& project, QString text, TimeValue time = 0);

/// The entry's line and its check line; nothing for an empty text.
QByteArray FormatEventLogLine(const EventLogInfo& entry);
bool WriteEventLogLine(platform::File& file, const EventLogInfo& entry);

/// Reads the entries of the range, in time order, into `list` or else into `project.events.log`, and counts them. A
/// time of 0 leaves that end open. Altered entries are left out, and reported unless `quiet`.
int ReadEventLog(CProject& project, bool quiet, TimeValue from = 0, TimeValue to = 0,
                 std::vector<EventLogInfo>* list = nullptr);
/// The same, but the windows stay painted meanwhile. Hold no lock.
int AwaitEventLog(CProject& project, bool quiet, TimeValue from = 0, TimeValue to = 0,
                  std::vector<EventLogInfo>* list = nullptr);
