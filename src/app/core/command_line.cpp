#include "app/core/command_line.h"

#include "app/crash/crash_capture.h"
#include "common/files/file_content.h"
#include "common/files/files.h"
#include "common/files/folders.h"
#include "common/log/journal.h"
#include "common/system/file_version_info.h"
#include "engine/settings/startup/startup_keys.h"

#include <cstdio>

namespace {

constexpr int UsageError = 2;

constexpr char Usage[] = R"(Usage: zelk [OPTION...] [PROJECT]
Polls measuring instruments, records their values, shows them and raises alarms.

  --ini FILE   use the folders and start-up keys of this key file
  -SERVICE     measure without a display, until SIGTERM
  -A[SECONDS]  wait before starting
  -L           write the trace
  -E FOLDER    put the logs into this folder
  -C LIBRARY   load this plug-in
  -P           do not ping network devices
  -Y           offer the configuration mode
  --help       show this text
  --version    show the version
)";

int Refuse(const QString& reason)
{
    WriteStandardError(reason);
    return UsageError;
}

/// Without its key file the program would work in the folders of another installation.
std::optional<int> CheckKeyFile(const QStringList& arguments)
{
    StartupKeys keys;
    ReadCommandLine(arguments, keys);
    const QString keyFile = keys.settings.keyFile;
    if (keyFile.isEmpty())
        return Refuse("--ini needs the name of a key file.");
    const QString path = MakeAbsolutePath(keyFile);
    if (!FileExists(path) || !ReadWholeFile(path))
        return Refuse("Cannot read the key file " + keyFile);
    return std::nullopt;
}

} // namespace

std::optional<int> AnswerCommandLine(const QStringList& arguments)
{
    if (arguments.contains("--help")) {
        std::fputs(Usage, stdout);
        return EXIT_SUCCESS;
    }
    if (arguments.contains("--version")) {
        std::printf("ZELK %s\n", qPrintable(FileVersionInfo::OfProgram().ToText()));
        return EXIT_SUCCESS;
    }
    bool namesKeyFile = false;
    for (const QString& argument : arguments) {
        if (argument.section('=', 0, 0) == "--ini")
            namesKeyFile = true;
        else if (argument.startsWith("--") && !IsCrashNoticeSwitch(argument))
            return Refuse("Unknown option " + argument + ". See zelk --help.");
    }
    return namesKeyFile ? CheckKeyFile(arguments) : std::nullopt;
}
