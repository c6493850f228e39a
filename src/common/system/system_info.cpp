#include "common/system/system_info.h"

#include "common/strings/hex_text.h"
#include "common/time/clock.h"
#include "common/time/locale_settings.h"
#include "platform/process.h"

#include <QLocale>
#include <QProcess>
#include <QSysInfo>

#include <algorithm>
#include <optional>
#include <utility>

namespace {

/// The first punctuation mark of a date or time format.
char SeparatorOf(const QString& format, char fallback)
{
    const auto found = std::ranges::find_if(format, [](QChar c) { return c.isPunct() && c != '\'' && c.toLatin1(); });
    return found != format.end() ? found->toLatin1() : fallback;
}

DateOrder DateOrderOf(const QString& format)
{
    const qsizetype month = format.indexOf('M');
    if (format.indexOf('y') < month)
        return DateOrder::YearMonthDay;
    return month < format.indexOf('d') ? DateOrder::MonthDayYear : DateOrder::DayMonthYear;
}

} // namespace

std::uint64_t GetAvailableVirtualMemory()
{
    return platform::AvailableMemory();
}

double GetProcessCpuLoad()
{
    struct Sample {
        double cpuSeconds;
        double time;
    };
    static std::optional<Sample> last;
    const Sample now = {platform::ProcessCpuSeconds(), GetPerformanceSeconds()};
    const std::optional<Sample> before = std::exchange(last, now);
    if (!before || now.time <= before->time)
        return 0;
    return 100 * (now.cpuSeconds - before->cpuSeconds) / (now.time - before->time);
}

QString GetSystemVersionName()
{
    return QSysInfo::prettyProductName();
}

LocaleSettings LocaleSettingsOf(const QLocale& locale)
{
    LocaleSettings settings;
    // The C locale says that the user has chosen none.
    if (locale.language() == QLocale::C)
        return settings;
    const QString dateFormat = locale.dateFormat(QLocale::ShortFormat);
    settings.dateOrder = DateOrderOf(dateFormat);
    settings.decimalSeparator = SeparatorOf(locale.decimalPoint(), settings.decimalSeparator);
    settings.dateSeparator = SeparatorOf(dateFormat, settings.dateSeparator);
    settings.timeSeparator = SeparatorOf(locale.timeFormat(QLocale::ShortFormat), settings.timeSeparator);
    settings.firstDayOfWeek = locale.firstDayOfWeek() - Qt::Monday;
    if (locale.firstDayOfWeek() != Qt::Monday)
        settings.firstWeekRule = FirstWeekRule::ContainsFirstDay;
    return settings;
}

void ReadLocaleSettings()
{
    TheLocaleSettings() = LocaleSettingsOf(QLocale::system());
}

NetworkAdapters GetNetworkAdapters()
{
    constexpr std::size_t MaxAdapters = 16;
    constexpr qsizetype AddressSize = 8;
    std::vector<platform::NetworkAdapter> adapters = platform::ListNetworkAdapters();
    adapters.resize(std::min(adapters.size(), MaxAdapters));
    NetworkAdapters result;
    for (const platform::NetworkAdapter& adapter : adapters) {
        if (adapter.name.startsWith(u"vmnet") || adapter.name.contains(u"VMWARE", Qt::CaseInsensitive))
            continue;
        result.hardwareAddresses.append(BytesToHex(adapter.hardwareAddress.leftJustified(AddressSize, '\0', true)));
        result.ipAddresses.append(adapter.ipAddresses);
    }
    result.ipAddresses.removeAll(QStringLiteral("0.0.0.0"));
    return result;
}

bool StartHiddenProcess(const QString& commandLine)
{
    const QStringList words = QProcess::splitCommand(commandLine);
    return StartHiddenProcess(words.value(0), words.mid(1));
}

bool StartHiddenProcess(const QString& program, const QStringList& arguments)
{
    return platform::StartDetached(program, arguments);
}
