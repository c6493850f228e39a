#pragma once

#include "common/time/time_value.h"
#include "engine/settings/startup/program_paths.h"

#include <QJsonArray>

/// Whether a message that should have gone at `due` says that it comes late, as after a long standstill.
bool IsLateMessage(TimeValue due);

/// The messages of alarms that nobody has taken yet, in a file of the working folder: the next run of the program goes
/// on with them. One thread at a time.
class KeptMessages {
public:
    explicit KeptMessages(ProgramPath file) : m_file(file) {}

    /// Those of the last run. Empty in a companion of the service, which has no such file.
    QJsonArray Read();
    /// Replaces them. False when they cannot be kept.
    bool Write(const QJsonArray& messages);

private:
    const ProgramPath m_file;
    QByteArray m_content;
    bool m_failureLogged = false;
};
