#include "workbench/dialogs/project_list_dialog.h"

#include "common/files/files.h"
#include "common/format.h"
#include "common/numbers/number_text.h"
#include "common/system/program_folders.h"
#include "common/texts.h"
#include "engine/acquisition/alarms/texts.h"
#include "engine/settings/files/file_selection.h"
#include "engine/settings/files/texts.h"
#include "engine/settings/texts.h"
#include "engine/settings/users/user_access.h"
#include "toolkit/bars/texts.h"
#include "toolkit/lists/dialogs/dialog_list.h"
#include "toolkit/lists/texts.h"
#include "workbench/dialogs/texts.h"

#include <algorithm>

namespace {

constexpr int NumberColumn = 0;
constexpr int PathColumn = 1;
constexpr Color CheckColor = 0x7878FF;
constexpr int MaxPositionLength = 3;

void ReportFailure(const QString& file)
{
    ShowMessage(Format("%s\n%s", LoadResourceText(text::OperationFailed), file), PromptIcon::Error);
}

} // namespace

class DialogProjectList::PL_ListCtrl : public DialogListCtrl {
public:
    explicit PL_ListCtrl(DialogProjectList& dialog) : m_dialog(dialog) {}

protected:
    void OnCellCheckChanged(int, int, bool) override { m_dialog.UpdateRules(); }
    void OnColumnClicked(int) override { m_dialog.UpdateRules(); }

    bool OnCellEditEnd(int row, int, QString& text) override
    {
        m_dialog.m_projects.entries.at(row).path = text;
        return true;
    }

private:
    DialogProjectList& m_dialog;
};

DialogProjectList::DialogProjectList(ProjectList list, QWidget* parent)
    : XDialog(text::ProjectListAdministration, parent), m_projects(std::move(list)), m_list(new PL_ListCtrl(*this))
{
    m_list->AddColumn("#", 50, Qt::AlignHCenter);
    m_list->AddColumn(LoadResourceText(text::Project), 408);
    Body().Add(IdList, m_list);
    AddButton(IdAdd, "Add projects...", [this] { OnAddProjects(); });
    AddButton(IdDelete, "Delete projects", [this] { OnDeleteProjects(); }).EnabledIf([this] {
        return m_list->CountCheckedRows(NumberColumn) > 0;
    });
    OkButton()->setText("Save");
    OkButton().EnabledIf([this] { return !m_projects.entries.empty() || !m_projects.file.isEmpty(); });
    RefreshList();
}

void DialogProjectList::RefreshList()
{
    m_list->DeleteAllRowsAndData();
    for (const ProjectListInfo& entry : m_projects.entries) {
        const int row = m_list->AddRow({QString::number(m_list->GetItemCount() + 1), entry.path});
        m_list->SetCellCheck(row, NumberColumn, 0);
        m_list->SetCellCheckColor(row, NumberColumn, CheckColor);
        m_list->SetCellEditable(row, PathColumn);
    }
    UpdateRules();
}

std::optional<std::size_t> DialogProjectList::AskInsertPosition() const
{
    const int count = static_cast<int>(m_projects.entries.size());
    if (count == 0)
        return 0;
    const auto answer = ShowInputWindow(
        {.caption = text::InsertPosition, .maxLength = MaxPositionLength, .preset = QString::number(count + 1)});
    if (!answer || answer->isEmpty())
        return std::nullopt;
    const int position = ParseIntValue(*answer) - 1;
    return position >= 0 && position < count ? position : count;
}

void DialogProjectList::OnAddProjects()
{
    m_list->CommitEdit();
    const QStringList files = SelectProjectFiles(text::SelectProject);
    std::optional<std::size_t> position = files.isEmpty() ? std::nullopt : AskInsertPosition();
    if (!position)
        return;
    std::vector<ProjectListInfo>& entries = m_projects.entries;
    for (const QString& file : files) {
        const auto isThisFile = [&file](const auto& entry) {
            return entry.path.compare(file, Qt::CaseInsensitive) == 0;
        };
        if (std::ranges::any_of(entries, isThisFile))
            continue;
        if (!CheckProjectFileAccess(file, AccessRefusal::Silent)) {
            ShowMessage(Format("%s:\n%s", LoadResourceText(text::NoProjectAccess), file));
            break;
        }
        entries.insert(entries.begin() + (*position)++, {file});
    }
    RefreshList();
}

void DialogProjectList::OnDeleteProjects()
{
    m_list->CommitEdit();
    for (int row = m_list->GetItemCount() - 1; row >= 0; --row) {
        if (m_list->IsCellChecked(row, NumberColumn))
            m_projects.entries.erase(m_projects.entries.begin() + row);
    }
    RefreshList();
}

bool DialogProjectList::SaveOrDeleteFile() const
{
    if (m_projects.entries.empty()) {
        return AskQuestion(text::EmptyListDeletesFile) == REQ_CONFIRMED &&
               (!FileExists(m_projects.file) || RemoveFile(m_projects.file, ErrorMode::Show) == FILE_OK);
    }
    if (m_projects.Save())
        return true;
    ReportFailure(m_projects.file);
    return false;
}

void DialogProjectList::OnOK()
{
    m_list->CommitEdit();
    const bool isNew = m_projects.file.isEmpty();
    if (isNew) {
        m_projects.file = ChooseFile({.kind = FilePrompt::Kind::Save,
                                      .title = text::TitleSaveProjectList,
                                      .startFolder = GetProgramFolders().projects,
                                      .description = text::FilterProjectLists,
                                      .pattern = "*.prl",
                                      .defaultExtension = "prl"});
    }
    if (!m_projects.file.isEmpty() && SaveOrDeleteFile())
        EndDialog(IdOk);
    else if (isNew)
        m_projects.file.clear(); // The next attempt may choose another place.
}

void ManageProjectLists()
{
    const RequestResult answer = ShowRequestDialog(text::ZelkMessage, text::ProjectListAdministration,
                                                   text::NewProjectList, text::EditProjectList);
    if (answer == REQ_CANCEL)
        return;
    ProjectList list;
    if (answer == REQ_NO) {
        const QString path = SelectProjectListFile();
        if (path.isEmpty())
            return;
        if (!list.Load(path))
            return ReportFailure(path);
    }
    DialogProjectList(std::move(list)).DoModal();
}
