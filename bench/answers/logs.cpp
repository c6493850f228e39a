#include "answers/logs.h"

#include "answers/measure.h"
#include "common/files/files.h"
#include "common/files/paths.h"
#include "common/time/clock.h"
#include "engine/audit/audit_reader.h"
#include "engine/audit/audit_trail.h"
#include "engine/project/dataops/copying/project_extraction.h"
#include "engine/project/dataops/deleting/data_deletion.h"
#include "engine/project/lifecycle/project_lifecycle.h"
#include "engine/project/recording/format/data_file_index.h"
#include "features/alarms/logs/action_log_file.h"
#include "features/alarms/ui/logs/log_windows.h"
#include "features/audit_window/ui/audit_trail_window.h"
#include "features/batch/database/batch_db_manager.h"
#include "features/batch/ui/batch_database_view.h"
#include "features/batch/ui/batch_list_model.h"
#include "toolkit/controls/control_id.h"
#include "toolkit/frames/mdi_frame.h"
#include "toolkit/lists/x_list_view.h"
#include "toolkit/style/toolkit_context.h"
#include "trend/recorded_plant.h"
#include "workbench/main/window_openers.h"

#include <QHeaderView>
#include <QTreeView>

namespace {

constexpr int Lines = 100'000;

void AwaitRows(const MDIFrame* frame)
{
    const auto* const view = frame ? dynamic_cast<const XListView*>(frame->View()) : nullptr;
    while (view && view->List().GetItemCount() < Lines)
        QCoreApplication::processEvents(QEventLoop::WaitForMoreEvents);
}

void MeasureAlarmsAtATime()
{
    Measure("the log of 100,000 alarms at a time", [] {
        AwaitRows(OpenWindow({.kind = WindowKind::AlarmHistory, .parameters = AlarmHistoryRequest{Start + Lines}},
                             WindowReuse::AlwaysNew));
    });
}

void TurnOrder(const XListView& log)
{
    emit log.List().horizontalHeader()->sectionClicked(0);
}

void MeasureActionLog()
{
    ActionLogFile().SaveAlarmActionLog({ActionLogKind::Email, ActionLogStatus::Sent, Start, "Plant", "Too hot"});
    const QString path = GetActionLogFileName(GetLocalTimeSeconds());
    WriteWholeFile(path, ReadFileToBuffer(path).repeated(Lines));
    const MDIFrame* frame = nullptr;
    Measure("100,000 lines of an action log", [&] { AwaitRows(frame = OpenActionLogWindow()); });
    if (const auto* const view = frame ? dynamic_cast<const XListView*>(frame->View()) : nullptr)
        Measure("the same, newest first", [&] { TurnOrder(*view); });
}

void MeasureAuditTrail()
{
    const TimeValue now = GetLocalTimeSeconds();
    const QByteArray record = EncodeAuditRecord({now, AuditAction::ProjectSaved, "Plant.pro", {}, {.user = "Ann"}});
    WriteWholeFile(JoinPath(TheAuditTrail().Folder(), AuditFileName(now)), record.repeated(Lines));
    Measure("an audit trail of 100,000 records", OpenAuditTrailWindow);
}

void MeasureBatches(const QString& path)
{
    constexpr int Batches = 20'000;
    BatchDBManager::CreateDatabaseFile(path);
    QByteArray database = ReadFileToBuffer(path);
    for (int batch = 0; batch < Batches; ++batch) {
        const QString number = QString::number(batch);
        database += FormatBatchEntry({.guid = QUuid::createUuid(),
                                      .path = "/batches/" + number + ".baf",
                                      .directory = "Kiln\\" + number.right(1),
                                      .name = "Batch " + number,
                                      .startTime = Start + batch,
                                      .identifiers = {{"Order", number}, {"Recipe", "A"}}});
    }
    WriteWholeFile(path, database);
    Measure("a database of 20,000 batches", [&] { OpenBatchDatabase(path); });
    if (auto* const list = FindControl<QTreeView>(*TheToolkitContext().mainFrame, BatchDatabaseView::IdList))
        Measure("the same by their notes", [&] { list->sortByColumn(BatchListModel::InfoColumn, Qt::AscendingOrder); });
    CloseBatchDatabase();
}

/// Half a gigabyte of changed values.
void RecordLong(const QString& path)
{
    constexpr int ManyChannels = 100;
    constexpr int ManyScans = 1'000'000;
    constexpr int ScansPerDrain = 10'000;
    const auto project = MakePlant(path);
    project->settings.format.saveMode = SaveMode::ChangedValues;
    while (project->channels.Count() < ManyChannels) {
        ChannelSettings& settings = project->channels.Append({}).settings;
        settings.deviceType = Device.type;
        settings.specifier = Device.specifier;
        settings.uniqueId = project->channels.Count();
    }
    InitScanDevices(*project);
    InitMath(*project);
    InitScanHistory(*project);
    SaveProjectFile(*project);
    MakeOnlineDataPath(*project);
    MakeDataFileName(*project);
    for (int scan = 0; scan < ManyScans; ++scan) {
        std::uint8_t* const record = &project->recording.blocks[project->recording.usedLength];
        StoreLe(record, Start + scan * Interval);
        for (int channel = 0; channel < ManyChannels; ++channel)
            StoreValueSlot(record + ScanRecordSlot(channel), {0, static_cast<float>(scan + channel)});
        SaveData(*project);
        if (scan % ScansPerDrain == 0)
            TheSaveManager().Drain();
    }
    SaveData(*project, {.flush = true});
    TheSaveManager().Drain();
}

void MeasureRecording(const QTemporaryDir& folder)
{
    const QString path = folder.filePath("Long.pro");
    RecordLong(path);
    RemoveFile(ReplaceFileExtension(path, ".idx"));
    std::shared_ptr<CProject> project;
    Measure("opening 500 MB without an index", [&] { project = OpenProjectDocument(path); });
    if (!project)
        return;
    Measure("copying 500 MB", [&] {
        ExtractDataRange(*project, {.data = ExtractedData::WholeFile, .targetPath = folder.filePath("Copy.pro")});
    });
    Measure("deleting a part of 500 MB", [&] { DeleteDataRange(*project, TimeRange{Start + 1000, Start + 2000}); });
    CloseProject(*project);
}

} // namespace

void MeasureLongFiles(const QTemporaryDir& folder)
{
    MeasureAlarmsAtATime();
    MeasureActionLog();
    MeasureAuditTrail();
    MeasureBatches(folder.filePath("Batches.bdb"));
    MeasureRecording(folder);
}
