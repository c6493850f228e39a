#include "features/screens/ui/dialogs/item_lists.h"

#include "common/format.h"
#include "common/log/service_message.h"
#include "common/numbers/number_text.h"
#include "common/strings/string_lists.h"
#include "common/texts.h"
#include "engine/devices/io_lists/io_lists.h"
#include "engine/project/math/texts.h"
#include "engine/project/model/texts.h"
#include "engine/settings/files/file_selection.h"
#include "features/batch/texts.h"
#include "features/printing/texts.h"
#include "features/screens/texts.h"
#include "features/screens/ui/dialogs/editor_dialogs.h"
#include "features/value_windows/ui/statistics/statistic_options_dialog.h"
#include "toolkit/lists/dialogs/check_box_select.h"
#include "toolkit/lists/texts.h"
#include "workbench/dialogs/dialog_helpers.h"
#include "workbench/texts.h"

namespace {

using Kind = SWButtonAction;

constexpr int DropDownRows = 10;
constexpr int NumberLength = 5;
constexpr int FormulaLength = 50;
constexpr int ButtonRegisterLength = 4;
constexpr int SliderRegisterLength = 3;
constexpr int OutputColumnWidth = 300;

void ChooseOutputs(QStringList& chosen, const QStringList& offered)
{
    XCheckBoxSelect dialog;
    dialog.columns = {{text::Output, OutputColumnWidth}};
    for (const QString& name : WithChosen(offered, chosen))
        dialog.rows.push_back({chosen.contains(name), {name}});
    if (dialog.DoModal() != IdOk)
        return;
    chosen.clear();
    for (const CheckBoxSelectInfo& row : dialog.rows) {
        if (row.state)
            chosen += row.texts;
    }
}

void ChooseAnalogOutputs(QStringList& chosen)
{
    // Not in the call, which would hold the list's lock for as long as the dialog is open.
    const QStringList offered = OfferedNames(AnalogOutputList());
    ChooseOutputs(chosen, offered);
}

/// Empty when cancelled.
QString Ask(const Text& prompt, int length, const QString& preset = {})
{
    return ShowInputWindow({.caption = prompt, .maxLength = length, .preset = preset}).value_or(QString());
}

void AskRegisters(QStringList& names)
{
    const QString answer = Ask(text::RegisterPrompt, ButtonRegisterLength);
    if (answer.isEmpty())
        return;
    names.clear();
    for (const QString& part : SplitString(answer, u','))
        names << Format("%g", std::clamp<double>(ParseFloatValue(part), 1, MaxScreenRegister));
}

void ChoosePage(QStringList& names, const std::vector<SWPageInfo>& pages)
{
    QStringList titles;
    for (const SWPageInfo& page : pages)
        titles << page.name;
    if (const int chosen = RunSelectionWindow(titles, {}, std::max<int>(titles.indexOf(names.value(0)), 0));
        chosen >= 0)
        names = {titles[chosen]};
}

void ChooseStatistic(SWActionInfo& action, CProject& project)
{
    DialogStatisticOptions dialog(project, DialogStatisticOptions::Mode::ButtonAction, StatisticOptionsOf(action));
    if (dialog.DoModal() == IdOk)
        StoreStatisticOptions(action, dialog.options);
}

void ChooseAnalysis(SWActionInfo& action, const CProject& project)
{
    DialogSWBARA dialog(project, action.names.value(0), AnalysisTimeChoice::Of(action));
    if (dialog.DoModal() != IdOk)
        return;
    action.names = {dialog.name};
    action.text = dialog.choice.ToText();
}

void AskFormula(SWActionInfo& action, const CProject& project)
{
    const QString formula = Ask(text::Value, FormulaLength, action.text);
    if (formula.isEmpty())
        return;
    if (IsInputFormula(formula, project))
        action.text = formula;
    else
        ServiceMessageText(Format("%s %s", text::MathFormulaError, formula));
}

/// Nothing for a kind without options.
std::optional<QString> OptionsTextOf(const SWActionInfo& action)
{
    switch (action.ButtonKind()) {
    case Kind::PulseOutputs:
    case Kind::SetAnalog:
    case Kind::SetRegister:
        return FloatToString(action.value);
    case Kind::Script:
        return Format("%s; %s", action.value > 0 ? text::Server : text::Local, action.text);
    case Kind::InputAnalog:
        return action.text;
    default:
        return std::nullopt;
    }
}

} // namespace

QStringList AllDigitalOutputNames()
{
    return OfferedNames(DigitalOutputList());
}

SWActionListCtrl::SWActionListCtrl(SWItemInfo& item, const UiTexts& kinds) : ItemListCtrl(item), m_kinds(kinds)
{
    AddColumn(LoadResourceText(text::Action), 240);
    AddColumn(LoadResourceText(text::ItemColumn), 170);
    AddColumn(LoadResourceText(text::Options), 100);
}

void SWActionListCtrl::AddEntry()
{
    const int count = PrepareEntries();
    const int position = RunSelectionWindow(NumberTexts(1, count + 1), text::InsertPosition, count);
    if (position < 0)
        return;
    m_item.actions.insert(m_item.actions.begin() + position, SWActionInfo());
    Rebuild();
}

void SWActionListCtrl::FillRow(int row)
{
    SetCellCombo(row, KindColumn, true, m_kinds, DropDownRows, m_item.actions[row].kind);
    SetCellButton(row, ItemColumn, ButtonZone::RightEnd);
}

void SWActionListCtrl::OnCellChoiceSelected(int row, int, int index)
{
    if (std::exchange(m_item.actions[row].kind, index) == index)
        return;
    m_item.actions[row].names.clear();
    Rebuild();
}

bool SWActionListCtrl::OnCellButton(int row, int column, QString&)
{
    if (column == ItemColumn)
        EditItems(m_item.actions[row]);
    else if (column == OptionsColumn)
        EditOptions(m_item.actions[row]);
    if (column != KindColumn)
        FillRow(row);
    return false;
}

SWBListCtrl::SWBListCtrl(SWItemInfo& item, const ItemContext& context)
    : SWActionListCtrl(item, {text::ActionSetOutputs, text::ActionClearOutputs, text::ActionToggleOutputs,
                              text::ActionPulseOutputs, text::Script, text::ActionSetAnalog, text::ActionInputAnalog,
                              text::ActionSetRegister, text::ActionInputRegister, text::ActionJumpPage,
                              text::ActionStartProject, text::ActionStopProject, text::ConfigBatch,
                              text::StatisticFrame, text::ActionResourceAnalysis, text::ActionLogEvent}),
      m_context(context)
{
}

void SWBListCtrl::FillRow(int row)
{
    SWActionListCtrl::FillRow(row);
    const SWActionInfo& action = m_item.actions[row];
    const Kind kind = action.ButtonKind();
    const bool ofAllChannels = kind == Kind::Statistic && !StatisticOptionsOf(action).selectedChannels;
    SetCellText(row, ItemColumn, ofAllChannels ? LoadResourceText(text::All) : action.names.join(u';'));
    SetCellEditable(row, ItemColumn, kind == Kind::Script);
    if (kind == Kind::StartProject || kind == Kind::StopProject || kind == Kind::ConfigBatch || kind == Kind::LogEvent)
        SetCellButton(row, ItemColumn, ButtonZone::None);
    if (const std::optional<QString> options = OptionsTextOf(action)) {
        SetCellText(row, OptionsColumn, *options);
        SetCellButton(row, OptionsColumn, ButtonZone::RightEnd);
    }
}

bool SWBListCtrl::OnCellEditEnd(int row, int, QString& text)
{
    m_item.actions[row].names = text.isEmpty() ? QStringList() : QStringList{text};
    return false;
}

void SWBListCtrl::EditItems(SWActionInfo& action)
{
    switch (action.ButtonKind()) {
    case Kind::SetOutputs:
    case Kind::ClearOutputs:
    case Kind::ToggleOutputs:
    case Kind::PulseOutputs:
        return ChooseOutputs(action.names, AllDigitalOutputNames());
    case Kind::Script:
        if (const QString file = SelectScriptFile(); !file.isEmpty())
            action.names = {file};
        return;
    case Kind::SetAnalog:
    case Kind::InputAnalog:
        return ChooseAnalogOutputs(action.names);
    case Kind::SetRegister:
    case Kind::InputRegister:
        return AskRegisters(action.names);
    case Kind::JumpPage:
        return ChoosePage(action.names, m_context.pages);
    case Kind::Statistic:
        return ChooseStatistic(action, m_context.project);
    case Kind::ResourceAnalysis:
        return ChooseAnalysis(action, m_context.project);
    default:
        return;
    }
}

void SWBListCtrl::EditOptions(SWActionInfo& action)
{
    const Kind kind = action.ButtonKind();
    if (kind == Kind::Script) {
        DialogSWScriptOptions(action).DoModal();
    } else if (kind == Kind::InputAnalog) {
        AskFormula(action, m_context.project);
    } else {
        const Text& prompt = kind == Kind::PulseOutputs ? text::PulseLengthPrompt : text::Value;
        const QString answer = Ask(prompt, NumberLength, FloatToString(action.value));
        bool isNumber = false;
        const double value = ParseFloatValue(answer, &isNumber);
        if (isNumber && !answer.isEmpty())
            action.value = static_cast<float>(value);
    }
}

SWSListCtrl::SWSListCtrl(SWItemInfo& item) : SWActionListCtrl(item, {text::ActionSetAnalog, text::ActionSetRegister}) {}

void SWSListCtrl::FillRow(int row)
{
    SWActionListCtrl::FillRow(row);
    const QStringList& names = m_item.actions[row].names;
    SetCellText(row, ItemColumn, names.value(0) + (names.size() > 1 ? ",..." : ""));
}

void SWSListCtrl::EditItems(SWActionInfo& action)
{
    if (action.SliderKind() == SWSliderAction::SetAnalog)
        return ChooseAnalogOutputs(action.names);
    if (const QString answer = Ask(text::RegisterPrompt, SliderRegisterLength); !answer.isEmpty()) {
        const int number = std::max(ParseIntValue(answer), 1);
        action.names = {QString::number(number)};
        action.value = static_cast<float>(number);
    }
}
