#pragma once

// How the settings are named, both on their pages and in the report. Any thread.

#include "common/system/program_folders.h"
#include "engine/settings/program/base_config_info.h"

#include <span>

inline constexpr double BytesPerDiskMegabyte = 1'000'000;

// An entry's position is the stored value.
QStringList MessageGroupNames();
QStringList AlarmLoggingNames();
QStringList MenuStyleNames();
QStringList DockSideNames();
QStringList BatchClickActionNames();
QStringList DllParameterTypeNames();
QStringList DllReturnTypeNames();

/// One of the default directories.
struct DefaultFolder {
    const char* label;
    const char* auditName;
    bool ofBatchManager;
    /// One of the two is null.
    QString ProgramFolders::*macroFolder;
    QString FolderSettings::*plainFolder;

    template <class Config, class Folders>
    auto& Of(Config& config, Folders& folders) const
    {
        return macroFolder ? folders.*macroFolder : config.folders.*plainFolder;
    }
};
std::span<const DefaultFolder> DefaultFolders();

struct RecordOption {
    AuditTrailFlag flag;
    const char* label;
    const char* auditName;
};
/// The options of electronic records and signatures.
std::span<const RecordOption> RecordOptions();

QString SmsInterfaceText(const SmsSettings& sms);
