#pragma once

#include <QString>

#include <optional>

/// The settings of a central server that runs on this computer.
struct LocalKRSSettings {
    QString programPath;
    QString dataPath;
    int port = 0;
    // These go back as they came.
    int number = 0;
    QString firstExtra;
    QString secondExtra;
};

/// The shared memory through which that server tells and takes its settings. GUI thread.
class KRSMailbox {
public:
    explicit KRSMailbox(QString name = QStringLiteral("/ZELK9KRSConnection")) : m_name(std::move(name)) {}

    /// False when no server has made the mailbox.
    bool AskForSettings() const { return WriteKRSMailbox("0"); }
    /// Waits twenty seconds at most. Nothing without an answer, or for one of another kind.
    std::optional<LocalKRSSettings> AwaitSettings() const;
    bool SendSettings(const LocalKRSSettings& settings) const;

private:
    bool WriteKRSMailbox(const QByteArray& text) const;
    /// Empty while no text waits; nothing when the mailbox is gone.
    std::optional<QByteArray> ReadKRSMailbox() const;

    QString m_name;
};
