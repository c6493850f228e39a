#include "drivers/pms/pms_download.h"

#include "common/busy.h"
#include "common/files/files.h"
#include "common/files/paths.h"
#include "common/format.h"
#include "common/log/service_message.h"
#include "common/texts.h"
#include "drivers/kit/downloads/downloaded_scans.h"
#include "drivers/kit/downloads/logger_download.h"
#include "drivers/kit/opened_device.h"
#include "drivers/pms/pms_instrument.h"
#include "engine/project/dataops/copying/target_choice.h"
#include "engine/settings/files/texts.h"
#include "engine/texts.h"

#include <QtEndian>

namespace {

constexpr int StoredSamplesRegister = 214;
constexpr double LeastInterval = 10;

/// The instrument forgets each sample before it shows the next. This file keeps them until the project is stored; a
/// later download into the same project takes up what one that was cut short has left, if its samples are as long.
class ReleasedSamples {
public:
    ReleasedSamples(const QString& projectPath, int instrumentChannels)
        : m_path(ReplaceFileExtension(projectPath, Format("%d.samples", PMSSample::RegisterCount(instrumentChannels)))),
          m_sampleSize(qsizetype{PMSSample::RegisterCount(instrumentChannels)} * 2),
          m_file(OpenFileShared(m_path, platform::OpenMode::OpenOrCreate))
    {
        m_bytes = m_file ? m_file.ReadAll().value_or(QByteArray()) : QByteArray();
        m_bytes.truncate(m_bytes.size() / m_sampleSize * m_sampleSize);
    }

    explicit operator bool() const { return m_file.IsOpen(); }

    /// False when it is not on the disk.
    bool Add(const QByteArray& registers)
    {
        if (!m_file.WriteAt(m_bytes.size(), registers) || !m_file.Sync())
            return false;
        m_bytes += registers;
        return true;
    }

    qsizetype Count() const { return m_bytes.size() / m_sampleSize; }
    PMSSample At(qsizetype sample) const
    {
        return PMSSample(QByteArrayView(m_bytes).sliced(sample * m_sampleSize, m_sampleSize));
    }
    void Remove()
    {
        m_file.Close();
        RemoveFile(m_path);
    }

private:
    QString m_path;
    qsizetype m_sampleSize;
    platform::File m_file;
    QByteArray m_bytes;
};

/// False when it broke off; true also when the user has had enough.
bool FetchSamples(const DriverCall& call, int instrumentChannels, int count, bool quiet, ReleasedSamples& samples)
{
    DownloadWindow progress(text::GapSourceDownload, count, quiet);
    for (int done = 0; done < count && progress.Update(done); ++done) {
        const std::optional<QByteArray> registers = ReadPMSSample(call.index, instrumentChannels);
        if (!registers)
            return false;
        const PMSSample sample(*registers);
        if (sample.Queued() == 0)
            return true;
        // The last download may have been cut off before the release. Behind one, the instrument does not obey.
        const bool isKnown = samples.Count() > 0 && samples.At(samples.Count() - 1).Time() == sample.Time();
        if ((isKnown && done > 0) || (!isKnown && !samples.Add(*registers)) ||
            !WritePMSCoil(call.index, PMSCoil::Release, false))
            return false;
    }
    return true;
}

DeviceStatus MakeProject(const DriverCall& call, const QString& path, const PMSIdentity& identity,
                         const ReleasedSamples& samples)
{
    DownloadedProject target(path, {IMPORT_QUIET, IMPORT_NO_PROGRESS});
    std::vector<ImportChannelInfo> channels;
    for (const QString& name : MakePMSChannelNames(identity.channels))
        channels.push_back({.channelName = name, .decimals = 1});
    if (!target.Begin(channels, 0))
        return DEV_STATUS_ERROR;
    RecordingInterval interval(LeastInterval);
    for (qsizetype number = 0; number < samples.Count(); ++number) {
        const PMSSample sample = samples.At(number);
        interval.AddReading(sample.Time());
        if (!target.AddScan(sample.Time(), sample.Cells(identity.channels, ValueStatus::Valid)))
            return DEV_STATUS_ERROR;
    }
    return target.FinishDownload(call, interval.Seconds(), identity.text);
}

DeviceStatus Download(const DriverCall& call, const QString& path, bool quiet)
{
    const OpenedDevice opened(call.index);
    const std::optional<PMSIdentity> identity = opened ? ReadPMSIdentity(call.index) : std::nullopt;
    const std::optional<QByteArray> stored =
        identity ? ModbusReadRegisters(call.index, StoredSamplesRegister, 1, ModbusFunction::ReadInputRegisters, 1)
                 : std::nullopt;
    if (!stored)
        return opened.FailureStatus();
    const int count = qFromBigEndian<quint16>(stored->constData());
    ReleasedSamples samples(path, identity->channels);
    if (!samples)
        return DEV_STATUS_ERROR;
    const bool isWhole = FetchSamples(call, identity->channels, count, quiet, samples);
    if (samples.Count() == 0) {
        samples.Remove();
        if (isWhole && !quiet)
            ServiceMessage(text::NoDataAvailable);
        return isWhole ? DEV_STATUS_CANCELLED : DEV_STATUS_ERROR;
    }
    const DeviceStatus status = MakeProject(call, path, *identity, samples);
    if (status != DEV_STATUS_CONTINUE)
        return status;
    samples.Remove();
    if (!isWhole && !quiet)
        ServiceMessageText("The download broke off. The project holds the samples that had been read.");
    return status;
}

} // namespace

DeviceStatus DownloadPMSMemory(const DriverCall& call)
{
    // With a path a remote client asks.
    const bool quiet = call.block.quiet || !call.block.text.isEmpty();
    const QString path = call.block.text.isEmpty() ? SelectProjectFileToSave(text::TargetProject)
                                                   : call.block.text.section(u'\n', 0, 0).trimmed();
    call.block.text.clear();
    if (!path.isEmpty() && DownloadThroughService(call, {.projectPath = path, .range = {}}))
        return DEV_STATUS_CONTINUE;
    if (path.isEmpty() || !CheckImportTarget({}, path, quiet ? ImportOptions{IMPORT_QUIET} : ImportOptions()))
        return DEV_STATUS_CANCELLED;
    const DeviceStatus status = Download(call, path, quiet);
    if (status != DEV_STATUS_CONTINUE && status != DEV_STATUS_CANCELLED && !quiet)
        ServiceMessage(text::OperationFailed);
    return status;
}
