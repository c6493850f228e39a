#include "features/export/export_header.h"

#include "common/connector.h"
#include "common/format.h"
#include "common/numbers/whole_value.h"
#include "common/strings/exported_text.h"
#include "common/strings/hex_text.h"
#include "common/texts.h"
#include "engine/devices/texts.h"
#include "engine/hooks/batch_files.h"
#include "engine/hooks/plugin_hooks.h"
#include "engine/hooks/stored_batch.h"
#include "engine/project/change/texts.h"
#include "engine/project/model/channels/channel_ops.h"
#include "engine/project/tokens/texts.h"
#include "engine/settings/startup/startup_settings.h"
#include "engine/texts.h"
#include "features/export/texts.h"
#include "features/import/texts.h"

namespace {

constexpr char LineEnd[] = "\r\n";

QString ZeroModeText(const Channel& channel)
{
    const ZeroCorrection mode = channel.settings.zeroCorrection;
    return Format("%s/%s", mode == ZeroCorrection::Off ? text::Off : text::On,
                  mode == ZeroCorrection::MathData ? text::MathData : text::RawData);
}

class HeaderWriter {
public:
    HeaderWriter(CProject& project, const ExportSettings& settings, const ExportRows& rows)
        : m_project(project), m_settings(settings), m_rows(rows), m_separator(GetExportSeparator(settings))
    {
    }

    QByteArray Write()
    {
        for (const QString& line : Startup()->exportHeaderLines + m_settings.headerLines)
            m_out += ToStoredText(line) + '\n';
        m_out += Connected<PluginHooks>().DLLExport(m_project);
        WriteEvents();
        if (m_settings.items.projectInfo)
            WriteProjectInfo();
        if (const auto batch = m_settings.items.batchInfo ? DescribeBatch(m_project) : std::nullopt)
            WriteBatch(*batch);
        WriteChannelLines();
        if (m_settings.items.dataHeader)
            m_out += "[Data:]\r\n";
        return m_out;
    }

private:
    using Cell = std::function<QByteArray(const Channel&)>;

    bool InColumns() const { return m_settings.headerLayout == ExportHeaderLayout::Columns; }
    QByteArray Number(const QByteArray& text) const { return FormatExportLine(m_settings, text); }
    void LabelledLine(const QString& label, const QByteArray& cell)
    {
        m_out += ToStoredText(label) + m_separator + cell + LineEnd;
    }

    void WriteEvents()
    {
        if (!m_rows.AllEvents().empty())
            m_out += "[Events:]\n";
        for (const EventLogInfo& event : m_rows.AllEvents())
            m_out += FormatStored("%s;%s;%s\n", FormatDateTime(event.time), event.text, event.userName);
    }

    void WriteProjectInfo()
    {
        const std::vector<LabelledText> fields = ProjectInfoFields(m_project);
        for (const LabelledText& field : fields)
            LabelledLine(field.label + u':', ToStoredText(field.text));
        if (!fields.empty())
            m_out += LineEnd;
        for (const QString& line : ProjectInfoLines(m_project))
            m_out += ToStoredText(line) + LineEnd;
    }

    void WriteBatch(const BatchTexts& batch)
    {
        for (const LabelledText& field : batch.fields) {
            const bool isName = &field == &batch.fields.front();
            LabelledLine(field.label, isName ? ToStoredText(field.text) : QuoteCell(field.text));
        }
        for (const LabelledText& identifier : batch.identifiers) {
            if (!identifier.label.isEmpty() || !identifier.text.isEmpty())
                LabelledLine(identifier.label, QuoteCell(identifier.text));
        }
        if (!batch.signatures.empty())
            m_out += LineEnd;
        for (const BatchSignatureTexts& signature : batch.signatures) {
            QByteArray line = FormatStored("%s;%s", signature.title, signature.state);
            if (!signature.time.isEmpty())
                line += FormatStored(";\"%s\";%s", signature.time, signature.particulars);
            m_out += ApplyExportSeparator(m_settings, line) + LineEnd;
        }
        m_out += LineEnd;
    }

    void WriteChannelLines()
    {
        const ExportHeaderItems& items = m_settings.items;
        const auto setting = [](QString ChannelSettings::*member) {
            return [member](const Channel& channel) { return channel.settings.*member; };
        };
        if (items.number)
            WriteLine(
                text::ExportChannelNumber, [](const Channel& c) { return FormatStored("\"%d\"", c.number); }, true);
        if (items.device)
            WriteTexts(text::Device, GetChannelDeviceName);
        if (items.name)
            WriteTexts(text::ExportChannelName, setting(&ChannelSettings::inputName));
        if (items.unit)
            WriteTexts(text::Unit, setting(&ChannelSettings::unit));
        if (items.comment)
            WriteTexts(text::Comment, setting(&ChannelSettings::comment));
        if (items.tag)
            WriteTexts(text::Tag, setting(&ChannelSettings::tag));
        if (items.displayRange) {
            WriteLine("YMin", [](const Channel& c) { return FormatStored("%g", c.settings.displayLow); });
            WriteLine("YMax", [](const Channel& c) { return FormatStored("%g", c.settings.displayHigh); });
        }
        if (items.formula)
            WriteLine(text::GridFormula, [this](const Channel& c) { return TextCell(c.settings.formula); });
        if (items.userColumns)
            WriteUserColumns();
        if (items.referenceValue && !m_project.settings.zeroMeasurement.records.empty())
            WriteReferenceValues();
    }

    void WriteUserColumns()
    {
        for (int user = 0; user < UserColumnCount; ++user) {
            if (m_project.settings.columns[static_cast<std::size_t>(ColumnOfUserColumn(user))].visible)
                WriteTexts(m_project.settings.userColumns[user].name,
                           [&](const Channel& channel) { return GetChannelColumnText(m_project, channel, user); });
        }
    }

    void WriteReferenceValues()
    {
        WriteLine(text::GridZeroCorrection, [this](const Channel& channel) {
            const std::optional<QString> value = ReferenceValueText(channel);
            return value ? Number(ToStoredText(*value)) : InvalidCellText(m_settings);
        });
        WriteExportRowLabel(text::ZeroOffsetType);
        WriteCells([this](const Channel& channel) { return Number(ToStoredText(ZeroModeText(channel))); });
    }

    QByteArray TextCell(const QString& text) const { return InColumns() ? QuoteCell(text) : ToStoredText(text); }

    void WriteTexts(const PromptText& label, const std::function<QString(const Channel&)>& textOf)
    {
        WriteLine(label, [&](const Channel& c) { return TextCell(textOf(c)); });
    }

    void WriteLine(const PromptText& label, const Cell& cell, bool alwaysSeparated = false)
    {
        WriteExportRowLabel(label);
        if (InColumns())
            return WriteCells(cell, alwaysSeparated);
        for (const ExportRows::Column& column : m_rows.Columns())
            m_out += cell(m_project.channels[column.number - 1]) + LineEnd;
    }

    void WriteCells(const Cell& cell, bool alwaysSeparated = false)
    {
        bool separated = alwaysSeparated || m_rows.SeparatesFirstCell();
        for (const ExportRows::Column& column : m_rows.Columns()) {
            if (std::exchange(separated, true))
                m_out += m_separator;
            m_out += cell(m_project.channels[column.number - 1]);
        }
        m_out += LineEnd;
    }

    /// Fills the columns of the time and the events.
    void WriteExportRowLabel(const PromptText& label)
    {
        const ExportIndex index = m_rows.Index();
        if (!InColumns()) {
            m_out += QByteArray(LineEnd).repeated(index <= ExportIndex::DateTime ? 2
                                                  : index < ExportIndex::None    ? 1
                                                                                 : 0);
            return;
        }
        const QByteArray emptyCell = m_separator + QByteArray("\"\"");
        if (index < ExportIndex::None)
            m_out += QuoteCell(label);
        if (index == ExportIndex::DateAndTime)
            m_out += emptyCell;
        if (m_settings.events)
            m_out += emptyCell;
    }

    CProject& m_project;
    const ExportSettings& m_settings;
    const ExportRows& m_rows;
    const char m_separator;
    QByteArray m_out;
};

BatchSignatureTexts DescribeSignature(const StoredSignature& signature)
{
    if (signature.time == 0)
        return {UnscrambleFromHex(signature.title), LoadResourceText(text::NotSigned)};
    return {UnscrambleFromHex(signature.title), LoadResourceText(text::Signed), FormatDateTime(signature.time),
            Format("%s;%s;%s;%s", UnscrambleFromHex(signature.userName), UnscrambleFromHex(signature.userId),
                   signature.rejected ? text::NotAccepted : text::Accepted, UnscrambleFromHex(signature.comment))};
}

void AddUnlessEmpty(std::vector<LabelledText>& fields, Text label, const QString& text)
{
    if (!text.isEmpty())
        fields.push_back({LoadResourceText(label), text});
}

} // namespace

QByteArray FormatExportHeader(CProject& project, const ExportSettings& settings, const ExportRows& rows)
{
    return HeaderWriter(project, settings, rows).Write();
}

QByteArray QuoteCell(const QString& text)
{
    return '"' + ToStoredText(text).replace("\"", "\"\"") + '"';
}

QByteArray InvalidCellText(const ExportSettings& settings)
{
    const QByteArray text = settings.invalidOutput == InvalidDataOutput::Value
                                ? FormatStored("%g", settings.invalidValue)
                                : ToStoredText(settings.invalidText);
    bool isNumber = false; // also as a text, beside the other numbers
    text.toDouble(&isNumber);
    return isNumber ? FormatExportLine(settings, text) : text;
}

std::vector<LabelledText> ProjectInfoFields(const CProject& project)
{
    const ProjectDescription& description = project.settings.description;
    std::vector<LabelledText> fields;
    AddUnlessEmpty(fields, text::GridCompany, description.enterprise);
    AddUnlessEmpty(fields, text::Group, description.group);
    AddUnlessEmpty(fields, text::GridOperator, description.operatorName);
    return fields;
}

QStringList ProjectInfoLines(const CProject& project)
{
    const auto& comments = project.settings.description.comments;
    QStringList lines(comments.begin(), comments.end());
    lines.removeAll(QString());
    return lines;
}

std::optional<BatchTexts> DescribeBatch(const CProject& project)
{
    if (project.settings.origin != ProjectOrigin::BatchFile)
        return std::nullopt;
    const StoredBatch batch = Connected<BatchFiles>().BatchOf(project);
    BatchTexts texts;
    const auto add = [&](Text label, const QString& text) { texts.fields.push_back({LoadResourceText(label), text}); };
    add(text::BatchName, batch.batchName);
    AddUnlessEmpty(texts.fields, text::BatchDirectory, batch.directory);
    add(text::Unit, batch.unit);
    add(text::OnlineAlarmBatchColumn, batch.batch);
    AddUnlessEmpty(texts.fields, text::LotNumberLabel, batch.lotNumber);
    add(text::StartTime, FormatDateTime(batch.startTime));
    add(text::EndTime, FormatDateTime(batch.endTime));
    for (const StoredBatchInput& input : batch.inputs)
        texts.identifiers.push_back({input.name, input.value});
    std::ranges::transform(batch.signatures, std::back_inserter(texts.signatures), DescribeSignature);
    return texts;
}

std::optional<QString> ReferenceValueText(const Channel& channel)
{
    const bool ofMath = channel.settings.zeroCorrection == ZeroCorrection::MathData;
    const ScanChannelInfo zero = ofMath ? channel.run.rawZero : channel.run.zero;
    if (!zero.IsValid())
        return std::nullopt;
    return FormatExportValue(zero.value, channel.settings.decimals).ToString();
}

ValueText FormatExportValue(double value, int decimals)
{
    return FormatWholeValue(value, 0, decimals + ExportWidthBesideDecimals, decimals, ValueFormat::LeftAligned);
}
