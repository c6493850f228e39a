#include "engine/settings/startup/startup_keys.h"

#include "common/log/log.h"
#include "common/numbers/number_scanner.h"
#include "common/strings/characters.h"
#include "common/strings/number_lists.h"
#include "common/time/time_value.h"
#include "platform/code_page.h"

#include <QStringDecoder>

#include <algorithm>

namespace {

constexpr int MaxAutostartRetryDelay = SecondsPerHour;

template <class Enum>
Flags<Enum> BitsOf(QStringView number)
{
    return Flags<Enum>::FromRaw(static_cast<std::uint32_t>(LeadingInt(number)));
}

void ReadStartDelays(const QString& numbers, StartupSettings& settings)
{
    ScanNumbers(ToCodePage(numbers), settings.startDelaySeconds, settings.autostartDelaySeconds);
}

/// A switch's value follows its letter, or else is the next argument.
QString TakePath(const QString& attached, QStringList& following)
{
    QString path = attached.isEmpty() && !following.isEmpty() ? following.takeFirst() : attached;
    return path.remove('"');
}

void ReadSwitch(QChar letter, const QString& rest, QStringList& following, StartupKeys& keys)
{
    StartupSettings& settings = keys.settings;
    switch (letter.toUpper().unicode()) {
    case 'A':
        if (!rest.isEmpty() && IsAsciiDigit(rest.front().unicode()))
            ReadStartDelays(rest, settings);
        else
            settings.startDelaySeconds = 1;
        break;
    case 'C':
        settings.customLibrary = TakePath(rest, following);
        break;
    case 'E':
        settings.loggingFolder = TakePath(rest, following);
        break;
    case 'G':
        keys.gpibPause = true;
        break;
    case 'K':
        settings.deviceMode = BitsOf<DeviceMode>(rest);
        break;
    case 'L':
        keys.traceLevel = TraceLevelBuffered;
        break;
    case 'O':
        settings.opcSynchronous = true;
        break;
    case 'P':
        keys.noPing = true;
        break;
    case 'Q':
        settings.crashPicture = true;
        break;
    case 'S':
        keys.serviceRun = keys.serviceRun || rest.startsWith("ERVICE", Qt::CaseInsensitive);
        break;
    case 'W':
        settings.screenSaverRequested = true;
        break;
    case 'X':
        settings.masterControl = true;
        break;
    case 'Y':
        keys.offerConfigMode = true;
        break;
    case 'Z':
        settings.options = BitsOf<ProgramOption>(rest);
        break;
    }
}

bool IsAutomationSwitch(const QString& argument)
{
    return argument.compare("/EMBEDDING", Qt::CaseInsensitive) == 0 ||
           argument.compare("-EMBEDDING", Qt::CaseInsensitive) == 0;
}

/// The text of a key file. A key is found anywhere and in any case; its value is the next line.
class KeyText {
public:
    /// People write this file by hand, so it is as likely to be UTF-8 as in the code page.
    explicit KeyText(const QByteArray& content)
    {
        QStringDecoder utf8(QStringDecoder::Utf8, QStringDecoder::Flag::Stateless);
        const QString decoded = utf8(content);
        m_lines = (utf8.hasError() ? FromCodePage(content) : decoded).split('\n');
        for (QString& line : m_lines)
            line = line.section('\r', 0, 0);
    }

    std::optional<QString> Value(const char* key) const
    {
        const std::optional<qsizetype> line = ValueLine(key);
        return line ? std::optional(m_lines.value(*line)) : std::nullopt;
    }

    std::optional<int> Number(const char* key) const
    {
        const std::optional<QString> value = Value(key);
        return value ? std::optional(LeadingInt(*value)) : std::nullopt;
    }

    bool IsOn(const char* key, bool whenAbsent = false) const { return Number(key).value_or(whenAbsent) != 0; }

    /// The lines after the key, in upper case, as long as they begin with a letter.
    QStringList List(const char* key) const
    {
        QStringList list;
        for (qsizetype line = ValueLine(key).value_or(m_lines.size()); line < m_lines.size(); ++line) {
            if (m_lines[line].isEmpty() || !m_lines[line].front().isLetter())
                break;
            list += UpperCaseWithUmlauts(m_lines[line]);
        }
        return list;
    }

    /// A value with '%' in it names an environment variable.
    std::optional<QString> Folder(const char* key) const
    {
        std::optional<QString> value = Value(key);
        if (!value || !value->contains('%'))
            return value;
        const QByteArray name = value->remove('%').toLocal8Bit();
        return qEnvironmentVariable(name.constData(), qEnvironmentVariable(name.toUpper().constData()));
    }

private:
    std::optional<qsizetype> ValueLine(const char* key) const
    {
        for (qsizetype line = 0; line < m_lines.size(); ++line) {
            if (m_lines[line].contains(QLatin1String(key), Qt::CaseInsensitive))
                return line + 1;
        }
        return std::nullopt;
    }

    QStringList m_lines;
};

void ReadPathKeys(const KeyText& text, StartupKeys& keys)
{
    StartupSettings& settings = keys.settings;
    keys.workFolder = text.Folder("#WORKDIR:");
    keys.documentFolder = text.Folder("#DOCUMENTDIR:");
    keys.temporaryFolder = text.Value("#TEMPDIR:");
    settings.customLibrary = text.Value("#CUSTOMDLL:").value_or(settings.customLibrary);
    settings.loggingFolder = text.Value("#LOGGINGDIR:").value_or(settings.loggingFolder);
    settings.batchPath = text.Value("#BATCHPATH:").value_or(settings.batchPath);
}

/// These can only add to what the command line has switched on.
void ReadAddingKeys(const KeyText& text, StartupKeys& keys)
{
    StartupSettings& settings = keys.settings;
    keys.traceLevel = std::max(keys.traceLevel, text.Number("#LOGGINGMODE:").value_or(TraceLevelOff));
    keys.noPing |= text.IsOn("#NOPING:");
    settings.deviceMode.Set(BitsOf<DeviceMode>(text.Value("#DEVICEMODE:").value_or(QString())));
    settings.opcSynchronous |= text.IsOn("#OPCSYNC:");
    settings.masterControl |= text.IsOn("#MASTERCONTROL:");
    settings.crashPicture |= text.IsOn("#CRASHMESSAGETYPE:");
}

void ReadAutostartKeys(const KeyText& text, StartupSettings& settings)
{
    ReadStartDelays(text.Value("#AUTOSTART:").value_or(QString()), settings);
    const std::vector<int> delays =
        ParseIntList(text.Value("#AUTOSTARTDELAY:").value_or(QString()), 0, MaxAutostartRetryDelay);
    if (!delays.empty())
        settings.autostartRetryDelays = delays;
    settings.autostartQuestionSeconds = text.Number("#AUTOSTARTQUESTION:").value_or(settings.autostartQuestionSeconds);
    settings.smartRepair = text.IsOn("#SMARTREPAIR:");
    settings.resumeDevicesAtAutostart = text.IsOn("#AUTOSTARTUNSUSPEND:", settings.resumeDevicesAtAutostart);
    settings.reopenLastProject = text.IsOn("#LOADLLP:");
}

void ReadFeatureKeys(const KeyText& text, StartupSettings& settings)
{
    if (const auto style = text.Number("#FILEREQUESTER:"))
        settings.fileDialogStyle = static_cast<FileDialogStyle>(*style);
    if (text.Number("#SCRIPTENGINE:") == static_cast<int>(ScriptLanguage::JScript))
        settings.scriptLanguage = ScriptLanguage::JScript;
    if (const auto options = text.Value("#OPTIONS:"))
        settings.options = BitsOf<ProgramOption>(*options);
    settings.batchImportSeconds =
        std::max(text.Number("#BISLEEP:").value_or(0), StartupSettings::MinBatchImportSeconds);
    settings.cloudPassword = text.Value("#CLOUDPASSWORD:").value_or(settings.cloudPassword);
    settings.recorderPassword = text.Value("#RECORDERPASSWORD:").value_or(settings.recorderPassword);
    settings.opcUaKeyPassPhrase = text.Value("#OPCUAKEYPASSWORD:").value_or(QString());
    settings.scanConnectDevices = text.List("#SCANCONNECT:");
    settings.newFonts = text.IsOn("#NEWFONT:", settings.newFonts);
    settings.printSkipSeconds = static_cast<double>(text.Number("#APMSKIPTIME:").value_or(0)) * SecondsPerDay;
    settings.alarmsOfFilledGaps = text.IsOn("#ALARMGAPFILLING:");
    settings.graphJoinFactor = std::max(text.Number("#GRAPHCONNECT:").value_or(settings.graphJoinFactor), 0);
    settings.exportHeaderLines = text.List("#EXPORTHEADER:");
    if (const QString address = text.Value("#LISTEN:").value_or(QString()).trimmed(); !address.isEmpty())
        settings.listenAddress = settings.publicListenAddress = address;
}

} // namespace

void ReadCommandLine(const QStringList& arguments, StartupKeys& keys)
{
    static const QString KeyFileOption = "--ini";
    StartupSettings& settings = keys.settings;
    for (QStringList following = arguments; !following.isEmpty();) {
        const QString argument = following.takeFirst();
        if (IsAutomationSwitch(argument))
            settings.startedForAutomation = true;
        else if (argument.section('=', 0, 0) == KeyFileOption)
            settings.keyFile = TakePath(argument.section('=', 1), following);
        else if (argument.size() > 1 && argument.startsWith('-'))
            ReadSwitch(argument[1], argument.mid(2), following, keys);
        else if (settings.commandLineDocument.isEmpty())
            settings.commandLineDocument = argument.trimmed();
    }
}

void ReadKeyFile(const QByteArray& content, StartupKeys& keys)
{
    const KeyText text(content);
    ReadPathKeys(text, keys);
    ReadAddingKeys(text, keys);
    ReadAutostartKeys(text, keys.settings);
    ReadFeatureKeys(text, keys.settings);
}

QStringList ReadLocalUsers(const QByteArray& keyFile)
{
    QStringList users;
    for (const QString& user : KeyText(keyFile).Value("#LOCALUSERS:").value_or(QString()).split(',')) {
        if (!user.trimmed().isEmpty())
            users += user.trimmed();
    }
    return users;
}
