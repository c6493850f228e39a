#pragma once

#include <QString>

/// A named group of texts and integers in the program's per-user profile. Any thread.
class ProfileSection {
public:
    explicit ProfileSection(const QString& name);

    QString ReadText(const QString& valueName) const;
    int ReadInt(const QString& valueName, int fallback) const;
    bool WriteText(const QString& valueName, const QString& value) const;
    bool WriteInt(const QString& valueName, int value) const;

private:
    QString m_keyPath;
};
