#include "engine/project/recording/writing/save_data.h"

#include "common/files/paths.h"
#include "common/format.h"
#include "common/log/exception_text.h"
#include "common/log/log.h"
#include "common/numbers/number_scanner.h"
#include "common/numbers/numeric.h"
#include "engine/devices/commands/command_processor.h"
#include "engine/devices/commands/device_command_block.h"
#include "engine/project/file/file_names.h"
#include "engine/project/math/sample_window.h"
#include "engine/project/model/channels/value_distance.h"
#include "engine/project/model/project.h"
#include "engine/project/model/state/recording_state.h"
#include "engine/project/recording/autofiles/auto_file_change.h"
#include "engine/project/recording/format/block_format.h"
#include "engine/project/recording/writing/copies_to_save.h"
#include "engine/project/recording/writing/export_line.h"
#include "engine/project/saving/save_manager.h"
#include "engine/project/scan/time_base.h"
#include "engine/project/thermal/image_file_names.h"
#include "engine/settings/program/settings.h"

#include <QStringTokenizer>

#include <algorithm>

namespace {

/// A channel with a dead band is written at least this often.
constexpr int LongestSilenceInScans = 1000;

/// How far a call has come, for the log.
enum class SaveStep {
    Start = 0,
    Commit = 1,
    HandOver = 2,
    Finish = 9,
};

BlockTime TimeOfRecord(BlockBytes record)
{
    return DecodeBlockTime(IndexType::Double, record);
}

WritableBlock NewRecord(RecordingState& recording)
{
    const int length = recording.scanRecordLength;
    if (length < ScanRecordHeaderSize || recording.usedLength + length > std::ssize(recording.blocks))
        throw std::length_error("no room for a scan record");
    return std::span(recording.blocks).subspan(recording.usedLength, length);
}

QByteArray ToByteArray(BlockBytes bytes)
{
    return {reinterpret_cast<const char*>(bytes.data()), std::ssize(bytes)};
}

QString TargetFile(const CProject& project)
{
    return project.run.kind.Has(RunKind::Reference) ? project.files.zeroMeasurementFile : project.files.onlineDataFile;
}

/// Empty without one.
QString SecondCopyOfTarget(const CProject& project)
{
    return SavesSecondCopy(project) ? MakeCompanionFileName(GetAdditionalSaveName(project), TargetFile(project))
                                    : QString();
}

void Queue(CProject& project, SaveInfo request, const QString& secondCopy, bool onlySecondCopy = false)
{
    request.kind = project.run.kind.Has(RunKind::Reference) ? SaveKind::ReferenceData : SaveKind::ProjectData;
    request.path = TargetFile(project);
    // Under the batch manager there is no file between two batches.
    if (request.path.isEmpty() || request.data.isEmpty())
        return;
    request.project = &project;
    request.pendingLimit = Settings()->projects.writeErrorBufferScans;
    // A slow drive needs as long for one scan as for thousands.
    request.flags.Set(SaveFlag::Mergeable);
    if (!onlySecondCopy)
        TheSaveManager().SaveData(request);

    if (secondCopy.isEmpty())
        return;
    request.kind = SaveKind::SecondCopy;
    request.project = nullptr;
    request.copyOf = project.settings.guid;
    request.path = secondCopy;
    TheSaveManager().SaveData(std::move(request));
}

/// Records are fixed blocks as they stand, unless the file has a four-byte time.
QByteArray EncodeFixedBlocks(const CProject& project, BlockBytes records)
{
    const BlockFormat format = GetBlockFormat(project);
    if (format.TimeFieldSize() == ScanRecordHeaderSize)
        return MakeCopyToSave(records);
    const std::size_t recordLength = project.recording.scanRecordLength;
    std::vector<std::uint8_t> block(recordLength - ScanRecordHeaderSize + format.TimeFieldSize());
    QByteArray blocks;
    for (; records.size() >= recordLength; records = records.subspan(recordLength)) {
        const BlockTime stamp = TimeOfRecord(records);
        EncodeBlockTime(format.indexType, block, stamp.time, stamp.flags);
        std::ranges::copy(records.first(recordLength).subspan(ScanRecordHeaderSize), &block[format.TimeFieldSize()]);
        if (format.hasCrc)
            StoreBlockCrc(block);
        blocks += ToByteArray(block);
    }
    return blocks;
}

void CommitFixedRecord(CProject& project)
{
    project.recording.currentIsSaved = true;
    const WritableBlock record = NewRecord(project.recording);
    if (project.settings.format.blockCrc)
        StoreBlockCrc(record);
    project.recording.usedLength += project.recording.scanRecordLength;
}

void HandOverFixedRecords(CProject& project, bool reduced)
{
    RecordingState& recording = project.recording;
    const int from = std::min(recording.handedOver, recording.usedLength);
    WritableBlock records = std::span(recording.blocks).subspan(from, recording.usedLength - from);
    if (reduced && std::ssize(recording.meanBlock) >= recording.scanRecordLength) {
        records = std::span(recording.meanBlock).first(recording.scanRecordLength);
        if (project.settings.format.blockCrc)
            StoreBlockCrc(records);
    }
    QByteArray data = EncodeFixedBlocks(project, records);
    recording.usedLength = recording.handedOver = 0;
    Queue(project, {.data = std::move(data)}, SecondCopyOfTarget(project));
}

bool IsFixedBufferFull(const RecordingState& recording)
{
    return recording.usedLength + recording.scanRecordLength > std::ssize(recording.blocks);
}

/// It is meant for as many scans as the buffer of records.
bool IsChangedValueBufferFull(const CProject& project)
{
    const RecordingState& recording = project.recording;
    return recording.indexEntries.size() / project.layout.indexEntryLength >=
           recording.blocks.size() / recording.scanRecordLength;
}

bool IsDue(const Channel& channel, ScanChannelInfo value, int scanNumber, TimeValue time, double interval)
{
    const ChannelSettings& settings = channel.settings;
    if (settings.savingType == SavingType::EveryNthScan)
        return !(settings.savingValue >= 2) || (scanNumber - 1) % TruncateToInt(settings.savingValue) == 0;
    const ScanChannelInfo last = channel.run.lastSaved;
    // Written so that not-a-number counts as a change, and a clock that was set back as a long silence.
    return !value.IsValid() || !last.IsValid() || value.AlarmLevel() != last.AlarmLevel() ||
           !ValueDistance::Between(value.value, last.value).IsBelow(settings.savingValue) ||
           std::abs(time - channel.run.lastSavedTime) >= LongestSilenceInScans * interval - ScanTimeTolerance;
}

bool IsListedAlarmActive(const CProject& project)
{
    for (const QStringView item : QStringTokenizer(project.settings.reduction.imageChannels, u';')) {
        const Channel* const channel = project.channels.Find(LeadingInt(item));
        const qsizetype comma = item.indexOf(u',');
        const int level = comma < 0 ? 0 : LeadingInt(item.sliced(comma + 1));
        if (!channel || level < 0 || level > AlarmLevelCount)
            continue;
        const auto& levels = channel->run.levels;
        if (level == 0 ? std::ranges::any_of(levels, &AlarmLevelState::active) : levels[level - 1].active)
            return true;
    }
    return false;
}

void TellThermalRecorders(CProject& project, DeviceCommand command)
{
    for (const ScanDeviceEntry& device : project.scanDevices) {
        if (device.thermalRecorder == 0 || device.thermalImageFile.isEmpty())
            continue;
        DeviceCommandBlock block(command, device.deviceIndex);
        block.recorder = device.thermalRecorder;
        block.time = project.run.scanTime;
        if (project.settings.secondCopy.enabled)
            block.fileName = ImageFileInSecondCopy(project, device.thermalImageFile);
        // A second copy in the same folder has only its data under another name.
        const QString folder = GetFileDirectory(device.thermalImageFile);
        if (folder.compare(GetFileDirectory(block.fileName), Qt::CaseInsensitive) == 0)
            block.fileName.clear();
        ProcessDeviceCommand(&project, block);
    }
}

/// With every saved scan, or only while there is an alarm. True when the recordings are to be written out.
bool RecordImages(CProject& project)
{
    if (!project.settings.reduction.imagesOnAlarm) {
        TellThermalRecorders(project, DEV_CMD_IR_RECORD_FRAME);
        return false;
    }
    const bool isOn = IsListedAlarmActive(project);
    const bool wasOn = std::exchange(project.recording.imageAlarmWasOn, isOn);
    const bool oneShot = project.settings.reduction.imageMode == AlarmImageSaving::OneShot;
    if (isOn && !(oneShot && wasOn))
        TellThermalRecorders(project, DEV_CMD_IR_RECORD_FRAME);
    return oneShot ? isOn && !wasOn : wasOn && !isOn;
}

void Save(CProject& project, SaveOptions options, SaveStep& step)
{
    const TriggerState trigger = project.run.triggerState;
    if (trigger == TriggerState::WaitingForStart)
        return;
    RecordingState& recording = project.recording;
    if (trigger == TriggerState::Fired && !project.run.keepAfterTrigger) {
        // Nothing more is recorded, but what came before the stop trigger must reach the file.
        if (recording.usedLength == 0 && recording.indexEntries.empty())
            return;
        options = {.flush = true};
    }
    options.force |= project.run.jobs.Take(ProjectJob::SaveNow);
    const bool changedValues = project.settings.format.saveMode == SaveMode::ChangedValues;
    const bool now = options.flush || options.force;
    bool syncImages = now;

    if (!options.flush) {
        step = SaveStep::Commit;
        CheckAutoFile(project);
        if (changedValues)
            BuildChangedValueBlock(project, options.reduced);
        else
            CommitFixedRecord(project);
        syncImages |= RecordImages(project);
    }

    step = SaveStep::HandOver;
    if (recording.usedLength > 0 &&
        (now || options.reduced || recording.handedOver > 0 || IsFixedBufferFull(recording)))
        HandOverFixedRecords(project, options.reduced);
    if (!recording.indexEntries.empty() && (now || IsChangedValueBufferFull(project)))
        FlushChangedValueBlocks(project);

    step = SaveStep::Finish;
    if (syncImages)
        TellThermalRecorders(project, DEV_CMD_IR_RECORD_SYNC);
    if (!options.flush && project.settings.automation.flags.Has(AUTOMATION_EXPORT_EACH_SCAN))
        SaveExportData(project);
}

} // namespace

void SaveData(CProject& project, SaveOptions options)
{
    SaveStep step = SaveStep::Start;
    try {
        Save(project, options, step);
    } catch (...) {
        WriteLogLine(Format("CProject::SaveData %d: %s (%s)", step, CaughtExceptionText(), project.files.path.Get()));
    }
}

void SaveMeanRecord(CProject& project)
{
    if (project.settings.format.saveMode == SaveMode::ChangedValues) {
        BuildChangedValueBlock(project, true);
        return;
    }
    RecordingState& recording = project.recording;
    const WritableBlock mean = std::span(recording.meanBlock).first(recording.scanRecordLength);
    if (project.settings.format.blockCrc)
        StoreBlockCrc(mean);
    const WritableBlock current = std::span(recording.blocks).subspan(recording.usedLength);
    const std::vector<std::uint8_t> kept(current.begin(),
                                         current.begin() + std::min(std::ssize(current), std::ssize(mean)));
    if (recording.usedLength > recording.handedOver)
        HandOverFixedRecords(project, false);
    recording.usedLength = recording.handedOver = 0;
    std::ranges::copy(kept, recording.blocks.begin());
    Queue(project, {.data = EncodeFixedBlocks(project, mean)}, SecondCopyOfTarget(project));
}

int BuildChangedValueBlock(CProject& project, bool reduced)
{
    RecordingState& recording = project.recording;
    // The blocks leave out what a lost one has. Only the second copy has that.
    const bool afterLoss = TheSaveManager().TakeDataLoss(project);
    if (afterLoss)
        FlushChangedValueBlocks(project, true);
    const BlockFormat format = GetBlockFormat(project);
    const BlockBytes record = reduced ? BlockBytes(recording.meanBlock) : NewRecord(recording);
    if (std::ssize(record) < ScanRecordSlot(format.channelCount))
        throw std::length_error("the scan record does not fit the layout");
    const BlockTime stamp = TimeOfRecord(record);
    const int scanNumber = project.run.fileScanCount;
    const std::vector<Channel*>& order = project.layout.order;
    const bool hasOrder = std::ssize(order) == format.channelCount;
    const QString file = project.files.onlineDataFile;
    bool beginsFile = std::exchange(recording.changedValueFile, file) != file;
    // The blocks so far leave out what the second copy under its former name has.
    if (beginsFile && !recording.indexEntries.empty())
        FlushChangedValueBlocks(project);
    if (recording.indexEntries.empty()) {
        const QString copy = SecondCopyOfTarget(project);
        beginsFile |= std::exchange(recording.changedValueCopy, copy) != copy;
    }
    const bool fileLacksValues = TheSaveManager().TakeMissingValues(project);
    const bool writeAll = reduced || beginsFile || afterLoss || fileLacksValues || scanNumber <= 1 || !hasOrder;

    const std::size_t position = recording.changedValueBlocks.size();
    recording.changedValueBlocks.resize(position + LongestBlockLength(format));
    const WritableBlock block = std::span(recording.changedValueBlocks).subspan(position);
    ChangedValueBlockBuilder builder(format, block, stamp.time, stamp.flags);
    for (int scanPosition = 0; scanPosition < format.channelCount; ++scanPosition) {
        const std::uint8_t* const slot = &record[ScanRecordSlot(scanPosition)];
        const ScanChannelInfo value = LoadValueSlot(slot);
        if (!writeAll && !IsDue(*order[scanPosition], value, scanNumber, stamp.time, project.settings.interval.seconds))
            continue;
        builder.Add(scanPosition, slot);
        if (hasOrder) {
            ChannelRunState& run = order[scanPosition]->run;
            // A missed one is no change, but the next value is due.
            const bool isMissed = project.run.schedule.IsMissed() && !value.IsValid();
            run.lastSaved = isMissed ? run.lastSaved : value;
            run.lastSavedTime = isMissed ? 0 : stamp.time;
        }
    }
    const int length = builder.Finish();

    recording.indexEntries.resize(recording.indexEntries.size() + format.IndexEntryLength());
    EncodeIndexEntry(format, std::span(recording.indexEntries).last(format.IndexEntryLength()), block,
                     static_cast<std::int64_t>(position));
    recording.changedValueBlocks.resize(position + length);
    return length;
}

void FlushChangedValueBlocks(CProject& project, bool onlySecondCopy)
{
    RecordingState& recording = project.recording;
    const BlockFormat format = GetBlockFormat(project);
    SaveInfo request{.data = MakeCopyToSave(recording.changedValueBlocks),
                     .flags = SaveFlag::Indexed,
                     .indexData = ToByteArray(recording.indexEntries),
                     .indexLayout = {format.TimeFieldSize(), format.dataOffset}};
    recording.changedValueBlocks.clear();
    recording.indexEntries.clear();
    Queue(project, std::move(request), recording.changedValueCopy, onlySecondCopy);
}
