#pragma once

#include "features/remote/central/krs_link.h"

/// Stores the files that the central server was asked for, and no others. Any thread.
class KRSInbox {
public:
    /// Replaces an earlier wish. A backup ends with the file that opens its project; an archived file comes alone.
    void Expect(KrsMessage::Kind kind, const QString& folder);
    void ExpectNothing();
    void Receive(const KrsMessage& message);

private:
    /// The folder for the message, when it is awaited.
    std::optional<QString> Admit(const KrsMessage& message);

    std::mutex m_lock;
    std::optional<KrsMessage::Kind> m_expected;
    QString m_folder;
    double m_lastActivity = 0; ///< on the steady clock
};
