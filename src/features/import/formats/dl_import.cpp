// The recordings of the DL oscilloscopes: trace after trace in a waveform file, interleaved in a display-memory file.

#include "common/files/file_content.h"
#include "common/files/paths.h"
#include "common/files/texts.h"
#include "common/time/time_text.h"
#include "engine/devices/table/device_types.h"
#include "engine/project/import/texts.h"
#include "engine/project/model/project.h"
#include "features/import/formats/device_formats.h"
#include "features/import/formats/dl_header.h"
#include "features/import/shared/recorder_project.h"
#include "features/import/shared/source_file.h"
#include "features/import/texts.h"

namespace {

constexpr std::int64_t LargestHeaderFile = 4 << 20;
constexpr std::int64_t ReadSizeOfAllTraces = 4 << 20;
/// A trace may start as late as the file has bytes, or this late in a small file.
constexpr std::int64_t PlausiblePhaseShift = 100'000;

constexpr int SlotCount = 8;
constexpr int SlotRecordSize = 128;
constexpr int SamplesPerSlot = 2;
constexpr int IdleSlotSize = 4;

DlHeader ReadHeader(const ImportJob& job)
{
    QString path = ReplaceFileExtension(job.source, ".hdr");
    if (!FileExists(path)) {
        if (job.IsQuiet() || AskQuestion(text::NoHeaderFile) != REQ_CONFIRMED)
            throw ImportRefusal{};
        path = ChooseFile({.title = text::LoadHeaderFile,
                           .startFolder = GetFileDirectory(job.source),
                           .description = "*.hdr",
                           .pattern = "*.hdr"});
        if (path.isEmpty())
            throw ImportRefusal{};
    }
    ExpectInFile(GetFileSize64(path) <= LargestHeaderFile, "the header file is too large to be one");
    return ParseDlHeader(ReadFileToBuffer(path));
}

ScanChannelInfo DecodeSample(const DlTrace& trace, const char* sample, bool bigEndian)
{
    constexpr int ByteBits = 8;
    std::uint32_t word = 0;
    for (int byte = 0; byte < trace.width; ++byte)
        word = word << ByteBits | static_cast<std::uint8_t>(sample[bigEndian ? byte : trace.width - 1 - byte]);

    using enum DlTrace::Kind;
    const int spareBits = ByteBits * (int{sizeof word} - trace.width);
    const bool hasSign = trace.kind == Signed || (trace.kind == LogicWord && trace.width % 2 == 0);
    const float raw = trace.kind == Float ? std::bit_cast<float>(word)
                      : hasSign ? static_cast<float>(static_cast<std::int32_t>(word << spareBits) >> spareBits)
                                : static_cast<float>(word);
    return MakeCell(raw * trace.resolution + trace.offset);
}

/// Where the two samples of each trace lie in a record of a display-memory file.
struct SlotLayout {
    std::vector<int> offsets;
    int recordLength = 0;
};

/// The memory is divided among 1, 2, 4 or 8 slots, so idle ones may take room too.
SlotLayout LayOutSlots(const std::vector<bool>& isOn, const std::vector<DlTrace>& traces)
{
    const auto used = static_cast<unsigned>(std::ranges::count(isOn, true));
    ExpectInFile(used > 0 && used <= traces.size(), "the slots do not fit the traces");
    const bool fillsPairs = !std::has_single_bit(used);
    SlotLayout layout;
    for (std::size_t slot = 0; slot < isOn.size(); ++slot) {
        if (isOn[slot]) {
            const int width = traces[layout.offsets.size()].width;
            layout.offsets.push_back(std::exchange(layout.recordLength, layout.recordLength + SamplesPerSlot * width));
        } else if (fillsPairs && (used > SlotCount / 2 || isOn[slot ^ 1])) {
            layout.recordLength += IdleSlotSize;
        }
    }
    return layout;
}

class DlImport {
public:
    explicit DlImport(const ImportJob& job)
        : m_job(job), m_header(ReadHeader(job)), m_file(job.source),
          m_target(job, {.type = DeviceType::DL, .display = ImportDisplayType::Waveform})
    {
    }

    ImportResult Run()
    {
        const TimeValue start = RequireTime(m_header.start);
        ProjectSettings& settings = m_target.Settings();
        settings.description.comments[0] = FormatDateTime(start);
        settings.description.comments[1] = m_header.model;
        settings.format.blockCrc = false;
        m_start = m_target.ChooseTimeBase(start, m_header.interval);

        const std::int64_t scans = m_job.SourceContains(".WVF") ? ReadWaveforms() : ReadDisplayMemory();
        m_target.CreateChannels();
        AddBitChannels();
        return m_job.IsHeaderOnly() ? m_target.FinishWithTimes({m_start, TimeOfScan(scans - 1)}) : m_target.Finish();
    }

private:
    TimeValue TimeOfScan(std::int64_t scan) const { return m_start + static_cast<double>(scan) * m_header.interval; }
    bool AddScan(std::int64_t scan) { return m_target.AddScan(TimeOfScan(scan), static_cast<double>(scan + 1)); }

    /// False when the scans are not wanted.
    bool Begin(std::int64_t scans)
    {
        ImportChannels channels;
        for (const DlTrace& trace : m_header.traces)
            channels.push_back(trace.channel);
        m_target.Begin(channels, static_cast<double>(scans));
        return !m_job.IsHeaderOnly();
    }

    /// Follows all traces side by side, each through a buffer of its own. Returns the number of scans.
    std::int64_t ReadWaveforms()
    {
        const std::vector<DlTrace>& traces = m_header.traces;
        std::vector<RecordStream> streams;
        std::int64_t scans = 0;
        for (std::int64_t offset = 0; const DlTrace& trace : traces) {
            ExpectInFile(trace.phaseShift >= 0 && trace.phaseShift <= std::max(m_file.Size(), PlausiblePhaseShift),
                         "impossible phase shift");
            streams.emplace_back(m_file, offset, trace.width, trace.sampleCount,
                                 ReadSizeOfAllTraces / std::ssize(traces));
            offset += trace.sampleCount * trace.width;
            if (streams.back().Count() > 0)
                scans = std::max(scans, trace.phaseShift + streams.back().Count());
        }
        if (!Begin(scans))
            return scans;

        const std::span<ScanChannelInfo> cells = m_target.Cells();
        for (std::int64_t scan = 0; scan < scans; ++scan) {
            for (std::size_t index = 0; index < traces.size(); ++index) {
                const char* const sample = scan >= traces[index].phaseShift ? streams[index].Next() : nullptr;
                cells[index] = sample ? DecodeSample(traces[index], sample, m_header.bigEndian) : EmptyCell;
            }
            if (!AddScan(scan))
                break;
        }
        return scans;
    }

    std::vector<bool> ReadSlotStates() const
    {
        if (!m_header.slotTableOffset)
            return std::vector<bool>(m_header.traces.size(), true);
        const FileBlock table = m_file.Block(*m_header.slotTableOffset, SlotCount * SlotRecordSize);
        std::vector<bool> isOn;
        for (int slot = 0; slot < SlotCount; ++slot)
            isOn.push_back(table[NumberAt<std::uint8_t>{slot * SlotRecordSize}] != 0);
        return isOn;
    }

    /// A record holds two scans. Returns their number.
    std::int64_t ReadDisplayMemory()
    {
        std::vector<DlTrace>& traces = m_header.traces;
        const SlotLayout layout = LayOutSlots(ReadSlotStates(), traces);
        traces.resize(layout.offsets.size());
        RecordStream records(m_file, 0, layout.recordLength, (traces.front().sampleCount + 1) / SamplesPerSlot);
        const std::int64_t scans = records.Count() * SamplesPerSlot;
        if (!Begin(scans))
            return scans;

        const char* record = nullptr;
        for (std::int64_t scan = 0; scan < scans; ++scan) {
            const std::int64_t half = scan % SamplesPerSlot;
            if (half == 0)
                record = records.Next();
            for (std::size_t index = 0; index < traces.size(); ++index) {
                const char* const sample = record + layout.offsets[index] + half * traces[index].width;
                m_target.Cells()[index] = DecodeSample(traces[index], sample, m_header.bigEndian);
            }
            if (!AddScan(scan))
                break;
        }
        return scans;
    }

    void AddBitChannels()
    {
        std::vector<int> logicTraces;
        for (int index = 0; index < std::ssize(m_header.traces); ++index) {
            if (m_header.traces[index].isLogic)
                logicTraces.push_back(index);
        }
        CreateDigitalBitChannels(m_target.Project(), logicTraces);
    }

    const ImportJob& m_job;
    DlHeader m_header;
    const SourceFile m_file;
    RecorderProject m_target;
    TimeValue m_start = 0;
};

} // namespace

ImportResult ImportDL(const QString& source, const QString& target, ImportOptions options)
{
    return RunImporter({{"ImportDL", text::ImportError, text::CannotWriteFile}, source, target, options},
                       [](const ImportJob& job) { return DlImport(job).Run(); });
}
