#include "features/batch/batch_services.h"

#include "common/connector.h"
#include "common/files/crc_trailer.h"
#include "common/files/file_content.h"
#include "common/files/files.h"
#include "engine/hooks/batch_files.h"
#include "engine/project/events/channel_event_edit.h"
#include "engine/project/events/event_log.h"
#include "engine/project/file/file_names.h"
#include "engine/project/model/project.h"
#include "features/batch/batch_windows.h"
#include "features/batch/database/batch_db_manager.h"
#include "features/batch/file/batch_project.h"
#include "features/batch/file/batch_recovery.h"
#include "features/batch/file/electronic_record.h"
#include "features/batch/session/batch_manager.h"

namespace {

std::optional<BatchFileInfo> RecordOfProject(const CProject& project)
{
    if (!project.batch.linked)
        return BatchRecordOf(project);
    const auto session = TheBatchManager().Snapshot();
    const std::vector<int> batches = session->GetUnitBatches(project.batch.unitIndex);
    return batches.empty() ? std::nullopt : std::optional(MakeBatchFileInfo(session->batches[batches.front()]));
}

std::optional<BatchFileHeader> HeaderOf(const CProject& project)
{
    return project.settings.origin == ProjectOrigin::BatchFile ? ReadBatchFileHeader(project.files.batchFilePath)
                                                               : std::nullopt;
}

/// The log is written as this program knows it, and somebody else may have added to the batch file since.
bool KeepEntriesOfOthers(const QString& logFile, CProject& project)
{
    constexpr char EntryMark = '\x01';
    const std::optional<BatchFileHeader> header = HeaderOf(project);
    const MemberPlace place = header ? header->Place(batch_member::EventLog) : MemberPlace();
    File file = OpenFileShared(project.files.batchFilePath, OpenMode::Read);
    if (place.size == 0 || !file.Seek(place.offset))
        return true;
    QByteArray log = ReadFileToBuffer(logFile);
    StripCrcTrailerFromBuffer(log);
    const qsizetype known = log.size();
    for (const QByteArray& stored : file.Read(place.size).split(EntryMark).mid(1)) {
        const QByteArray entry = EntryMark + stored.first(stored.indexOf('\n', stored.indexOf('\n') + 1) + 1);
        if (!log.contains(entry))
            log += entry;
    }
    if (log.size() == known)
        return true;
    const bool written = WriteFileWithCrc(logFile, log, true);
    ReadEventLog(project, true);
    return written;
}

class BatchFileServices : public BatchFiles {
public:
    bool MakeEresFile(CProject& project, const QString& suffix, bool interactive) override
    {
        return ::MakeEresFile(project, suffix, interactive);
    }
    void UseBatchMembers(CProject& project) override { ::UseBatchMembers(project); }
    bool ReadStoredRecord(CProject& project) override { return ::ReadStoredRecord(project); }

    StoredBatch BatchOf(const CProject& project) override
    {
        const BatchFileInfo record = RecordOfProject(project).value_or(BatchFileInfo());
        StoredBatch batch{
            record.batchText, record.unit, record.name, record.lotNumber, record.projectPath, record.startTime,
            record.endTime,   {},          {}};
        batch.directory = record.directory;
        for (const BatchFileIDInfo& identifier : record.identifiers)
            batch.inputs.push_back({identifier.name, identifier.value});
        if (const std::optional<BatchFileHeader> header = HeaderOf(project))
            batch.signatures = header->Signatures();
        return batch;
    }

    std::vector<StoredImages> ImagesOf(const CProject& project) override
    {
        std::vector<StoredImages> images;
        const std::optional<BatchFileHeader> header = HeaderOf(project);
        for (int index = 0; header && index < batch_member::MaxPackedFiles; ++index) {
            if (const MemberPlace place = header->Place(batch_member::Images(index)); place.size > 0)
                images.push_back({header->ImageDevice(index), place.offset, place.size});
        }
        return images;
    }

    bool ReplaceProjectMember(CProject& project) override
    {
        return ReplaceBatchMember(project, batch_member::Project, project.files.path);
    }
    bool ReplaceEventLogMember(const QString& logFile, CProject& project) override
    {
        return KeepEntriesOfOthers(logFile, project) && ReplaceBatchMember(project, batch_member::EventLog, logFile);
    }
    void OnProjectModified(CProject& project) override
    {
        if (project.batch.linked)
            TheBatchManager().UpdateUnit(project.batch.unitIndex);
    }

    bool CompleteRelocatedBatchFile(CProject& home, const QString& waitingFile,
                                    const BatchRestoreInfo& restore) override
    {
        return ::CompleteRelocatedBatchFile(home, waitingFile, restore);
    }
    void RecoverBatchFile() override { ::RecoverBatchFile(); }

    std::shared_ptr<CProject> OpenBatchFile(const QString& /*database*/, const QString& file) override
    {
        return ::OpenBatchFile(file);
    }
    QString ExtractProjectFile(const QString& batchFile) override { return ExtractBatchProjectFile(batchFile); }
    void OpenBatchDatabase(const QString& path) override { ::OpenBatchDatabase(path); }
    QString OpenDatabaseFile() const override
    {
        const std::shared_ptr<BatchDBManager> database = CurrentBatchDatabase();
        return database ? database->Path() : QString();
    }
    void CloseBatchDatabase() override { ::CloseBatchDatabase(); }
    void RefreshForUser(bool /*userChanged*/) override { Connected<BatchWindows>().RefreshDatabaseWindow(); }
    bool IsWritingBatchFile() override { return ::IsWritingBatchFile(); }
};

class EventsInBatchFile : public BatchEventHome {
public:
    Reservation Fetch(CProject& project) override
    {
        const QString file = GetChannelEventFileName(project);
        return FetchBatchMember(project, batch_member::ChannelEvents, file) ? Reservation::Granted
                                                                            : Reservation::Failed;
    }
    bool Store(CProject& project) override
    {
        return ReplaceBatchMember(project, batch_member::ChannelEvents, GetChannelEventFileName(project));
    }
};

// The save thread may still be inside a call when the connections end.
BatchFileServices fileServices;
EventsInBatchFile eventHome;

struct BatchServices {
    ~BatchServices()
    {
        TheBatchManager().Unload();
        CloseBatchDatabase();
    }

    Connection<BatchFiles> files{fileServices};
    Connection<BatchEventHome> events{eventHome};
    Connection<BatchSession> session{TheBatchManager()};
};

} // namespace

std::shared_ptr<void> ConnectBatchServices()
{
    return std::make_shared<BatchServices>();
}
