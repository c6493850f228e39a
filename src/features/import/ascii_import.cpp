#include "features/import/ascii_import.h"

#include "common/connector.h"
#include "common/files/paths.h"
#include "common/log/guarded.h"
#include "common/log/service_message.h"
#include "common/numbers/number_scanner.h"
#include "common/strings/characters.h"
#include "common/system/program_folders.h"
#include "common/time/clock.h"
#include "engine/devices/table/device_types.h"
#include "engine/hooks/script_host.h"
#include "engine/hooks/script_kinds.h"
#include "engine/project/import/imported_project.h"
#include "engine/project/import/text_lines.h"
#include "engine/project/import/texts.h"
#include "engine/project/model/project.h"
#include "engine/project/scan/time_base.h"

#include <algorithm>
#include <cmath>

namespace {

constexpr char SettingsFileName[] = "#AsciiImport.inf";
constexpr qsizetype LongestCountedField = 999;
constexpr qsizetype ExaminedLastFieldLength = 49;
constexpr int FirstYearOfLastCentury = 80;
constexpr int ImportedDecimals = 4;
// They keep times that are sums from showing a last digit too low.
constexpr double IntervalNudge = 5e-8;
constexpr double StartNudge = 1e-6;

QByteArrayView Skip(QByteArrayView text, qsizetype count)
{
    return text.sliced(std::clamp<qsizetype>(count, 0, text.size()));
}

int WidthOf(TimeFieldKind kind)
{
    return kind == TimeFieldKind::Unused ? 0 : kind == TimeFieldKind::Year4 ? 4 : 2;
}

void SetTimeField(TimeFields& time, TimeFieldKind kind, int value)
{
    using enum TimeFieldKind;
    if (kind == Second)
        time.second = value;
    else if (kind == Minute)
        time.minute = value;
    else if (kind == Hour)
        time.hour = value;
    else if (kind == Day)
        time.day = value;
    else if (kind == Month)
        time.month = value;
    else if (kind == Year2)
        time.year = value + (value < FirstYearOfLastCentury ? 2000 : 1900);
    else if (kind == Year4)
        time.year = value;
}

/// Delimiters in a row count as one.
void SplitFields(QByteArrayView text, char delimiter, std::vector<QByteArrayView>& fields)
{
    fields.clear();
    for (const char* start = text.begin();;) {
        const char* const end = std::find(start, text.end(), delimiter);
        fields.emplace_back(start, end);
        if (end == text.end())
            return;
        start = std::find_if(end, text.end(), [delimiter](char each) { return each != delimiter; });
    }
}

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

/// Takes lines apart. The parts of the time that a line does not give stay those of the line before.
class LineParser {
public:
    enum class Result {
        Fields,
        NoScan, ///< Blank, or without the date and time that it should have: a heading or a summary.
        NoStartChar,
    };

    explicit LineParser(const AsciiImportSettings& settings) : m_settings(settings) {}

    Result Parse(QByteArrayView line)
    {
        const bool hasStartChar = m_settings.startChar != 0;
        if ((hasStartChar || m_settings.useDateTime) && line.trimmed().isEmpty())
            return Result::NoScan;
        line = Skip(line, m_settings.lineSkip);
        if (hasStartChar) {
            const qsizetype start = line.indexOf(static_cast<char>(m_settings.startChar));
            if (start < 0)
                return Result::NoStartChar;
            line = line.sliced(start + 1);
        }
        if (m_settings.useDateTime && (!TakeTime(line) || line.trimmed().isEmpty()))
            return Result::NoScan;
        SplitFields(line, static_cast<char>(m_settings.delimiter), m_fields);
        return Result::Fields;
    }

    std::span<const QByteArrayView> Fields() const { return m_fields; }
    TimeValue Time() const { return MakeTimeValue(m_time); }

private:
    bool TakeTime(QByteArrayView& line)
    {
        TimeFields time = m_time;
        bool wanted = false;
        bool found = false;
        for (int field = 0; field < AsciiImportSettings::TimeFieldCount; ++field) {
            const TimeFieldKind kind = m_settings.fieldKinds[field];
            const int width = WidthOf(kind);
            wanted |= width > 0;
            if (int value = 0; NumberScanner(line.first(std::min<qsizetype>(width, line.size()))).Read(value)) {
                SetTimeField(time, kind, value);
                found = true;
            }
            line = Skip(Skip(line, width), m_settings.fieldSkips[field]);
        }
        if (found != wanted || MakeTimeValue(time) == InvalidTimeValue)
            return false;
        m_time = time;
        return true;
    }

    const AsciiImportSettings& m_settings;
    TimeFields m_time;
    std::vector<QByteArrayView> m_fields;
};

/// Reads one file into a project.
class AsciiReader {
public:
    AsciiReader(const AsciiImportSettings& settings, const QString& filePath, ImportedProject& target)
        : m_settings(settings), m_lines(filePath, static_cast<char>(settings.endOfLine)), m_target(target)
    {
    }

    /// Null on failure; `failure` is then what to tell the user, if anything.
    std::shared_ptr<CProject> Read(std::optional<Text>& failure)
    {
        for (int line = 0; line < m_settings.headerLines && m_lines.Next(); ++line) {
        }
        const std::int64_t dataStart = m_lines.Position();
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
    /// By the first line of values. Nothing when that lacks the start character.
    std::optional<int> FindChannelCount()
    {
        LineParser parser(m_settings);
        while (const std::optional<QByteArrayView> line = m_lines.Next()) {
            const LineParser::Result result = parser.Parse(*line);
            if (result == LineParser::Result::NoStartChar)
                return std::nullopt;
            if (result == LineParser::Result::Fields && !line->trimmed().isEmpty())
                return CountChannels(parser.Fields());
        }
        return 0;
    }

    bool Begin(int channels)
    {
        if (!m_settings.useDateTime)
            SetScanInterval(m_target.Project(), LineInterval());
        m_cells.resize(channels);
        std::vector<ImportChannelInfo> records;
        for (int number = 1; number <= channels; ++number)
            records.push_back({.channelName = QString::number(number), .decimals = ImportedDecimals});
        return m_target.Begin(std::move(records), static_cast<double>(m_lines.Size()));
    }

    bool ReadScans()
    {
        const TimeValue start =
            m_settings.startTime != 0 ? m_settings.startTime + StartNudge : std::floor(GetLocalTimeSeconds());
        LineParser parser(m_settings);
        for (double index = 0; m_target.ShowProgress(static_cast<double>(m_lines.Position())); ++index) {
            const std::optional<QByteArrayView> line = m_lines.Next();
            if (!line)
                break;
            const LineParser::Result result = parser.Parse(*line);
            if (result == LineParser::Result::NoStartChar)
                return false;
            if (result == LineParser::Result::NoScan || parser.Fields().size() < m_cells.size())
                continue;
            if (!AddScan(m_settings.useDateTime ? parser.Time() : start + index * LineInterval(), parser.Fields()))
                return false;
        }
        return !m_lines.HasFailed();
    }

    bool AddScan(TimeValue time, std::span<const QByteArrayView> fields)
    {
        if (m_settings.useDateTime && !m_intervalKnown && m_target.ScanCount() > 0 && time > m_target.FirstTime()) {
            SetScanInterval(m_target.Project(),
                            (time - m_target.FirstTime()) / static_cast<double>(m_target.ScanCount()));
            m_intervalKnown = true;
        }
        for (std::size_t channel = 0; channel < m_cells.size(); ++channel)
            m_cells[channel] = ParseImportValue(fields[channel], m_settings.decimalChar != DecimalChar::Point);
        return m_target.AddScan(time, m_cells);
    }

    double LineInterval() const { return m_settings.sampleRate + IntervalNudge; }

    const AsciiImportSettings& m_settings;
    TextLines m_lines;
    ImportedProject& m_target;
    std::vector<ScanChannelInfo> m_cells;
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

std::optional<AsciiImportSettings> AskSettings()
{
    const QString path = JoinPath(GetProgramFolders().work, SettingsFileName);
    AsciiImportSettings settings;
    ReadAsciiImportSettings(settings, path);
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
        request.settings = AskSettings();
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
            return AsciiReader(settings, filePath, target).Read(failure);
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
