#include "workbench/project/project_dialogs.h"

#include "common/format.h"
#include "engine/project/model/interfaces/measurement_control.h"
#include "engine/project/model/project.h"
#include "engine/texts.h"
#include "toolkit/lists/dialogs/dialog_list.h"
#include "workbench/dialogs/texts.h"
#include "workbench/project/log_deletion.h"
#include "workbench/project/texts.h"

namespace {

constexpr int MaxInfoLength = 200;
constexpr int TitleColumn = 1;
constexpr int CommentColumn = 2;
constexpr int MaxRecordDigits = 5;

void FillComments(XListCtrl& list, const ProjectDescription& info, bool editable)
{
    list.AddColumn("#", 36);
    list.AddColumn(LoadResourceText(text::CommentTitleColumn), 150);
    list.AddColumn(LoadResourceText(text::Comment), 550);
    for (int row = 0; row < ProjectCommentCount; ++row) {
        list.AddRow({QString::number(row + 1), info.commentTitles[row], info.comments[row]});
        for (const int column : {TitleColumn, CommentColumn}) {
            list.SetCellEditable(row, column, editable);
            list.SetCellTextLimit(row, column, MaxInfoLength);
        }
    }
}

} // namespace

PIDialog::PIDialog(CProject& project, bool editable, QWidget* parent)
    : XDialog("Project info", parent, DialogButtons::OkCancelHelp)
{
    SetHelpContext(text::TopicProjectInformation.id);
    ProjectDescription& info = project.settings.description;
    const auto addEdit = [&](int id, const char* label, QString& variable) {
        const auto store = [&project, &variable](const QString& entry) {
            const ProjectLock lock(project);
            variable = entry;
        };
        Body().Edit(id, label, {[&variable] { return variable; }, store}).MaxLength(MaxInfoLength).SetEnabled(editable);
    };
    addEdit(IdCompany, "Company:", info.enterprise);
    addEdit(IdGroup, "Group:", info.group);
    addEdit(IdOperator, "Operator:", info.operatorName);

    auto* list = new DialogListCtrl;
    FillComments(*list, info, editable);
    Body().Add(IdList, list);
    AddExchange({}, [list, &project, &info] {
        list->CommitEdit();
        const ProjectLock lock(project);
        for (int row = 0; row < ProjectCommentCount; ++row) {
            info.commentTitles[row] = list->GetCellText(row, TitleColumn).left(MaxInfoLength);
            info.comments[row] = list->GetCellText(row, CommentColumn).left(MaxInfoLength);
        }
    });
}

AFContinueDialog::AFContinueDialog(const AutoFileNumberPrompt& prompt, QWidget* parent)
    : XDialog("Continue autofile saving", parent), recordNumber(prompt.proposal)
{
    Body().Label("The project already contains autofile data records. Please enter a record number in which to store "
                 "the new data.");
    Body()
        .Number(IdNumber, "Continue with record:", recordNumber)
        .Range(0, prompt.endNumber, Format(text::RecordNumberOutOfRange, prompt.endNumber))
        .MaxLength(MaxRecordDigits);
    Body().Label(Format("%s: %d", LoadResourceText(text::LatestDataRecord), prompt.latest), IdLatest);
}

LogDeleteDialog::LogDeleteDialog(CProject& project, QWidget* parent)
    : XDialog("Delete project files", parent), m_project(project)
{
    Body().Check(IdEventLog, "Delete event logfile", m_eventLog);
    Body().Check(IdAlarmHistory, "Delete alarm history file", m_alarmHistory);
    OkButton()->setText("Delete");
}

void LogDeleteDialog::OnOK()
{
    SaveFields();
    if (m_eventLog)
        DeleteEventLog(m_project);
    if (m_alarmHistory)
        DeleteAlarmHistory(m_project);
    EndDialog(IdOk);
}
