#include "common/system/registry.h"

#include <QSettings>
#include <QVariant>

namespace {

QSettings OpenRegistry()
{
    return QSettings(QSettings::IniFormat, QSettings::UserScope, "zelk", "registry");
}

/// Names do not depend on case.
QString SettingsKey(const QString& keyPath, const QString& valueName)
{
    return QString(keyPath + '/' + valueName).replace('\\', '/').toLower();
}

} // namespace

std::optional<QByteArray> ReadRegistryValue(const QString& keyPath, const QString& valueName)
{
    const QVariant value = OpenRegistry().value(SettingsKey(keyPath, valueName));
    return value.isValid() ? std::optional(value.toByteArray()) : std::nullopt;
}

bool WriteRegistryValue(const QString& keyPath, const QString& valueName, const QByteArray& value)
{
    QSettings registry = OpenRegistry();
    registry.setValue(SettingsKey(keyPath, valueName), value);
    registry.sync();
    return registry.status() == QSettings::NoError;
}
