#include "features/import/ascii_import.h"

#include "common/connector.h"
#include "common/files/paths.h"
#include "common/format.h"
#include "common/log/guarded.h"
#include "common/log/log.h"
#include "common/log/service_message.h"
#include "common/strings/characters.h"
#include "common/system/program_folders.h"
#include "common/time/clock.h"
#include "common/time/locale_settings.h"
#include "engine/devices/table/device_types.h"
#include "engine/hooks/script_host.h"
#include "engine/hooks/script_kinds.h"
#include "engine/project/import/imported_project.h"
#include "engine/project/import/text_lines.h"
#include "engine/project/import/texts.h"
#include "engine/project/model/project.h"
#include "engine/project/scan/time_base.h"
#include "features/import/exported_rows.h"

#include <algorithm>
#include <cmath>
#include <map>

namespace {

constexpr char SettingsFileName[] = "#AsciiImport.inf";
constexpr qsizetype LongestCountedField = 999;
constexpr qsizetype ExaminedLastFieldLength = 49;
constexpr int ImportedDecimals = 4;
// They keep times that are sums from showing a last digit too low.
constexpr double IntervalNudge = 5e-8;
constexpr double StartNudge = 1e-6;

bool HasDigitBeforeLetter(QByteArrayView field)
{
    field.truncate(std::min(field.size(), ExaminedLastFieldLength));
    const auto* const first =
        std::ranges::find_if(field, [](char each) { return IsAsciiDigit(each) || IsAsciiLetter(each); });
    return first != field.end() && IsAsciiDigit(*first);
}

/// Stands for a value that was not measured, also in the program's own export.
bool IsMissingMark(QByteArrayView field)
{
    field = field.trimmed();
    return field.size() > 1 && std::ranges::all_of(field, [](char each) { return each == '*' || each == '-'; });
}

int CountChannels(std::span<const QByteArrayView> fields)
{
    const auto tooLong =
        std::ranges::find_if(fields, [](QByteArrayView field) { return field.size() > LongestCountedField; });
    if (tooLong != fields.end())
        fields = {fields.begin(), tooLong + 1};
    // What follows the last delimiter is often nothing, or a remark.
    const bool lastCounts = fields.size() == 1 || HasDigitBeforeLetter(fields.back()) || IsMissingMark(fields.back());
    return static_cast<int>(fields.size()) - !lastCounts;
}

bool HasValueText(std::span<const QByteArrayView> fields)
{
    return std::ranges::any_of(fields, [](QByteArrayView field) { return !field.trimmed().isEmpty(); });
}

/// Unlike a heading or a remark.
bool LooksLikeScan(QByteArrayView line)
{
    line = line.trimmed();
    if (line.startsWith('"'))
        line = line.sliced(1);
    return !line.isEmpty() && IsAsciiDigit(line.front());
}

/// Alike for the lines of a table, also where one of them cannot be read.
std::pair<char, qsizetype> ShapeOf(QByteArrayView line, char delimiter)
{
    const char* const end = std::ranges::find_if_not(line, [](char each) { return IsAsciiDigit(each); });
    return {end == line.end() ? '\0' : *end, std::ranges::count(line, delimiter)};
}

/// Reads one file into a project.
class AsciiReader {
public:
    AsciiReader(const AsciiImportSettings& settings, const QString& filePath, ImportedProject& target,
                bool isWholeFileWanted)
        : m_settings(settings), m_path(filePath), m_isWholeFileWanted(isWholeFileWanted),
          m_lines(filePath, static_cast<char>(settings.endOfLine)), m_target(target),
          m_start(settings.startTime != 0 ? settings.startTime + StartNudge : std::floor(GetLocalTimeSeconds()))
    {
    }

    /// Null on failure; `failure` is then what to tell the user, if anything.
    std::shared_ptr<CProject> Read(std::optional<Text>& failure)
    {
        const std::int64_t fileStart = m_lines.Position();
        std::int64_t dataStart = FindHeaderEnd();
        m_lines.Seek(fileStart);
        m_exported = FindExportedRows(m_lines, m_settings, dataStart);
        if (m_exported)
            dataStart = m_exported->position;
        m_lines.Seek(dataStart);
        const std::optional<int> channels = FindChannelCount();
        if (m_lines.HasFailed())
            return nullptr;
        if (channels.value_or(0) == 0) {
            failure = channels ? std::optional(text::NoChannelToImport) : std::nullopt;
            return nullptr;
        }
        m_lines.Seek(dataStart);
        if (*channels > MaxImportChannels || !Begin(*channels) || !ReadScans())
            return nullptr;
        if (m_target.ScanCount() > 0)
            return m_target.Finish(DeviceType::IMPORT);
        failure.reset(); // Cancelled at once.
        return nullptr;
    }

private:
    /// A logger whose file was taken from it goes on with a new one, which may have no header.
    std::int64_t FindHeaderEnd()
    {
        AsciiLineParser parser(m_settings);
        for (int line = 0; line < m_settings.headerLines; ++line) {
            const std::int64_t position = m_lines.Position();
            const std::optional<QByteArrayView> text = m_lines.Next();
            if (!text)
                break;
            const bool mayBeScan = m_isWholeFileWanted && m_settings.useDateTime;
            if (mayBeScan && parser.Parse(*text) == ImportLineParser::Result::Fields &&
                std::ranges::any_of(parser.Fields(), [this](QByteArrayView field) {
                    return ParseImportValue(field, HasDecimalComma(field)).IsValid();
                }))
                return position;
        }
        return m_lines.Position();
    }

    std::unique_ptr<ImportLineParser> MakeParser() const
    {
        if (m_exported)
            return std::make_unique<ExportedRowParser>(*m_exported, m_start);
        return std::make_unique<AsciiLineParser>(m_settings);
    }

    bool HasTimes() const
    {
        return m_exported ? m_exported->index != ExportedRows::Index::None : m_settings.useDateTime;
    }

    /// By the first line of values. Nothing when that lacks the start character.
    std::optional<int> FindChannelCount()
    {
        const std::unique_ptr<ImportLineParser> parser = MakeParser();
        while (const std::optional<QByteArrayView> line = m_lines.Next()) {
            const ImportLineParser::Result result = parser->Parse(*line);
            if (result == ImportLineParser::Result::NoStartChar)
                return std::nullopt;
            if (result != ImportLineParser::Result::Fields || !HasValueText(parser->Fields()))
                continue;
            const int fields = static_cast<int>(parser->Fields().size());
            const int count = m_exported ? fields : CountChannels(parser->Fields());
            return count < fields && IsLastFieldUsed(*parser, fields) ? fields : count;
        }
        return 0;
    }

    /// What ends the first line without a number may be a remark, or a value that is missing there.
    bool IsLastFieldUsed(ImportLineParser& parser, int fields)
    {
        constexpr int ExaminedLines = 1000;
        for (int count = 0; count < ExaminedLines; ++count) {
            const std::optional<QByteArrayView> line = m_lines.Next();
            if (!line)
                break;
            if (parser.Parse(*line) == ImportLineParser::Result::Fields && std::ssize(parser.Fields()) == fields &&
                HasDigitBeforeLetter(parser.Fields().back()))
                return true;
        }
        return false;
    }

    bool Begin(int channels)
    {
        if (!HasTimes())
            SetScanInterval(m_target.Project(), LineInterval());
        m_cells.resize(channels);
        std::vector<ImportChannelInfo> records;
        for (int number = 1; number <= channels; ++number)
            records.push_back({.channelName = QString::number(number), .decimals = ImportedDecimals});
        return m_target.Begin(std::move(records), static_cast<double>(m_lines.Size()));
    }

    bool ReadScans()
    {
        const std::unique_ptr<ImportLineParser> parser = MakeParser();
        for (double index = 0; m_target.ShowProgress(static_cast<double>(m_lines.Position())); ++index) {
            const std::optional<QByteArrayView> line = m_lines.Next();
            if (!line)
                break;
            const ImportLineParser::Result result = parser->Parse(*line);
            if (result == ImportLineParser::Result::NoStartChar)
                return false;
            if (result == ImportLineParser::Result::NoScan || parser->Fields().size() < m_cells.size()) {
                NoteUnreadLine(*line);
                continue;
            }
            if (m_target.ScanCount() == 0)
                m_unreadLines += m_earlyLines[ShapeOf(*line, static_cast<char>(m_settings.delimiter))];
            if (!AddScan(HasTimes() ? parser->Time() : m_start + index * LineInterval(), parser->Fields()))
                return false;
        }
        if (m_unreadLines > 0 && m_isWholeFileWanted)
            return false;
        if (m_unreadLines > 0)
            WriteLogLine(Format("%s: %d lines with values cannot be read whole", m_path, m_unreadLines));
        return !m_lines.HasFailed();
    }

    void NoteUnreadLine(QByteArrayView line)
    {
        if (!LooksLikeScan(line))
            return;
        // Before the first scan, it may be a heading.
        if (m_target.ScanCount() > 0)
            ++m_unreadLines;
        else
            ++m_earlyLines[ShapeOf(line, static_cast<char>(m_settings.delimiter))];
    }

    bool AddScan(TimeValue time, std::span<const QByteArrayView> fields)
    {
        if (HasTimes() && !m_intervalKnown && m_target.ScanCount() > 0 && time > m_target.FirstTime()) {
            SetScanInterval(m_target.Project(),
                            (time - m_target.FirstTime()) / static_cast<double>(m_target.ScanCount()));
            m_intervalKnown = true;
        }
        bool isWhole = true;
        for (std::size_t channel = 0; channel < m_cells.size(); ++channel) {
            const bool comma = HasDecimalComma(fields[channel]);
            m_cells[channel] = ParseImportValue(fields[channel], comma);
            isWhole &= m_cells[channel].IsValid() || !ParseImportValue(fields[channel], !comma).IsValid();
        }
        for (const QByteArrayView further : fields.subspan(m_cells.size()))
            isWhole &= !ParseImportValue(further, HasDecimalComma(further)).IsValid();
        m_unreadLines += !isWhole;
        return m_target.AddScan(time, m_cells);
    }

    /// Where the comma is the delimiter, only a number in quotes can have one.
    bool HasDecimalComma(QByteArrayView field) const
    {
        const bool isSet = m_exported || m_settings.decimalChar != DecimalChar::Point;
        return isSet && (field.contains(',') || (!m_exported && m_settings.delimiter != ','));
    }

    double LineInterval() const { return m_settings.sampleRate + IntervalNudge; }

    const AsciiImportSettings& m_settings;
    const QString m_path;
    const bool m_isWholeFileWanted;
    TextLines m_lines;
    ImportedProject& m_target;
    const TimeValue m_start; ///< For lines without a time.
    std::optional<ExportedRows> m_exported;
    std::vector<ScanChannelInfo> m_cells;
    int m_unreadLines = 0;
    std::map<std::pair<char, qsizetype>, int> m_earlyLines;
    bool m_intervalKnown = false;
};

void RunImportScript(CProject& project, QString& filePath, AsciiImportSettings& settings)
{
    if (settings.scriptPath.isEmpty() || !FileExists(settings.scriptPath))
        return;
    ScriptHost& host = Connected<ScriptHost>();
    constexpr int BeforeImport = 100; // what the script reads as its second type
    const QUuid run = QUuid::createUuid();
    host.StartScript({.file = settings.scriptPath,
                      .context = {.kind = AsciiImportScript,
                                  .project = project.weak_from_this(),
                                  .projectGuid = run,
                                  .runValue = BeforeImport,
                                  .argument = FormatAsciiImportParameters(filePath, project.files.path, settings),
                                  .awaited = true}});
    host.WaitForQueuedScripts();
    ApplyAsciiImportScriptResult(host.TakeScriptResult(run), filePath, settings);
}

std::optional<AsciiImportSettings> AskSettings(const QString& filePath)
{
    const QString path = JoinPath(GetProgramFolders().work, SettingsFileName);
    AsciiImportSettings settings;
    ReadAsciiImportSettings(settings, path);
    TextLines lines(filePath, static_cast<char>(settings.endOfLine));
    const DecimalChar usual = TheLocaleSettings().decimalSeparator == ',' ? DecimalChar::Comma : DecimalChar::Point;
    settings.decimalChar = FindDecimalChar(lines).value_or(usual);
    if (!Connected<AsciiImportEditor>().Edit(settings))
        return std::nullopt;
    WriteAsciiImportSettings(settings, path);
    return settings;
}

} // namespace

bool CompleteAsciiImportRequest(AsciiImportRequest& request)
{
    if (request.filePath.isEmpty())
        request.filePath = SelectImportTextFile();
    if (request.filePath.isEmpty())
        return false;
    if (!request.settings)
        request.settings = AskSettings(request.filePath);
    if (!request.settings)
        return false;
    if (request.projectPath.isEmpty())
        request.projectPath = AskImportTarget(request.filePath);
    return !request.projectPath.isEmpty();
}

std::shared_ptr<CProject> RunAsciiImport(const AsciiImportRequest& request, bool reportErrors)
{
    std::optional<Text> failure = text::ImportError;
    std::shared_ptr<CProject> project = Guarded("ImportAscii", [&]() -> std::shared_ptr<CProject> {
        AsciiImportSettings settings = request.settings.value();
        QString filePath = request.filePath;
        ImportedProject target(request.projectPath, request.options);
        RunImportScript(target.Project(), filePath, settings);
        if (CheckImportTarget(filePath, request.projectPath, request.options))
            return AsciiReader(settings, filePath, target, request.options.Has(IMPORT_WHOLE_FILE)).Read(failure);
        failure.reset();
        return nullptr;
    });
    if (!project && failure && reportErrors && !request.options.Has(IMPORT_QUIET))
        ServiceMessage(*failure);
    return project;
}

std::shared_ptr<CProject> ImportAscii(AsciiImportRequest request)
{
    const bool byUser = !request.settings;
    return CompleteAsciiImportRequest(request) ? RunAsciiImport(request, byUser) : nullptr;
}
