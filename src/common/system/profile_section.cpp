#include "common/system/profile_section.h"

#include "common/system/registry.h"

ProfileSection::ProfileSection(const QString& name) : m_keyPath("ZELK8_2\\" + name) {}

QString ProfileSection::ReadText(const QString& valueName) const
{
    return QString::fromUtf8(ReadRegistryValue(m_keyPath, valueName).value_or(QByteArray()));
}

int ProfileSection::ReadInt(const QString& valueName, int fallback) const
{
    bool isNumber = false;
    const int value = ReadText(valueName).toInt(&isNumber);
    return isNumber ? value : fallback;
}

bool ProfileSection::WriteText(const QString& valueName, const QString& value) const
{
    return WriteRegistryValue(m_keyPath, valueName, value.toUtf8());
}

bool ProfileSection::WriteInt(const QString& valueName, int value) const
{
    return WriteText(valueName, QString::number(value));
}
