#include "workbench/dialogs/devices/device_scalings_dialog.h"

#include "common/numbers/number_text.h"
#include "toolkit/lists/dialogs/dialog_list.h"
#include "workbench/dialogs/texts.h"

#include <array>

namespace {

enum ScalingColumn {
    NumberColumn,
    NameColumn,
    FirstPointColumn,
    UnitColumn = FirstPointColumn + 4,
    DecimalsColumn
};

constexpr std::array Points{&DeviceScalingInfo::x1, &DeviceScalingInfo::y1, &DeviceScalingInfo::x2,
                            &DeviceScalingInfo::y2};
constexpr Color CheckColor = 0x7878FF;

QStringList DecimalsTexts()
{
    QStringList texts;
    for (int decimals = 0; decimals <= DeviceScalingInfo::MaxDecimals; ++decimals)
        texts.append(QString::number(decimals));
    return texts;
}

QString ValueText(const DeviceScalingInfo& scaling, int column)
{
    if (column == DecimalsColumn)
        return QString::number(scaling.decimals);
    return column == UnitColumn ? scaling.unit : FloatToString(scaling.*Points.at(column - FirstPointColumn));
}

void SetValue(DeviceScalingInfo& scaling, int column, const QString& entry)
{
    if (column == DecimalsColumn)
        scaling.decimals = entry.toInt();
    else if (column == UnitColumn)
        scaling.unit = entry;
    else
        scaling.*Points.at(column - FirstPointColumn) = static_cast<float>(ParseFloatValue(entry));
}

/// Empty when cancelled, or when a number was needed.
QString AskColumnValue(int column, const QString& heading)
{
    if (column == DecimalsColumn)
        return DecimalsTexts().value(RunSelectionWindow(DecimalsTexts()));
    const QString entry = ShowInputWindow({.caption = heading}).value_or(QString());
    bool isTaken = true;
    if (column != UnitColumn)
        ParseFloatValue(entry, &isTaken);
    if (isTaken)
        return entry;
    BeepDefault();
    return {};
}

} // namespace

DialogDeviceScalings::DialogDeviceScalings(QWidget* parent)
    : XDialog("Channel scalings", parent), m_list(new DialogListCtrl)
{
    m_list->AddColumn("#", 50);
    m_list->AddColumn(LoadResourceText(text::ScalingNameColumn), 90);
    for (const char* heading : {"X1", "Y1", "X2", "Y2"})
        m_list->numberColumns.push_back(m_list->AddColumn(heading, 70));
    m_list->AddColumn(LoadResourceText(text::Unit), 60);
    m_list->AddColumn(LoadResourceText(text::Decimals), 45);
    m_list->onColumnClick = [this](int column) { OnColumnCommand(column); };
    Body().Add(IdList, m_list);
    AddButton(IdMove, "Move scalings...", [this] { OnMoveScalings(); }).EnabledIf([this] { return !readOnly; });
}

void DialogDeviceScalings::OnInitDialog()
{
    for (int row = 0; row < std::ssize(scalings); ++row) {
        m_list->AddRow({QString::number(row + 1)});
        m_list->SetCellCheck(row, NumberColumn, 0);
        m_list->SetCellCheckColor(row, NumberColumn, CheckColor);
        m_list->EnableCellCheck(row, NumberColumn, !readOnly);
    }
    ShowScalings();
}

void DialogDeviceScalings::ShowScalingRow(int row)
{
    const DeviceScalingInfo& scaling = scalings[row];
    m_list->SetCellText(row, NameColumn, scaling.name);
    for (int column = FirstPointColumn; column <= DecimalsColumn; ++column) {
        m_list->SetCellText(row, column, ValueText(scaling, column));
        m_list->SetCellEditable(row, column, !readOnly && column != DecimalsColumn);
    }
    if (!readOnly)
        m_list->SetCellCombo(row, DecimalsColumn, true, DecimalsTexts(), DeviceScalingInfo::MaxDecimals + 1,
                             scaling.decimals);
}

void DialogDeviceScalings::ShowScalings()
{
    for (int row = 0; row < m_list->GetItemCount(); ++row)
        ShowScalingRow(row);
}

void DialogDeviceScalings::ApplyScalingList()
{
    m_list->CommitEdit();
    for (int row = 0; row < m_list->GetItemCount(); ++row) {
        for (int column = FirstPointColumn; column <= DecimalsColumn; ++column) {
            // A cell shows six digits only, so one that was left alone must not be read back.
            if (const QString entry = m_list->GetCellText(row, column); entry != ValueText(scalings[row], column))
                SetValue(scalings[row], column, entry);
        }
    }
}

void DialogDeviceScalings::OnColumnCommand(int column)
{
    if (readOnly || column == NameColumn)
        return;
    if (column == NumberColumn) {
        ChooseCheckedRows(*m_list);
        return;
    }
    ApplyScalingList();
    const QString entry = AskColumnValue(column, m_list->GetColumnHeading(column));
    for (int row = 0; !entry.isEmpty() && row < m_list->GetItemCount(); ++row) {
        if (m_list->IsCellChecked(row, NumberColumn))
            SetValue(scalings[row], column, entry);
    }
    ShowScalings();
}

void DialogDeviceScalings::OnMoveScalings()
{
    ApplyScalingList();
    const QString entry = ShowInputWindow({.caption = text::ScalingMovePrompt}).value_or(QString());
    const int count = ParseFirstInt(entry.section(',', 1, 1), 1);
    MoveScalings(scalings, ParseFirstInt(entry.section(',', 0, 0)), count, moveNames);
    ShowScalings();
}

void DialogDeviceScalings::OnOK()
{
    ApplyScalingList();
    EndDialog(IdOk);
}
