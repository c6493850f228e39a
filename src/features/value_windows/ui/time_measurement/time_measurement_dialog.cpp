#include "features/value_windows/ui/time_measurement/time_measurement_dialog.h"

#include "common/format.h"
#include "common/texts.h"
#include "engine/audit/audit_trail.h"
#include "features/analysis/time_measurement/texts.h"
#include "toolkit/forms/form_table.h"
#include "workbench/texts.h"

#include <algorithm>

namespace {

constexpr int LongestComment = 30;
constexpr int OperandDigits = 7;
constexpr int ColumnsPerCondition = 3;

} // namespace

TimeMeasurementDialog::TimeMeasurementDialog() : XDialog("Time measurements", nullptr, DialogButtons::None)
{
    SetHelpContext(text::TimeMeasurementsTopic.id);
    FormTable table(*this, Body());
    table.Cell(0, int(Column::StartOperand), ColumnsPerCondition).Label("Timer start condition:");
    table.Cell(0, int(Column::StopOperand), ColumnsPerCondition).Label("Timer stop condition:");
    table.Cell(0, int(Column::Comment)).Label("Comment:");
    for (int row = 0; row < TimeMeasurementCount; ++row)
        AddRow(table, row);

    AddButton(IdLoad, "Load", [this] { Load(); });
    AddButton(
        IdSave, "Save", [this] { Save(); }, ButtonPlace::Main);
    AddButton(
        IdSaveAs, "SaveAs", [this] { SaveAs(); }, ButtonPlace::Main);
    AddButton(
        IdCancel, "Cancel", [this] { OnCancel(); }, ButtonPlace::Main);
    AddButton(
        IdHelp, "Help", [this] { OnHelp(); }, ButtonPlace::Main)
        ->setIcon(LoadIcon(Icon::Help));
}

void TimeMeasurementDialog::AddRow(FormTable& table, int row)
{
    const auto cell = [&](Column column) { return table.Cell(row + 1, int(column)); };
    const auto addText = [&](Column column, QString& text) {
        cell(column).Edit(IdOf(row, column), {}, text).MaxLength(MaxTMFieldLength).Width(OperandDigits);
    };
    const auto addCondition = [&](TMCondition& condition, Column operand, Column relation, Column value) {
        addText(operand, condition.operand);
        cell(relation).Choice(IdOf(row, relation), {}, condition.comparison, {"=", "!=", ">=", "<=", ">", "<"});
        addText(value, condition.value);
    };
    using enum Column;
    TMInfo& measurement = m_rows[row];
    cell(Active).Check(IdOf(row, Active), Format("%d:", row + 1), measurement.active);
    addCondition(measurement.start, StartOperand, StartOperator, StartValue);
    addCondition(measurement.stop, StopOperand, StopOperator, StopValue);
    cell(Comment).Edit(IdOf(row, Comment), {}, measurement.comment).MaxLength(LongestComment).Width(LongestComment);
}

void TimeMeasurementDialog::Load()
{
    const QString path = SelectTimeMeasurementFile(FileUse::Open);
    if (path.isEmpty())
        return;
    const std::optional<std::vector<TMInfo>> loaded = LoadTimeMeasurements(path);
    if (!loaded)
        return ShowFileNotFound(path);
    std::ranges::copy(*loaded, m_rows.begin());
    LoadFields();
    SetCurrentFile(path);
}

void TimeMeasurementDialog::Save()
{
    if (m_currentFile.isEmpty())
        SaveAs();
    else if (ReadRows() && SaveFile(m_currentFile))
        EndDialog(IdOk);
}

void TimeMeasurementDialog::SaveAs()
{
    if (!ReadRows())
        return;
    if (const QString path = SelectTimeMeasurementFile(FileUse::Save); !path.isEmpty())
        SaveFile(path);
}

bool TimeMeasurementDialog::ReadRows()
{
    if (!SaveFields())
        return false;
    for (int row = 0; row < TimeMeasurementCount; ++row) {
        if (!NormalizeTimeMeasurement(m_rows[row])) {
            ShowMessage(Format("%s %d: %s", text::GridRow, row + 1, text::SyntaxError));
            return false;
        }
    }
    LoadFields();
    return true;
}

bool TimeMeasurementDialog::SaveFile(const QString& path)
{
    SetCurrentFile(path);
    if (!SaveTimeMeasurements(path, m_rows)) {
        ShowMessage(Format("%s\n%s", text::OperationFailed, path));
        return false;
    }
    TheAuditTrail().LogProjectAction(AuditAction::TimeMeasurementFileSaved, nullptr, {path});
    return true;
}

void TimeMeasurementDialog::SetCurrentFile(const QString& path)
{
    m_currentFile = path;
    setWindowTitle(path);
}
