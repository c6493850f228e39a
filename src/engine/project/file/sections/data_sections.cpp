#include "engine/project/file/sections/sections.h"

#include "common/format.h"
#include "common/strings/identifiers.h"
#include "common/strings/stored_text.h"
#include "common/time/clock.h"
#include "engine/project/file/sections/file_versions.h"
#include "engine/project/file/sections/key_lookalikes.h"

#include <QDateTime>
#include <QLocale>

#include <algorithm>

namespace {

constexpr int SmallestImageScaling = 10;
constexpr int LargestImageScaling = 400;
constexpr double ShortestSavingInterval = 0.01;

void WriteImageExport(SectionWriter& out, const ScanDeviceEntry& device)
{
    const ImageExportSettings& image = device.imageExport;
    out.Section(ProjectKey::DeviceImageExport, image.exportFlags, image.imageFlags, image.scaling,
                Fixed{image.maximumTemperature}, Fixed{image.minimumTemperature}, image.palette, image.timeX,
                image.timeY, image.format, image.temperatureMode, Reserved{6});
    out.TextLine(device.serialNumber);
    out.TextLine(image.fileName);
    out.Line(image.oldFiles.Format());
    out.EmptyLines(2);
}

void ReadImageExport(SectionReader& in, ScanDeviceEntry& device)
{
    ImageExportSettings& image = device.imageExport;
    in.Fields(image.exportFlags, image.imageFlags, image.scaling, image.maximumTemperature, image.minimumTemperature,
              image.palette, image.timeX, image.timeY, image.format, image.temperatureMode);
    image.scaling = std::clamp(image.scaling, SmallestImageScaling, LargestImageScaling);
    in.TextLine(device.serialNumber);
    in.TextLine(image.fileName);
    image.oldFiles.Parse(in.Line());
    in.SkipLines(2);
}

void WriteIdentification(SectionWriter& out, const QString& identification)
{
    QByteArray bytes = ToStoredText(identification).replace(TextEndMark, ' ').replace('\0', ' ');
    DisguiseKeyLines(bytes);
    out.Section(ProjectKey::DeviceIdentification, !bytes.isEmpty(), Reserved{2});
    if (!bytes.isEmpty())
        out.Raw(QByteArray(bytes + TextEndMark));
}

void ReadIdentification(SectionReader& in, QString& identification)
{
    if (in.Number() == 0)
        return;
    identification = FromStoredText(in.Cursor().ScanToken(-TextEndMark));
    in.Cursor().SkipPastChar(TextEndMark);
}

bool TakeKeyLine(SectionReader& in, QByteArrayView key)
{
    SectionReader next = in;
    if (next.Line() != key)
        return false;
    in = next;
    return true;
}

double SecondsOf(const ScanInterval& interval)
{
    switch (interval.unit) {
    case IntervalUnit::Seconds:
        return interval.value;
    case IntervalUnit::Minutes:
        return interval.value * SecondsPerMinute;
    case IntervalUnit::Hours:
        return interval.value * SecondsPerHour;
    }
    return 0;
}

void WriteReduction(SectionWriter& out, const DataReduction& reduction)
{
    out.SetLineEnd(CrLf);
    out.Section(ProjectKey::ReductionType, reduction.type);
    out.Section(ProjectKey::IntervalSaving, reduction.intervalSaving, Shortest{reduction.interval},
                reduction.intervalUnit);
    out.Section(ProjectKey::AlarmSaving, reduction.alarmSaving, reduction.minimumAlarmChannels);
    out.Section(ProjectKey::ReductionSettings, reduction.saveMeans, reduction.alwaysSaveFirstScan,
                reduction.partialSaving, reduction.partialMode, reduction.partialAmount, reduction.partialUnit,
                Reserved{5});
    out.Section(ProjectKey::ImageSaving, reduction.imagesOnAlarm, reduction.imageMode, Reserved{5});
    out.SetLineEnd(Lf);
    out.TextLine(reduction.imageChannels);
    out.EmptyLines(2);
}

void ReadIntervalSaving(const SectionReader& body, DataReduction& reduction, const ScanInterval& scanInterval)
{
    // A file without the key has always got the letter of the scan interval's unit, which counts as seconds.
    reduction.interval = static_cast<float>(std::max(scanInterval.value, ShortestSavingInterval));
    reduction.intervalUnit = static_cast<TimeUnit>(scanInterval.unit);
    if (body.Section(ProjectKey::IntervalSaving, reduction.intervalSaving, reduction.interval, reduction.intervalUnit))
        reduction.timeBase = reduction.interval * SecondsPerUnit(reduction.intervalUnit);
}

/// Each of these keys counts only after the one before it.
void ReadControlledSaving(const SectionReader& body, DataReduction& reduction)
{
    auto in = body.Find(ProjectKey::AlarmSaving);
    if (!in)
        return;
    in->Fields(reduction.alarmSaving, reduction.minimumAlarmChannels);
    if (!(in = in->Find(ProjectKey::ReductionSettings)))
        return;
    in->Fields(reduction.saveMeans, reduction.alwaysSaveFirstScan, reduction.partialSaving, reduction.partialMode,
               reduction.partialAmount, reduction.partialUnit);
    if (!(in = in->Find(ProjectKey::ImageSaving)))
        return;
    in->Fields(reduction.imagesOnAlarm, reduction.imageMode);
    in->TextLine(reduction.imageChannels);
}

void WriteAutoFile(SectionWriter& out, const AutoFileSettings& file)
{
    out.Section(ProjectKey::AutoFile, file.mode, file.triggers, file.startNumber, file.endNumber, file.stopAtEnd,
                file.standardPeriod, file.restartNumber, file.filesToKeep, file.naming, file.sizeLimitMegabytes,
                file.scanLimit);
    out.Fields(file.intervalDays, file.intervalHours, file.intervalMinutes);
    out.Fields(file.fixpointPeriod, file.fixpointWeekday, file.fixpointHour, file.fixpointMinute);
    out.Fields(file.restart, Reserved{3});
}

void ReadAutoFile(SectionReader& in, AutoFileSettings& file, double fileVersion)
{
    constexpr int StopAtEndBit = 0x1;
    int endBehaviour = 0;
    in.Fields(file.mode, file.triggers, file.startNumber, file.endNumber, endBehaviour, file.standardPeriod,
              file.restartNumber, file.filesToKeep, file.naming, file.sizeLimitMegabytes, file.scanLimit);
    file.stopAtEnd = (endBehaviour & StopAtEndBit) != 0;
    const AutoFileSettings defaults;
    if (file.sizeLimitMegabytes == 0)
        file.sizeLimitMegabytes = defaults.sizeLimitMegabytes;
    if (file.scanLimit == 0)
        file.scanLimit = defaults.scanLimit;
    in.Fields(file.intervalDays, file.intervalHours, file.intervalMinutes);
    if (fileVersion > FileVersion::LastWithoutFixpointTime)
        in.Fields(file.fixpointPeriod, file.fixpointWeekday, file.fixpointHour, file.fixpointMinute);
    else
        in.Fields(file.fixpointPeriod, file.fixpointWeekday);
    in.Fields(file.restart);
}

} // namespace

void WriteDeviceRows(SectionWriter& out, const std::vector<ScanDeviceEntry>& devices)
{
    out.PaddedKey(ProjectKey::Devices);
    for (const ScanDeviceEntry& device : devices) {
        if (device.use == ScanDeviceUse::Shadow)
            continue;
        out.Raw(FormatBytes("%-10s ", GetDeviceTypeName(device.deviceType)));
        out.Fields(device.specifier, device.deviceType, device.coding.setting1, device.coding.setting2,
                   device.coding.valueFormat);
        WriteImageExport(out, device);
        WriteIdentification(out, device.identification);
    }
    out.Line(ProjectKey::DevicesEnd);
}

void ReadDeviceRows(const SectionReader& body, std::vector<ScanDeviceEntry>& devices)
{
    auto in = body.Find(ProjectKey::Devices);
    for (ScanDeviceEntry& device : devices) {
        if (!in || in->Rest().startsWith(ProjectKey::DevicesEnd))
            return;
        if (device.use == ScanDeviceUse::Shadow)
            continue;     // has no row
        in->SkipLines(1); // all that the row itself says follows from the channels
        if (TakeKeyLine(*in, ProjectKey::DeviceImageExport))
            ReadImageExport(*in, device);
        if (TakeKeyLine(*in, ProjectKey::DeviceIdentification))
            ReadIdentification(*in, device.identification);
    }
}

void WriteDataDescription(SectionWriter& out, const CProject& project)
{
    const ProjectSettings& settings = project.settings;
    constexpr int IntervalDecimals = 9;
    out.PaddedKey(ProjectKey::SaveTime);
    out.TextLine(QLocale::c().toString(TimeValueToDateTime(GetLocalTimeSeconds()), u"ddd MMM dd HH:mm:ss yyyy"));
    out.PaddedKey(ProjectKey::Interval);
    out.Fields(Fixed{settings.interval.value, IntervalDecimals});
    out.PaddedKey(ProjectKey::IntervalUnit);
    out.TextLine(QChar::fromLatin1(static_cast<char>(settings.interval.unit)));
    out.PaddedKey(ProjectKey::ChannelCount);
    out.Fields(project.channels.Count());
    out.PaddedKey(ProjectKey::BlockLength);
    out.Fields(project.layout.blockLength);
    out.Section(ProjectKey::IndexType, settings.format.indexType);
    out.Section(ProjectKey::IndexMode, settings.format.indexMode);
}

std::optional<int> ReadDataDescription(const SectionReader& body, CProject& project)
{
    ScanInterval& interval = project.settings.interval;
    int channelCount = 0;
    auto unit = body.Find(ProjectKey::IntervalUnit);
    if (!unit || !body.Section(ProjectKey::Interval, interval.value) ||
        !body.Section(ProjectKey::BlockLength, project.layout.blockLength) ||
        !body.Section(ProjectKey::ChannelCount, channelCount))
        return std::nullopt;
    interval.unit = static_cast<IntervalUnit>(QChar::fromLatin1(unit->Cursor().Peek()).toUpper().toLatin1());
    interval.seconds = SecondsOf(interval);

    DataFormat& format = project.settings.format;
    format.indexType = IndexType::NoTime;
    format.indexMode = IndexMode::ByDevice;
    body.Section(ProjectKey::IndexType, format.indexType);
    body.Section(ProjectKey::IndexMode, format.indexMode);
    body.Section(ProjectKey::BlockCrc, format.blockCrc);
    return channelCount;
}

void WriteRecording(SectionWriter& out, const ProjectSettings& settings)
{
    WriteReduction(out, settings.reduction);
    WriteAutoFile(out, settings.autoFile);
    out.Section(ProjectKey::LongTermBuffer, settings.longTermBuffer.enabled, settings.longTermBuffer.scanDivisor);
    out.EmptyLines(1);
}

void ReadRecording(const SectionReader& body, ProjectSettings& settings)
{
    body.Section(ProjectKey::ReductionType, settings.reduction.type);
    ReadIntervalSaving(body, settings.reduction, settings.interval);
    ReadControlledSaving(body, settings.reduction);
    if (auto in = body.Find(ProjectKey::AutoFile))
        ReadAutoFile(*in, settings.autoFile, settings.fileVersion);
    body.Section(ProjectKey::LongTermBuffer, settings.longTermBuffer.enabled, settings.longTermBuffer.scanDivisor);
}

void WriteStartAndStop(SectionWriter& out, const ProjectSettings& settings)
{
    out.Section(ProjectKey::HomeProject, settings.home.path.Get());
    out.TextLine(FormatGuid(settings.home.guid));
    const AutoStopDuration& duration = settings.autoStopDuration;
    out.Section(ProjectKey::AutoStopDuration, duration.enabled, duration.hours, duration.minutes, Reserved{2});
    out.Section(ProjectKey::AutoStopScans, settings.autoStopScans.enabled, settings.autoStopScans.count, Reserved{2});
    out.Section(ProjectKey::ExternalStartStop, settings.external.startEnabled, settings.external.stopEnabled,
                Reserved{3});
    out.TextLine(settings.external.startInput);
    out.TextLine(settings.external.stopInput);

    const ZeroMeasurementSettings& zero = settings.zeroMeasurement;
    out.Section(ProjectKey::ZeroMeasurement, zero.scanInterval, zero.scanCount, zero.selected, zero.records.size(),
                Reserved{3});
    for (const ZMInfo& record : zero.records)
        out.TextLine(record.name);
}

void ReadStartAndStop(const SectionReader& body, ProjectSettings& settings)
{
    if (auto in = body.Find(ProjectKey::HomeProject)) {
        settings.home.path = in->TextLine();
        settings.home.guid = ParseGuid(in->TextLine());
    }
    AutoStopDuration& duration = settings.autoStopDuration;
    body.Section(ProjectKey::AutoStopDuration, duration.enabled, duration.hours, duration.minutes);
    body.Section(ProjectKey::AutoStopScans, settings.autoStopScans.enabled, settings.autoStopScans.count);
    if (auto in = body.Find(ProjectKey::ExternalStartStop)) {
        in->Fields(settings.external.startEnabled, settings.external.stopEnabled);
        in->TextLine(settings.external.startInput);
        in->TextLine(settings.external.stopInput);
    }
    if (auto in = body.Find(ProjectKey::ZeroMeasurement)) {
        ZeroMeasurementSettings& zero = settings.zeroMeasurement;
        int count = 0;
        in->Fields(zero.scanInterval, zero.scanCount, zero.selected, count);
        in->Repeat(count, [&](int) { zero.records.push_back({.time = 0, .name = in->TextLine()}); });
    }
}

void WriteElectronicRecords(SectionWriter& out, const ElectronicRecords& records)
{
    const int levels = std::clamp(records.signingLevels, 0, MaxSigningLevels);
    out.Section(ProjectKey::ElectronicRecords, records.enabled, levels, records.deleteAutoFile, Reserved{4});
    out.TextLine(records.destinationFolder);
    out.TextLine(records.database);
    out.TextLine(records.databaseFolder);
    for (int level = 0; level < levels; ++level) {
        out.Fields(Reserved{3});
        out.TextLine(records.levelDescriptions[level]);
    }
}

void WriteBatchRestore(SectionWriter& out, const BatchRestoreInfo& restore)
{
    out.Section(ProjectKey::BatchRestore, Reserved{3});
    out.TextLine(restore.databasePath);
    out.TextLine(restore.batchFilePath);
    out.TextLine(restore.autoFileName);
    out.EmptyLines(2);
}

void ReadBatchSettings(const SectionReader& body, ProjectSettings& settings)
{
    if (auto in = body.Find(ProjectKey::ElectronicRecords)) {
        ElectronicRecords& records = settings.electronicRecords;
        in->Fields(records.enabled, records.signingLevels, records.deleteAutoFile);
        records.signingLevels = std::clamp(records.signingLevels, 0, MaxSigningLevels);
        in->TextLine(records.destinationFolder);
        in->TextLine(records.database);
        in->TextLine(records.databaseFolder);
        in->FillTable(records.signingLevels, records.levelDescriptions, [&](QString& description) {
            in->SkipLines(1);
            in->TextLine(description);
        });
    }
    if (auto in = body.Find(ProjectKey::BatchRestore)) {
        in->SkipLines(1);
        in->TextLine(settings.batchRestore.databasePath);
        in->TextLine(settings.batchRestore.batchFilePath);
        in->TextLine(settings.batchRestore.autoFileName);
    }
}
