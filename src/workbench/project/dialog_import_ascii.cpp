#include "workbench/project/dialog_import_ascii.h"

#include "common/connector.h"
#include "engine/hooks/file_readers.h"
#include "engine/project/import/texts.h"
#include "engine/settings/files/file_selection.h"

namespace {

constexpr int LastCharacterCode = 255;
constexpr int MostSkipped = 10000;
constexpr double LongestSampleRate = 100000;
constexpr int MaxPathLength = 260;
constexpr int NarrowField = 5;
constexpr int WideField = 9;

/// A field below its label.
void AddNumberColumn(Form row, int id, const char* label, int& value, int minimum, int maximum)
{
    Form column = row.Column();
    column.Label(label);
    column.Number(id, {}, value).Range(minimum, maximum).Width(NarrowField);
}

class DialogEditor : public AsciiImportEditor {
public:
    bool Edit(AsciiImportSettings& settings) override { return DialogImportAscii(settings).DoModal() == IdOk; }

private:
    Connection<AsciiImportEditor> m_connection{*this};
};

} // namespace

DialogImportAscii::DialogImportAscii(AsciiImportSettings& settings)
    : XDialog("Ascii import", nullptr, DialogButtons::OkCancelHelp)
{
    SetHelpContext(text::TopicAsciiFormat.id);
    Form body = Body();
    body.Number(IdHeaderLines, "Number of lines to skip (header):", settings.headerLines)
        .Range(0, MostSkipped)
        .Width(WideField);
    const auto dateTime = body.Check(IdUseDateTime, "Use Date/Time evaluation", settings.useDateTime);
    body.Number(IdSampleRate, "Sample rate:", settings.sampleRate)
        .Range(0, LongestSampleRate)
        .Width(WideField)
        .Unit("seconds")
        .EnabledIf([dateTime] { return !dateTime->isChecked(); });
    body.Choice(IdDecimalChar, "Decimal character:", settings.decimalChar, {".", ","}).Width(WideField);
    AddLineFormat(settings, dateTime);
    AddScript(settings.scriptPath);
}

void DialogImportAscii::AddLineFormat(AsciiImportSettings& settings, const Condition& usesDateTime)
{
    Form group = Body().Group("Line format:");
    Form row = group.Row();
    AddNumberColumn(row, IdLineSkip, "Skip:", settings.lineSkip, 0, MostSkipped);
    AddNumberColumn(row, IdStartChar, "Delimiter:", settings.startChar, 0, LastCharacterCode);
    for (int field = 0; field < AsciiImportSettings::TimeFieldCount; ++field) {
        Form column = row.Column().EnabledIf(usesDateTime);
        column.Choice(IdFirstFieldKind + field, {}, settings.fieldKinds[field],
                      {"Sec", "Min", "Hour", "Day", "Mon", "Year2", "Year4", "---"});
        column.Row()
            .Number(IdFirstFieldSkip + field, "Skip:", settings.fieldSkips[field])
            .Range(0, MostSkipped)
            .Width(NarrowField);
    }
    AddNumberColumn(row, IdDelimiter, "Delimiter:", settings.delimiter, 1, LastCharacterCode);
    AddNumberColumn(row, IdEndOfLine, "EOL:", settings.endOfLine, 1, LastCharacterCode);
    group.Label("TAB=9     ;=59   ,=44   LineFeed=10");
}

void DialogImportAscii::AddScript(QString& path)
{
    Form group = Body().Group("Run script before import:");
    const auto edit = group.Edit(IdScript, {}, path).MaxLength(MaxPathLength);
    group.Beside(edit).BrowseButton(IdBrowseScript, [edit] {
        if (const QString chosen = SelectScriptFile(); !chosen.isEmpty())
            edit->setText(chosen);
    });
}

std::shared_ptr<void> RegisterImportDialogs()
{
    return std::make_shared<DialogEditor>();
}
