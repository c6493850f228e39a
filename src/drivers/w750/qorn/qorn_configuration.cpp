#include "drivers/w750/qorn/qorn_configuration.h"

#include "common/files/file_content.h"
#include "common/files/folders.h"
#include "common/files/text_cursor.h"
#include "common/files/texts.h"
#include "common/format.h"
#include "common/log/service_message.h"
#include "common/numbers/number_scanner.h"
#include "common/strings/number_lists.h"
#include "common/texts.h"
#include "drivers/w750/program/plc_export.h"
#include "engine/settings/startup/startup_settings.h"

namespace {

constexpr QByteArrayView ProgramKey = "#ZELK-PLC";
constexpr QByteArrayView ConfigurationKey = "#ZELK-QORN";
constexpr QByteArrayView PresetsKey = "#MARKER-PRESETS";
constexpr QByteArrayView ModulesKey = "#MODULES";
constexpr QByteArrayView ModuleItemsKey = "#MODULE-ITEMS:";

/// Reads the lines of a configuration. Past the end it goes on with nothing, and `isWhole` turns false.
class ConfigurationReader {
public:
    explicit ConfigurationReader(QByteArrayView text) : m_cursor(text) {}

    /// Moves behind the line of the next such key. Stays where it is when there is none.
    bool FindKey(QByteArrayView key)
    {
        const qsizetype position = m_cursor.Rest().indexOf(key);
        if (position < 0)
            return false;
        m_cursor.Advance(position);
        m_cursor.SkipLine();
        return true;
    }

    void SkipLine() { m_cursor.SkipLine(); }
    void SkipToNumbers() { m_cursor.SkipToDigit('\n'); }

    QByteArray TakeLine()
    {
        isWhole = isWhole && !m_cursor.AtEnd();
        return m_cursor.TakeLine();
    }

    template <class... Number>
    void TakeNumbers(Number&... numbers)
    {
        const QByteArray line = TakeLine();
        isWhole = isWhole && ScanNumbers(line, numbers...) == sizeof...(numbers);
    }

    /// Reads so many entries, unless the text is too short for them.
    template <class ReadEntry>
    void Repeat(int count, const ReadEntry& readEntry)
    {
        isWhole = isWhole && count >= 0 && count <= m_cursor.Rest().size();
        for (int i = 0; isWhole && i < count; ++i)
            readEntry();
    }

    bool isWhole = true;

private:
    TextCursor m_cursor;
};

std::vector<QORNMarker> ReadPresets(ConfigurationReader reader, bool& isWhole)
{
    std::vector<QORNMarker> markers;
    int count = 0;
    if (reader.FindKey(PresetsKey))
        reader.TakeNumbers(count);
    reader.Repeat(count, [&] {
        QORNMarker marker;
        reader.TakeNumbers(marker.number, marker.value);
        reader.isWhole = reader.isWhole && marker.number > 0;
        --marker.number;
        markers.push_back(marker);
    });
    isWhole = reader.isWhole;
    return markers;
}

QORNModuleOutput ReadOutput(ConfigurationReader& reader)
{
    QORNModuleOutput output;
    for (const QByteArray& text : reader.TakeLine().split(';')) {
        QORNModuleOutputTarget target;
        if (ScanNumbers(text, target.type, target.number) == 2)
            output.targets.push_back(target);
    }
    return output;
}

QORNPLCFunction ReadFunction(ConfigurationReader& reader)
{
    QORNPLCFunction function;
    int inputs = 0;
    int outputs = 0;
    reader.TakeNumbers(function.code, function.instance, inputs, outputs);
    reader.Repeat(inputs, [&] {
        QORNModuleInput input;
        reader.TakeNumbers(input.type, input.value);
        function.inputs.push_back(input);
        reader.SkipToNumbers();
    });
    reader.Repeat(outputs, [&] {
        function.outputs.push_back(ReadOutput(reader));
        reader.SkipToNumbers();
    });
    reader.SkipLine();
    return function;
}

void ReadModule(ConfigurationReader& reader, std::vector<QORNPLCFunction>& functions)
{
    reader.FindKey(ModuleItemsKey);
    reader.SkipToNumbers();
    int count = 0;
    bool hasSteps = false;
    reader.TakeNumbers(count, hasSteps);
    reader.SkipLine();
    const std::vector<int> steps = hasSteps ? ParseIntList(FromCodePage(reader.TakeLine())) : std::vector<int>();
    reader.Repeat(count, [&] {
        functions.push_back(ReadFunction(reader));
        functions.back().steps = steps;
    });
}

/// Tells the user when the file holds no program.
std::optional<QByteArray> CompileProgram(const QString& path)
{
    PLCProgram program;
    if (!program.Load(path))
        return std::nullopt;
    std::optional<QByteArray> configuration = ExportQornConfiguration(program);
    if (!configuration)
        ServiceMessage(text::InvalidFileFormat);
    else if (Startup()->masterControl)
        WriteWholeFile(GetTempDirectory() + "ZELKTMP.QORN", *configuration);
    return configuration;
}

} // namespace

std::optional<QORNConfiguration> ParseQornConfiguration(QByteArrayView text)
{
    ConfigurationReader reader(text);
    QORNConfiguration configuration;
    bool hasAllPresets = true;
    configuration.markers = ReadPresets(reader, hasAllPresets);
    if (!text.startsWith(ConfigurationKey) || !hasAllPresets || !reader.FindKey(ModulesKey))
        return std::nullopt;
    int modules = 0;
    reader.TakeNumbers(modules);
    reader.SkipLine();
    reader.Repeat(modules, [&] { ReadModule(reader, configuration.functions); });
    return reader.isWhole ? std::optional(configuration) : std::nullopt;
}

std::optional<QORNConfiguration> ReadQornConfiguration(const QString& path)
{
    std::optional<QByteArray> content = path.isEmpty() ? std::nullopt : ReadWholeFile(path);
    if (!content) {
        ServiceMessageText(Format("%s: %s", text::NotFound, path));
        return std::nullopt;
    }
    if (content->startsWith(ProgramKey) && !(content = CompileProgram(path)))
        return std::nullopt;
    std::optional<QORNConfiguration> configuration = ParseQornConfiguration(*content);
    if (!configuration)
        ServiceMessage(text::InvalidFileFormat);
    return configuration;
}
