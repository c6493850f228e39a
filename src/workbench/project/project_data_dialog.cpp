#include "workbench/project/project_data_dialog.h"

#include "common/connector.h"
#include "common/files/files.h"
#include "common/files/paths.h"
#include "common/format.h"
#include "common/log/service_message.h"
#include "common/numbers/number_text.h"
#include "common/texts.h"
#include "common/time/clock.h"
#include "engine/hooks/data_logging.h"
#include "engine/hooks/remote_client.h"
#include "engine/hooks/remote_commands.h"
#include "engine/project/dataops/autofiles/auto_file_records.h"
#include "engine/project/dataops/combining/home_project.h"
#include "engine/project/dataops/combining/project_combining.h"
#include "engine/project/dataops/copying/project_extraction.h"
#include "engine/project/dataops/copying/target_choice.h"
#include "engine/project/dataops/deleting/data_deletion.h"
#include "engine/project/dataops/deleting/project_removal.h"
#include "engine/project/dataops/project_files.h"
#include "engine/project/dataops/texts.h"
#include "engine/project/file/project_file.h"
#include "engine/project/model/project.h"
#include "engine/project/model/state/remote_state.h"
#include "engine/project/recording/autofiles/auto_file_scan.h"
#include "engine/project/recording/reading/data_file_state.h"
#include "engine/project/recording/repair/data_validation.h"
#include "engine/project/recording/writing/empty_blocks.h"
#include "engine/project/thermal/image_file_names.h"
#include "engine/settings/files/file_selection.h"
#include "engine/settings/users/user_access.h"
#include "platform/file_error.h"
#include "toolkit/dialogs/time_dialog.h"
#include "workbench/project/gap_filling_command.h"
#include "workbench/project/project_dialogs.h"
#include "workbench/project/texts.h"

#include <cerrno>
#include <ranges>

namespace {

/// Of the last file call.
bool IsNetworkFailure()
{
    const int code = platform::LastErrorCode();
    return code == ENETUNREACH || code == ENETDOWN || code == EHOSTUNREACH || code == EHOSTDOWN || code == ESTALE;
}

bool ConfirmDeletion(const std::vector<AFInfo>& records)
{
    constexpr std::size_t MostNamed = 20;
    QStringList names;
    for (const AFInfo& record : records | std::views::take(MostNamed))
        names += record.name;
    if (records.size() > MostNamed)
        names += "...";
    return AskQuestion(Format("Delete %d AutoFile record(s) with all data?\n%s", static_cast<int>(records.size()),
                              names.join(", "))) == REQ_CONFIRMED;
}

/// Empty when it cannot be found.
QString LocateOriginal(const CProject& project)
{
    const QString path = project.settings.home.path;
    if (FileExists(path))
        return path;
    if (IsNetworkFailure()) {
        ServiceMessage(text::OriginalNetworkUnreachable);
        return {};
    }
    ServiceMessage(text::OriginalProjectNotLocated);
    return SelectProjectFileToOpen(text::TitleOriginalProject);
}

bool SendToServerOf(const CProject& project, ZServMessage message)
{
    return Connected<RemoteClient>().ZClientSendMessage(project.remote.serverConnection, message,
                                                        {.projectGuid = project.settings.serverGuid});
}

} // namespace

PDDialog::PDDialog(std::shared_ptr<CProject> project, QWidget* parent)
    : XDialog("Project data operations", parent, DialogButtons::OkCancelHelp), m_project(std::move(project))
{
    SetHelpContext(text::TopicProjectData.id);
    OkButton().SetVisible(false);
    CancelButton()->setText("Close");
    if (m_project) {
        IncrementProjectCounter(*m_project);
        UpdateDataFileInfo(*m_project);
    }
    m_rules = GetDataOperationRules(m_project.get());
    AddOperations();
    AddFileSizes(Body().Group("Data file sizes:"));
}

PDDialog::~PDDialog()
{
    if (m_project)
        DecrementUseCount(*m_project);
}

Field<XButton> PDDialog::AddOperation(Form form, int id, const char* caption, Rule rule, Handler handler, Icon icon)
{
    // The project may have started or stopped by itself since the dialog opened.
    const auto run = [this, rule, handler] {
        if (GetDataOperationRules(m_project.get()).*rule)
            (this->*handler)();
        m_rules = GetDataOperationRules(m_project.get());
        UpdateRules();
    };
    const auto button = form.Button(id, caption, run, icon);
    button->setMinimumWidth(240);
    button->setAutoDefault(false);
    return button.EnabledIf([this, rule] { return m_rules.*rule; });
}

void PDDialog::AddOperations()
{
    using Rules = DataOperationRules;
    const auto addHidden = [this](Form form, int id, const char* caption, Rule rule, Handler handler) {
        AddOperation(form, id, caption, rule, handler).VisibleIf([this, rule] { return m_rules.*rule; });
    };
    Form columns = Body().Row();
    Form left = columns.Column();
    AddOperation(left.Group("Copy:"), IdCopy, "&Copy project", &Rules::copy, &PDDialog::OnPdoCopyProject, Icon::Copy);

    Form combine = left.Group("Combine:");
    AddOperation(combine, IdCombineProjects, "Combine projects", &Rules::combineProjects,
                 &PDDialog::OnPdoCombineProjects);
    AddOperation(combine, IdCombineAutoFiles, "Combine AutoFile records", &Rules::combineAutoFiles,
                 &PDDialog::OnPdoAfMerge);
    AddOperation(combine, IdCombineWithOriginal, "Combine with original project", &Rules::combineWithOriginal,
                 &PDDialog::OnPdoCombineOriginal);

    Form validation = left.Group("Data validation");
    AddOperation(validation, IdCheckData, "Check data file integrity", &Rules::checkData, &PDDialog::OnPdoCheckData);
    addHidden(validation, IdCreateIndex, "Create index file(s)", &Rules::createIndex, &PDDialog::OnPdoCreateIndex);
    left.Stretch();

    Form right = columns.Column();
    Form remove = right.Group("Delete:");
    AddOperation(remove, IdRemoveProjects, "&Remove projects on disk", &Rules::removeProjects,
                 &PDDialog::OnPdoRemoveProjects, Icon::Delete);
    AddOperation(remove, IdDeleteData, "Delete measured data", &Rules::deleteData, &PDDialog::OnPdoDeleteData,
                 Icon::Clear);
    AddOperation(remove, IdDeleteAutoFiles, "Delete AutoFile records", &Rules::deleteAutoFiles,
                 &PDDialog::OnPdoAfDelete);
    AddOperation(remove, IdDeleteLogFiles, "Delete logfile(s) ...", &Rules::deleteLogFiles,
                 &PDDialog::OnPdoDeleteLogFiles);
    addHidden(remove, IdDeleteZeroMeasurement, "Delete reference measurement", &Rules::deleteZeroMeasurement,
              &PDDialog::OnPdoDeleteZeroMeasurement);

    Form recovery = right.Group("Data recovery");
    AddOperation(recovery, IdGapFilling, "Gap filling", &Rules::fillGaps, &PDDialog::OnPdoGapFilling);
    addHidden(recovery, IdCreateEmptyFile, "Create no data file", &Rules::createEmptyFile,
              &PDDialog::OnPdoCreateNoDataFile);
    addHidden(recovery, IdUpdateCloud, "Update cloud data", &Rules::updateCloud, &PDDialog::OnPdoUpdateCloud);
    addHidden(recovery, IdUpdateSql, "Update SQL database", &Rules::updateSql, &PDDialog::OnPdoUpdateSql);
    right.Stretch();
}

void PDDialog::AddFileSizes(Form form)
{
    const auto perScan = form.Display(IdBytesPerScan, "Bytes per scan:");
    const auto perHour = form.Display(IdBytesPerHour, "Bytes per hour:");
    const auto dataFile = form.Display(IdDataFileSize, "Current data file size:");
    if (!m_project)
        return;
    const int blockLength = m_project->layout.blockLength;
    const double interval = m_project->settings.interval.seconds;
    const double scansPerHour = interval > 0 ? SecondsPerUnit(TimeUnit::Hours) / interval : 0;
    perScan->setText(QString::number(blockLength));
    perHour->setText(FormatByteSize(static_cast<std::int64_t>(blockLength * scansPerHour)));
    dataFile->setText(FormatByteSize(GetFileSize64(m_project->files.dataFile)));

    QStringList images;
    for (const QString& file : ListIRImageFiles(m_project->files.dataFile))
        images.append(GetFileNameOfPath(file) + ": " + FormatByteSize(GetFileSize64(file)));
    if (!images.isEmpty())
        form.Display(IdImageFileSizes, "Current image file size:", images.join('\n'));
}

void PDDialog::OnPdoCopyProject()
{
    ExtractDataRange(*m_project);
    EndDialog(IdOk);
}

void PDDialog::OnPdoRemoveProjects()
{
    RemoveProjectsOnDisk(SelectProjectFiles(text::TitleDeleteProject, text::Delete));
}

void PDDialog::OnPdoDeleteData()
{
    DeleteDataRange(*m_project);
    if (m_project->IsRemoteView())
        SendToServerOf(*m_project, ZSERV_MSG_UPDATE_DATA_FILE_INFO);
    EndDialog(IdOk);
}

void PDDialog::OnPdoDeleteLogFiles()
{
    LogDeleteDialog(*m_project, this).DoModal();
    EndDialog(IdOk);
}

void PDDialog::OnPdoCombineProjects()
{
    if (const QStringList files = SelectProjectFiles(text::TitleProjectsToMerge); !files.isEmpty())
        combinedProject = CombineProject(files);
    EndDialog(IdOk);
}

void PDDialog::OnPdoAfDelete()
{
    const std::vector<AFInfo> records = ChooseAutoFileRecords(*m_project);
    if (!records.empty() && ConfirmDeletion(records))
        DeleteAutoFileRecords(*m_project, records);
    EndDialog(IdOk);
}

void PDDialog::OnPdoAfMerge()
{
    const QString target = ScanAutoFiles(*m_project) > 0 ? SelectProjectFileToSave(text::TargetProject) : QString();
    if (target.isEmpty())
        return;
    const std::vector<AFInfo> records = ChooseAutoFileRecords(*m_project);
    if (!records.empty() && CombineAutoFileRecords(*m_project, records, target))
        EndDialog(IdOk);
}

void PDDialog::OnPdoCombineOriginal()
{
    const QString original = LocateOriginal(*m_project);
    if (original.isEmpty() || !CheckProjectFileAccess(original))
        return;
    if (!WaitForQueuedData(*m_project) || !CombineWithHomeProject(*m_project, original, false))
        ServiceMessage(text::OperationFailed);
    EndDialog(IdOk);
}

void PDDialog::OnPdoCheckData()
{
    CheckDataFiles(*m_project);
    EndDialog(IdOk);
}

void PDDialog::OnPdoGapFilling()
{
    RunGapFillingCommand(*m_project);
}

void PDDialog::OnPdoCreateIndex()
{
    ServiceMessage(CreateIndexFiles(*m_project) ? text::OperationFinished : text::OperationFailed);
}

void PDDialog::OnPdoCreateNoDataFile()
{
    TimeValue start = GetLocalTimeSeconds();
    TimeValue end = start;
    if (!RunTimeDialog(start, end))
        return;
    const QString projectPath = m_project->files.path;
    const QString name = GetFileBaseName(projectPath) + (m_project->settings.autoFile.IsOn() ? "~" : "") + "XXX.dat";
    const QString file = SelectFile(GetFileDirectory(projectPath), "Data Files", "dat", FileUse::Save, name);
    const double interval = m_project->settings.interval.seconds;
    if (!file.isEmpty() && !WriteEmptyBlocks(*m_project, file, start - interval, end + interval / 2))
        ServiceMessage(text::OperationFailed);
}

void PDDialog::AskReupload(TimeRange& pending)
{
    if (m_project->IsRemoteView() && !Connected<RemoteCommands>().HasLocalDataFolder(*m_project))
        return ServiceMessageText("The data files of this project can only be reached at its server.");
    const TimeValue now = GetLocalTimeSeconds();
    if (const auto range = SelectTimeRange(*m_project, {now - SecondsPerDay, now}, {.wholeRecording = true}))
        WidenReupload(*m_project, pending, *range);
}

void PDDialog::OnPdoUpdateCloud()
{
    AskReupload(m_project->remote.cloudReupload);
    Connected<CloudUpload>().StartCloudUploadThread();
}

void PDDialog::OnPdoUpdateSql()
{
    AskReupload(m_project->remote.sqlReupload);
    Connected<SqlLogging>().StartSqlLoggingThread();
}

void PDDialog::OnPdoDeleteZeroMeasurement()
{
    if (AskQuestion(text::DeleteZeroFileQuestion) != REQ_CONFIRMED)
        return;
    if (!m_project->IsRemoteView()) {
        if (RemoveZeroMeasurement(*m_project))
            SaveConfiguration(*m_project);
    } else if (SendToServerOf(*m_project, ZSERV_MSG_REMOVE_REFERENCE_DATA)) {
        m_project->settings.zeroMeasurement.records.clear();
    } else {
        ServiceMessage(text::OperationFailed);
    }
}
