#include "app/commands/commands.h"

#include "app/commands/texts.h"
#include "app/core/texts.h"
#include "common/files/files.h"
#include "common/format.h"
#include "common/log/service_message.h"
#include "common/prompts.h"
#include "common/texts.h"
#include "engine/audit/audit_trail.h"
#include "engine/project/daf/daf_file.h"
#include "engine/project/daf/daf_list.h"
#include "engine/project/dataops/autofiles/auto_file_choice.h"
#include "engine/project/dataops/autofiles/auto_file_list.h"
#include "engine/project/file/file_names.h"
#include "engine/project/model/project.h"
#include "engine/project/model/project_locks.h"
#include "engine/project/model/state/auto_file_state.h"
#include "engine/project/model/state/daf_state.h"
#include "features/trend/ui/graph_windows.h"
#include "workbench/main/command_lock.h"
#include "workbench/main/window_openers.h"

namespace {

constexpr int MaxNameLength = 40;

std::optional<QString> AskName(const CProject& project)
{
    std::optional<QString> name = ShowInputWindow({.caption = text::EnterDAFName, .maxLength = MaxNameLength});
    if (!name)
        return std::nullopt;
    while (name->endsWith(u' '))
        name->chop(1);
    if (!IsValidDAFName(*name))
        ServiceMessageText("The name must not be empty, and must contain neither \"/\", \"\\\" nor \"..\".");
    else if (FindDAFEntry(project, *name, false) >= 0)
        ServiceMessage(text::DAFNameExists);
    else
        return name;
    return std::nullopt;
}

QStringList AskDataFiles(const CProject& project, DAFReference reference)
{
    if (reference == DAFReference::Envelope) {
        QStringList files;
        for (const AFInfo& record : SelectAutoFileRecords(project))
            files += record.path;
        return files;
    }
    const std::vector<AFInfo> records = CopyAutoFileList(project);
    QStringList names;
    for (const AFInfo& record : records)
        names += record.name;
    const int chosen = RunSelectionWindow(names, text::SelectMasterRecord);
    return chosen < 0 ? QStringList() : QStringList{records.at(chosen).path};
}

int AskEntry(const CProject& project)
{
    QStringList names;
    for (const DAFInfo& entry : project.settings.dynamicAlarmFiles)
        names += entry.name;
    return RunSelectionWindow(names, text::SelectShownDAF);
}

bool IsActiveEntry(const CProject& project, int index)
{
    return project.settings.alarms.useDynamicAlarmFile && project.settings.alarms.dynamicAlarmFileIndex == index;
}

void Audit(AuditAction action, const CProject& project, int index)
{
    TheAuditTrail().LogProjectAction(action, &project, {project.settings.dynamicAlarmFiles[index].name});
}

void OpenZoneEditor(CProject& project, int index)
{
    OpenProjectWindow(project, WindowKind::Graph, WindowReuse::AlwaysNew,
                      GraphWindowOptions{.windowKind = GraphWindowKind::DAFEditor, .dafIndex = index});
}

void NewFile(CProject& project)
{
    const std::optional<QString> name = AskName(project);
    if (!name)
        return;
    const RequestResult type = ShowRequestDialog(text::ZelkMessage, text::SelectDAFType, text::OneReferenceFileButton,
                                                 text::EnvelopeCurveButton);
    if (type == REQ_CANCEL)
        return;
    const DAFReference reference = type == REQ_YES ? DAFReference::OneFile : DAFReference::Envelope;
    const QStringList files = AskDataFiles(project, reference);
    if (files.isEmpty())
        return;
    const CommandLock lock;
    if (const std::optional<int> index = CreateDAFEntry(project, *name, reference, files)) {
        Audit(AuditAction::DynamicAlarmFileCreated, project, *index);
        OpenZoneEditor(project, *index);
    } else {
        ServiceMessage(text::OperationFailed);
    }
}

void EditFile(CProject& project)
{
    const int index = AskEntry(project);
    if (index < 0)
        return;
    if (IsActiveEntry(project, index) && project.IsMeasuring())
        ServiceMessage(text::DAFInUseNotChanged);
    MakeAFReferenceNames(project, index);
    const QString reference = project.settings.dynamicAlarmFiles[index].referenceFile;
    if (!FileExists(reference)) {
        ServiceMessageText(Format("%s:\n%s", text::NotFound, reference));
        return;
    }
    Audit(AuditAction::DynamicAlarmFileEdited, project, index);
    OpenZoneEditor(project, index);
}

void DeleteFile(CProject& project)
{
    const int index = AskEntry(project);
    if (index < 0)
        return;
    if (IsActiveEntry(project, index) && project.IsMeasuring()) {
        ServiceMessage(text::DAFInUseNotDeleted);
        return;
    }
    if (IsActiveEntry(project, index) && AskQuestion(text::DeleteActiveDAFQuestion) != REQ_CONFIRMED)
        return;
    Audit(AuditAction::DynamicAlarmFileDeleted, project, index);
    RemoveDAFEntry(project, index);
}

void ToggleChecking(CProject& project)
{
    project.daf.checkingSuspended = !project.daf.checkingSuspended;
    TheAuditTrail().LogProjectAction(
        project.daf.checkingSuspended ? AuditAction::AlarmCheckSuspended : AuditAction::AlarmCheckResumed, &project);
}

} // namespace

void HandleDynamicAlarmCommands()
{
    if (TheWindowRegistry().IsRegistered(WindowKind::Graph)) {
        HandleProjectCommand(Cmd::NewDynamicAlarmFile, NewFile);
        HandleProjectCommand(Cmd::EditDynamicAlarmFile, EditFile);
    }
    HandleProjectCommand(Cmd::DeleteDynamicAlarmFile, DeleteFile);
    HandleProjectCommand(Cmd::SuspendAlarmChecking, ToggleChecking);
}
