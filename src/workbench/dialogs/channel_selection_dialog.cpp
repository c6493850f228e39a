#include "workbench/dialogs/channel_selection_dialog.h"

#include "common/format.h"
#include "engine/project/groups/channel_groups.h"
#include "engine/project/model/project.h"
#include "engine/project/runtime/texts.h"
#include "toolkit/dialogs/select_lines_dialog.h"
#include "toolkit/lists/dialogs/dialog_list.h"
#include "workbench/dialogs/texts.h"
#include "workbench/groups/group_manager.h"

#include <utility>

namespace {

constexpr int VisibleChoices = 10;

} // namespace

DialogChannelSelection::DialogChannelSelection(CProject* project, const UiText& title, QWidget* parent)
    : XDialog(title.isEmpty() ? UiText("Definition of active channels") : title, parent), m_project(project),
      m_list(new DialogListCtrl)
{
    Body().Add(IdList, m_list);
    AddButton(IdSelectRange, "Select range", [this] { OnSelectRange(); });
}

void DialogChannelSelection::OnInitDialog()
{
    std::vector<std::uint8_t> marks = selection;
    if (m_project)
        marks.resize(m_project->channels.Count());
    else if (marks.empty())
        marks.resize(LinesWithoutProject);
    for (const int number : chosenNumbers) {
        if (const int line = number - numberOffset; line >= 0 && line < std::ssize(marks))
            marks[line] = 1;
    }
    AddColumns();
    AddRows(static_cast<int>(marks.size()));
    ApplySelectionToList(marks);
    SetInitialSize(extra.dialogWidth, 460);
}

void DialogChannelSelection::AddColumns()
{
    m_list->AddColumn(LoadResourceText(text::Number), 60);
    if (m_project) {
        m_list->AddColumn(LoadResourceText(text::Channel), 100);
        m_list->AddColumn(LoadResourceText(text::Tag), 250);
        m_list->AddColumn(LoadResourceText(text::Comment), 230);
    }
    if (!extra.title.isEmpty())
        m_list->AddColumn(extra.title, extra.width);
}

void DialogChannelSelection::AddRows(int count)
{
    for (int row = 0; row < count; ++row) {
        QStringList texts{Format("%03d", row + 1)};
        if (m_project) {
            const ChannelSettings& channel = m_project->channels[row].settings;
            texts << channel.inputName << channel.tag << channel.comment;
        }
        m_list->AddRow(texts);
        if (!extra.title.isEmpty()) {
            const int value = row < std::ssize(extra.values) ? extra.values[row] : 0;
            m_list->SetCellCombo(row, m_list->GetColumnCount() - 1, true, extra.choices, VisibleChoices, value);
        }
    }
}

std::vector<std::uint8_t> DialogChannelSelection::Marks() const
{
    std::vector<std::uint8_t> marks;
    for (int row = 0; row < m_list->GetItemCount(); ++row)
        marks.push_back(m_list->IsCellChecked(row, 0));
    return marks;
}

void DialogChannelSelection::ApplySelectionToList(const std::vector<std::uint8_t>& marks)
{
    for (int row = 0; row < std::ssize(marks); ++row)
        m_list->SetCellCheck(row, 0, marks[row] != 0);
}

void DialogChannelSelection::OnSelectRange()
{
    std::vector<std::uint8_t> marks = Marks();
    SelectLinesOptions options;
    options.caption = windowTitle();
    if (m_project && HasChannelGroups(*m_project))
        options.extraButtonText = text::Group;
    const SelectLinesResult result = ShowSelectLinesDialog(marks, m_list->GetItemCount(), options);
    if (result.byExtraButton) {
        const std::vector<std::uint8_t> members = SelectChannelsByGroup(*m_project);
        for (std::size_t line = 0; line < std::min(marks.size(), members.size()); ++line)
            marks[line] |= members[line];
    }
    if (result.applied || result.byExtraButton)
        ApplySelectionToList(marks);
}

void DialogChannelSelection::OnOK()
{
    selection = Marks();
    chosenNumbers.clear();
    for (int line = 0; line < std::ssize(selection); ++line) {
        if (selection[line] != 0)
            chosenNumbers.push_back(line + numberOffset);
        if (!extra.title.isEmpty() && line < std::ssize(extra.values))
            extra.values[line] = m_list->FindComboEntry(line, m_list->GetColumnCount() - 1);
    }
    EndDialog(IdOk);
}

bool SelectChannels(CProject& project, std::vector<int>& numbers, int offset, const UiText& caption,
                    ChannelExtraColumn* extra)
{
    DialogChannelSelection dialog(&project, caption);
    dialog.chosenNumbers = numbers;
    dialog.numberOffset = offset;
    if (extra) {
        dialog.extra = *extra;
        dialog.extra.values.assign(project.channels.Count(), 0);
        for (std::size_t place = 0; place < std::min(numbers.size(), extra->values.size()); ++place) {
            if (const int line = numbers[place] - offset; line >= 0 && line < project.channels.Count())
                dialog.extra.values[line] = extra->values[place];
        }
    }
    if (dialog.DoModal() != IdOk)
        return false;
    numbers = dialog.chosenNumbers;
    if (extra) {
        extra->values.clear();
        for (const int number : numbers)
            extra->values.push_back(dialog.extra.values[number - offset]);
    }
    return true;
}
