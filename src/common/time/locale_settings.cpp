#include "common/time/locale_settings.h"

LocaleSettings& TheLocaleSettings()
{
    static LocaleSettings settings;
    return settings;
}
