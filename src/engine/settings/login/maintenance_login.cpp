#include "engine/settings/login/maintenance_login.h"

#include "common/format.h"
#include "common/time/clock.h"
#include "engine/settings/program/config_file.h"
#include "engine/settings/program/settings.h"
#include "engine/settings/users/user_records.h"
#include "platform/password_digest.h"

#include <QRandomGenerator>

QString MakeDayCodePrefix()
{
    constexpr QStringView Letters = u"ABCDEFGHJKLMNPQRSTUVWXYZabcdefghijkmnopqrstuvwxyz"; // none that look alike
    QString prefix;
    while (prefix.size() < DayCodePrefixLength)
        prefix += Letters[QRandomGenerator::system()->bounded(Letters.size())];
    return prefix;
}

QString MakeDayCode(const QString& prefix, TimeValue day)
{
    const TimeFields date = SplitTimeValue(day);
    return Format("%s%02d%02d", prefix, date.day, date.month);
}

bool IsMaintenanceLogin(const QString& name, const QString& userId, const QString& password)
{
    const MaintenanceSettings settings = Settings()->maintenance;
    if (settings.loginName.isEmpty() || settings.loginCode.isEmpty() || settings.dayCodePrefix.isEmpty())
        return false;
    const QString dayCode = MakeDayCode(settings.dayCodePrefix, GetLocalTimeSeconds());
    return SameName(name, settings.loginName) && platform::SecretsEqual(userId.toUtf8(), settings.loginCode.toUtf8()) &&
           platform::SecretsEqual(password.left(dayCode.size()).toUtf8(), dayCode.toUtf8());
}

void EnsureDayCodePrefix()
{
    if (!Settings()->maintenance.dayCodePrefix.isEmpty())
        return;
    ChangeSettings([](BaseConfigInfo& settings) { settings.maintenance.dayCodePrefix = MakeDayCodePrefix(); });
    SaveBaseConfig();
}
