#include "features/audit_window/ui/audit_trail_window.h"

#include "common/busy.h"
#include "common/connector.h"
#include "common/files/file_content.h"
#include "common/files/file_listing.h"
#include "common/files/files.h"
#include "common/files/folders.h"
#include "common/files/paths.h"
#include "common/format.h"
#include "common/log/service_message.h"
#include "common/painted_waits.h"
#include "common/texts.h"
#include "common/time/clock.h"
#include "common/time/time_text.h"
#include "common/time/waits.h"
#include "engine/audit/audit_reader.h"
#include "engine/audit/audit_trail.h"
#include "engine/devices/commands/command_processor.h"
#include "engine/devices/table/device_table.h"
#include "engine/devices/table/device_types.h"
#include "engine/hooks/krs_client.h"
#include "engine/project/file/file_names.h"
#include "engine/project/queues/command_queue.h"
#include "engine/project/recording/texts.h"
#include "engine/project/saving/save_manager.h"
#include "engine/settings/program/settings.h"
#include "engine/settings/startup/last_settings.h"
#include "engine/settings/users/user_access.h"
#include "toolkit/dialogs/time_dialog.h"
#include "toolkit/frames/mdi_client.h"
#include "toolkit/frames/view_commands.h"
#include "toolkit/lists/list_model.h"
#include "workbench/dialogs/texts.h"

#include <QMouseEvent>

#include <algorithm>

namespace {

constexpr int TimeColumn = 0;
constexpr int InformationColumn = 6;
constexpr int DaysShown = 31;
constexpr Color AlteredText = Rgb(160, 0, 0);
constexpr Color AlteredBackground = Rgb(255, 208, 208);
constexpr QSize WindowSize(1100, 480);

void ShowRecord(XListCtrl& list, int row, const AuditRecord& record)
{
    const AuditTexts& texts = record.texts;
    const QString user = texts.userId.isEmpty() ? texts.user : Format("%s (%s)", texts.user, texts.userId);
    const QStringList cells{FormatDateTime(record.time),
                            record.modified ? "ALTERED" : "",
                            user,
                            texts.computer,
                            AuditActionText(record.action),
                            record.project,
                            texts.text.simplified(),
                            texts.comment.simplified()};
    for (int column = 0; column < cells.size(); ++column) {
        if (record.modified)
            list.SetCellTextColors(row, column, cells[column], AlteredText, AlteredBackground);
        else
            list.SetCellText(row, column, cells[column]);
    }
    list.SetRowData(row, static_cast<int>(record.action));
}

/// The central server's, if there is one. While it is away, those that this computer has made. Throws `WorkCancelled`.
auto ReadRecords(const QString& folder, TimeValue from, TimeValue to)
{
    AuditQuery query{folder, from, to};
    const UserFileSettings users = Settings()->userFile;
    if (users.useKrs && Connected<KRSClient>().FetchAuditFiles(folder, from, to))
        query.extension = "pnat";
    else if (users.useKrs)
        ShowMessage(Format(text::KrsConnectionFailed, users.krsComputerName));
    std::optional<std::vector<AuditRecord>> records;
    DoLongWork(text::ScanningData, {}, [&](const WorkReport& report) { records = ReadAuditTrail(query, report); });
    return records;
}

/// Where the copy of a device's file is. That of another computer is fetched from the central server.
QString LocateDeviceFile(const QString& name)
{
    const QString folder = TheAuditTrail().Folder();
    const QString path = JoinPath(folder, name);
    const auto isHere = [&path] { return FileExists(path); };
    const UserFileSettings users = Settings()->userFile;
    if (!isHere() && users.useKrs && Connected<KRSClient>().RequestArchivedFile(name, folder)) {
        const WaitCursor wait;
        const PaintedWaits waits;
        WaitUntil(isHere, users.krsTimeoutSeconds);
    }
    return path;
}

/// Opens a copy, since the archive must stay as it is. A backup that the central server keeps opens when it has come.
void OpenBackup(const QString& archived)
{
    if (!CheckUserRight(Right::OpenProject)) {
        ServiceMessage(text::NoRightForAction);
        return;
    }
    const QString name =
        archived.endsWith(ProjectFileExtension) ? archived.chopped(QString(ProjectFileExtension).size()) : archived;
    const QString folder = JoinPath(GetTempDirectory(), name);
    QString project;
    for (const FoundFile& file : ListFiles(JoinPath(TheAuditTrail().Folder(), name), "*", false)) {
        const QString copy = JoinPath(folder, GetFileNameOfPath(file.path));
        if (!EnsureDirectoryExists(folder) || CopyFileRange(file.path, copy) != FILE_OK) {
            ShowMessage(text::OperationFailed, PromptIcon::Error);
            return;
        }
        if (copy.endsWith(ProjectFileExtension))
            project = copy;
    }
    if (!project.isEmpty())
        PostCommand({.code = MF_CMD_OPEN_RECEIVED_PROJECT, .text1 = project});
    else if (!Settings()->userFile.useKrs || !Connected<KRSClient>().RequestBackupFile(archived, folder))
        ShowMessage(Format("%s\n%s", LoadResourceText(text::OperationFailed), archived), PromptIcon::Error);
}

void OpenControllerProgram(const QString& path)
{
    DeviceCommandBlock block(DEV_CMD_OPEN_BACKUP_FILE, NoDevice);
    block.deviceType = DeviceType::W750;
    block.fileName = path;
    ProcessDeviceCommand(nullptr, block);
}

/// Without the device, whose settings may have changed since and are not to be changed here.
void ShowDeviceSetup(const QString& path)
{
    DeviceCommandBlock block(DEV_CMD_SETUP_EDIT, NoDevice);
    block.deviceType = ParseDeviceName(GetFileNameOfPath(path).section("##", 0, 0)).type;
    block.fileName = path;
    block.parameter = static_cast<int>(DeviceDialogMode::ViewOnly);
    if (block.deviceType != DeviceType::None)
        ProcessDeviceCommand(nullptr, block);
    if (!block.handled)
        ShowMessage(Format("ZELK cannot show this setup file:\n%s", path));
}

} // namespace

AuditTrailView::AuditTrailView() : m_from(GetLocalTimeSeconds() - DaysShown * SecondsPerDay)
{
    DefineViewCommand(ChooseRange, "Time range...", LoadIcon(Icon::Calendar));
    DefineViewCommand(Reload, "Refresh", LoadIcon(Icon::Refresh));
    Commands().Handle(ChooseRange, [this] { OnChooseRange(); });
    Commands().Handle(Reload, [this] { Refresh(); });
    HandleListOutput(*this);
    Commands().optionsMenu = {{ChooseRange}, {Reload}, MenuItem::Separator(), {ExportListCommand}, {PrintListCommand}};
}

void AuditTrailView::OnInitialUpdate()
{
    XListView::OnInitialUpdate();
    List().AddColumn("Time", 150);
    List().AddColumn("State", 70);
    List().AddColumn("User", 110);
    List().AddColumn("Computer", 90);
    List().AddColumn("Action", 180);
    List().AddColumn("Project", 180);
    List().AddColumn("Special information", 200);
    List().AddColumn("Comment", 100);
}

void AuditTrailView::Refresh()
{
    List().DeleteAllRowsAndData();
    const QString folder = TheAuditTrail().Folder();
    std::optional<std::vector<AuditRecord>> records;
    try {
        // A record may lie ahead of a clock that was set back.
        records = ReadRecords(folder, m_from, m_to.value_or(GetLocalTimeSeconds() + SecondsPerDay));
    } catch (const WorkCancelled&) {
        return;
    }
    if (!records) {
        ShowMessage(Format("%s\n%s", LoadResourceText(text::OperationFailed), folder), PromptIcon::Error);
        return;
    }
    const bool newestFirst = LastSettings()->sortModes.auditTrail == 0;
    if (newestFirst)
        std::ranges::reverse(*records);
    const auto shown = std::make_shared<const std::vector<AuditRecord>>(*std::move(records));
    SetLateRows(List(), static_cast<int>(shown->size()),
                [this, shown](int row) { ShowRecord(List(), row, (*shown)[row]); });
    List().SetHeaderBitmap(TimeColumn, newestFirst ? HeaderBitmap::SortDescending : HeaderBitmap::SortAscending);
}

bool AuditTrailView::OnListColumnClick(int column)
{
    if (column == TimeColumn) {
        ChangeLastSettings([](LastSettingsInfo& last) { last.sortModes.auditTrail = !last.sortModes.auditTrail; });
        Refresh();
    }
    return false;
}

void AuditTrailView::OnListDblClk(const QMouseEvent& event)
{
    const int row = List().indexAt(event.position().toPoint()).row();
    if (row < 0)
        return;
    // "what it was --> its copy in the archive"
    const QString archived = GetFileNameOfPath(List().GetCellText(row, InformationColumn).section("--> ", -1));
    if (!archived.contains("##"))
        return;
    switch (static_cast<AuditAction>(List().GetRowData(row))) {
    case AuditAction::DeviceFileUploaded:
        OpenControllerProgram(LocateDeviceFile(archived));
        break;
    case AuditAction::SetupSent:
        ShowDeviceSetup(LocateDeviceFile(archived));
        break;
    case AuditAction::DataDeleted:
    case AuditAction::ProjectRemoved:
        OpenBackup(archived);
        break;
    default:
        break;
    }
}

void AuditTrailView::OnChooseRange()
{
    const QPointer<AuditTrailView> alive(this);
    TimeValue from = m_from;
    TimeValue to = m_to.value_or(GetLocalTimeSeconds());
    if (!RunTimeDialog(from, to) || !alive)
        return;
    m_from = from;
    m_to = to;
    Refresh();
}

void OpenAuditTrailWindow()
{
    CMDIClient* area = TheMDIClient();
    if (!area)
        return;
    AuditTrailView* view = FindOpenView<AuditTrailView>();
    if (view) {
        area->ActivateFrame(*view->ParentFrame());
    } else {
        auto made = std::make_unique<AuditTrailView>();
        view = made.get();
        area->AddFrame(FrameWithToolBar(std::make_unique<XMDIFrame>(), "Audit trail", std::move(made),
                                        view->Commands().optionsMenu),
                       QRect({}, WindowSize.boundedTo(area->viewport()->size() - QSize(1, 1))));
    }
    view->Refresh();
}
