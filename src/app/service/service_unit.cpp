#include "app/service/service_unit.h"

#include "common/busy.h"
#include "common/files/file_content.h"
#include "common/files/files.h"
#include "common/files/folders.h"
#include "common/format.h"
#include "common/log/log.h"
#include "platform/file_error.h"
#include "platform/process.h"

#include <QProcess>
#include <QStandardPaths>

namespace {

const QString UnitName = QStringLiteral("ZELK-Service.service");
constexpr int PatienceMilliseconds = 10000;

/// One word of a command line, in which systemd is to replace nothing.
QString Quoted(QString word)
{
    word.replace('\\', "\\\\").replace('"', "\\\"").replace('\n', "\\n").replace('\r', "\\r");
    return '"' + word.replace('%', "%%").replace('$', "$$") + '"';
}

QByteArray UnitText(const QStringList& command, bool userUnit)
{
    QStringList words;
    for (const QString& word : command)
        words.append(Quoted(word));
    return Format("[Unit]\nDescription=ZELK - data acquisition\nAfter=network.target\nStartLimitIntervalSec=0\n\n"
                  "[Service]\nExecStart=%s\nRestart=on-failure\nRestartSec=120\nTimeoutStopSec=30\nNotifyAccess=main\n"
                  "SyslogLevel=warning\nLimitRTPRIO=1\n%s\n"
                  "[Install]\nWantedBy=%s\n",
                  words.join(' '), userUnit ? "" : "User=root\n", userUnit ? "default.target" : "multi-user.target")
        .toUtf8();
}

ServiceUnit::Result FileFailure()
{
    const int code = platform::LastErrorCode();
    return {code != 0 ? code : -1, platform::SystemErrorText(code)};
}

} // namespace

ServiceUnit::ServiceUnit(QString systemctl, QString unitFolder, bool userUnit)
    : m_systemctl(std::move(systemctl)), m_unitFolder(std::move(unitFolder)), m_userUnit(userUnit)
{
}

ServiceUnit ServiceUnit::ForThisUser()
{
    const ServiceUnit own(
        "systemctl", QStandardPaths::writableLocation(QStandardPaths::GenericConfigLocation) + "/systemd/user", true);
    return platform::UserName() != "root" || own.Exists() ? own
                                                          : ServiceUnit("systemctl", "/etc/systemd/system", false);
}

QString ServiceUnit::UnitFile() const
{
    return m_unitFolder + '/' + UnitName;
}

ServiceUnit::Result ServiceUnit::Run(QStringList arguments) const
{
    if (m_userUnit)
        arguments.prepend("--user");
    Result result;
    // systemd takes long to read its units anew.
    DoLongWork("ZELK service", BusyFlag::NoCancel, [&](const WorkReport&) {
        QProcess process;
        process.setProcessChannelMode(QProcess::MergedChannels);
        process.start(m_systemctl, arguments, QIODevice::ReadOnly);
        if (!process.waitForFinished(PatienceMilliseconds) || process.exitStatus() != QProcess::NormalExit)
            result = {-1, process.errorString()};
        else
            result = {process.exitCode(), QString::fromLocal8Bit(process.readAll()).trimmed()};
    });
    return result;
}

bool ServiceUnit::IsManagerReachable() const
{
    const Result result = Run({"show", "--property=Version"});
    if (!result)
        WriteTrace("OpenSCManager failed: " + result.output);
    return static_cast<bool>(result);
}

QString ServiceUnit::Ask(const char* question) const
{
    return Run({question, UnitName}).output.section('\n', -1);
}

bool ServiceUnit::Exists() const
{
    return FileExists(UnitFile()) || Ask("is-enabled").startsWith("enabled") || Ask("is-active") == "active";
}

bool ServiceUnit::IsServiceInstalled() const
{
    const bool installed = Exists();
    WriteTrace(installed ? "Service  Installed" : "OpenService failed - service not installed");
    return installed;
}

ServiceUnit::State ServiceUnit::QueryServiceState() const
{
    const QString state = Ask("is-active");
    if (state == "active" || state == "reloading")
        return State::Running;
    if (state == "activating" || state == "deactivating")
        return state == "activating" ? State::Starting : State::Stopping;
    return Exists() ? State::Stopped : State::NotInstalled;
}

bool ServiceUnit::WillStartAgain() const
{
    const auto startsAgain = [](const ServiceUnit& unit) {
        return unit.Run({"is-system-running"}).output == "stopping" ||
               unit.Run({"list-jobs", UnitName}).output.contains(" restart ");
    };
    // A unit of the system can have the user's name in it.
    return startsAgain(*this) || (m_userUnit && startsAgain({m_systemctl, m_unitFolder, false}));
}

ServiceUnit::Result ServiceUnit::Install(const QStringList& command) const
{
    if (!EnsureDirectoryExists(m_unitFolder) || !WriteWholeFile(UnitFile(), UnitText(command, m_userUnit)))
        return FileFailure();
    const Result result = Run({"enable", UnitName});
    if (!result)
        RemoveFile(UnitFile());
    return result;
}

ServiceUnit::Result ServiceUnit::Uninstall() const
{
    if (const Result result = Run({"disable", UnitName}); !result)
        return result;
    if (FileExists(UnitFile()) && RemoveFile(UnitFile()) != FILE_OK)
        return FileFailure();
    Run({"daemon-reload"});
    return {};
}

ServiceUnit::Result ServiceUnit::Start() const
{
    return Run({"start", "--no-block", UnitName});
}

ServiceUnit::Result ServiceUnit::Stop() const
{
    return Run({"stop", "--no-block", UnitName});
}

ServiceUnit::Result ServiceUnit::Restart() const
{
    return Run({"restart", "--no-block", UnitName});
}
