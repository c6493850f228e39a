#pragma once

#include <QString>
#include <QStringList>

#include <cstdint>

class QLocale;
struct LocaleSettings;

// Small services of the operating system. Any thread unless said otherwise. More facts: platform/process.h.

/// Bytes that can still be allocated.
std::uint64_t GetAvailableVirtualMemory();
/// Percent of one processor since the previous call; 0 at the first. User-interface thread only.
double GetProcessCpuLoad();
/// "Debian GNU/Linux 12 (bookworm)".
QString GetSystemVersionName();

LocaleSettings LocaleSettingsOf(const QLocale& locale);
/// Fills TheLocaleSettings() from the user's locale. Start-up only.
void ReadLocaleSettings();

struct NetworkAdapters {
    QStringList hardwareAddresses; ///< 16 hexadecimal digits each
    QStringList ipAddresses;
};

/// At most 16, without those of VMware.
NetworkAdapters GetNetworkAdapters();

/// Starts a program and does not wait. The line is split at blanks outside double quotes; no shell sees it.
bool StartHiddenProcess(const QString& commandLine);
bool StartHiddenProcess(const QString& program, const QStringList& arguments);
