#include "engine/project/recording/reading/recorded_data_reader.h"
#include "engine/project/recording/format/data_file_edit.h"

#include "common/busy.h"
#include "common/files/files.h"
#include "common/numbers/numeric.h"
#include "engine/project/dataops/autofiles/auto_file_list.h"
#include "engine/project/file/file_names.h"
#include "engine/project/math/math_preparation.h"
#include "engine/project/math/prepared_formulas.h"
#include "engine/project/model/project_locks.h"
#include "engine/project/model/state/auto_file_state.h"
#include "engine/project/recording/autofiles/auto_file_scan.h"
#include "engine/project/recording/format/block_search.h"
#include "engine/project/recording/format/data_file_index.h"
#include "engine/project/recording/reading/checkpoints.h"
#include "engine/project/recording/reading/clock_set_back.h"
#include "engine/project/recording/reading/consumption.h"
#include "engine/project/recording/reading/data_file_state.h"
#include "engine/project/recording/reading/recorded_step.h"
#include "engine/project/scan/time_base.h"

#include <algorithm>
#include <cmath>
#include <numeric>

namespace {

constexpr std::int64_t BlocksWorthWaitCursor = 1000;
constexpr std::int64_t BlocksPerClockCheck = 64;
/// The measurement takes a longer step ahead for a clock that was set.
constexpr double LongestDelaySeconds = 600;

RecordedFile ExamineFile(const CProject& project, const QString& path)
{
    const DataFileTimes times = GetDataFileTimes(project, path);
    return {.path = path, .range = times.range, .blockCount = times.blockCount};
}

/// Puts the parts of an older file that was continued before and behind the files that were recorded meanwhile.
void SplitContinuedFiles(const CProject& project, std::vector<RecordedFile>& files)
{
    for (std::size_t index = 0; index + 1 < files.size(); ++index) {
        RecordedFile& file = files[index];
        const TimeValue other = files[index + 1].range.first;
        BlockReader blocks;
        if (other >= file.range.last || !blocks.Open(GetBlockFormat(project, file.path), file.path))
            continue;
        const std::int64_t next = blocks.FindTime(other);
        const std::int64_t end = std::min(file.blocksBefore + file.blockCount, blocks.Count());
        if (next <= file.blocksBefore || next >= end)
            continue;
        // Without a new start, the clock was set back.
        const BlockBytes block = blocks.ValidBlock(next);
        const BlockBytes last = blocks.ValidBlock(next - 1);
        const IndexType indexType = blocks.Format().indexType;
        const BlockTime start = block.empty() ? BlockTime() : DecodeBlockTime(indexType, block);
        if (start.time <= other || !start.flags.Has(BlockFlag::SectionStart))
            continue;
        RecordedFile rest = file;
        rest.range.first = start.time;
        rest.blocksBefore = next;
        rest.blockCount -= next - file.blocksBefore;
        file.range.last = last.empty() ? other : DecodeBlockTime(indexType, last).time;
        file.blockCount -= rest.blockCount;
        files.insert(std::ranges::upper_bound(files, rest.range.first, {},
                                              [](const RecordedFile& other) { return other.range.first; }),
                     std::move(rest));
    }
}

bool Overlaps(TimeRange a, TimeRange b, double margin)
{
    return a.first - margin <= b.last && a.last + margin >= b.first;
}

/// Leaves those out that lie beside the range, so that nobody asks for each of thousands of files. Each may have grown
/// since it was listed, up to where the next begins, and others lie between the parts of one that was continued.
void DropFilesBeside(const CProject& project, std::vector<AFInfo>& list, TimeRange range)
{
    std::ranges::stable_sort(list, {}, &AFInfo::firstTime);
    const auto isBehind = [](const AFInfo& a, const AFInfo& b) { return b.firstTime <= a.lastTime; };
    const auto newest = std::find_if(list.rbegin(), list.rend(), [](const AFInfo& file) { return file.scanCount > 0; });
    if (newest == list.rend() || std::ranges::adjacent_find(list, isBehind) != list.end())
        return;
    const QString last = newest->path;
    const QString online = project.files.onlineDataFile;
    std::vector<TimeValue> starts;
    std::ranges::transform(list, std::back_inserter(starts), &AFInfo::firstTime);
    std::erase_if(list, [&](const AFInfo& file) {
        const TimeRange times{file.firstTime, file.lastTime};
        const auto next = std::ranges::upper_bound(starts, file.firstTime);
        const TimeRange longest{file.firstTime, next == starts.end() ? file.lastTime : *next};
        return file.scanCount > 0 && file.path != last && file.path.compare(online, Qt::CaseInsensitive) != 0 &&
               !Overlaps(longest, range, FurthestSetBack(project, times, file.scanCount));
    });
}

/// In time order. The list lags behind a file that is being written, so its size has the last word.
std::vector<RecordedFile> ListAutoFiles(CProject& project, const QStringList& names, std::optional<TimeRange> range)
{
    std::vector<AFInfo> list = CopyAutoFileList(project);
    if (list.empty() && ScanAutoFiles(project) > 0)
        list = CopyAutoFileList(project);
    if (range)
        DropFilesBeside(project, list, *range);
    const QString online = project.files.onlineDataFile;
    if (project.IsMeasuring() &&
        std::ranges::none_of(list, [&](const AFInfo& file) { return IsSamePath(file.path, online); }))
        list.push_back({.name = project.autoFiles.onlineName, .path = online});
    std::vector<RecordedFile> files;
    for (const AFInfo& entry : list) {
        if (!names.isEmpty() && !names.contains(entry.name, Qt::CaseInsensitive))
            continue;
        if (entry.scanCount > 0 && entry.fileSize == GetFileSize64(entry.path))
            files.push_back({entry.path, {entry.firstTime, entry.lastTime}, 0, entry.scanCount});
        else if (RecordedFile file = ExamineFile(project, entry.path); file.blockCount > 0)
            files.push_back(std::move(file));
    }
    std::ranges::stable_sort(files, {}, [](const RecordedFile& file) { return file.range.first; });
    SplitContinuedFiles(project, files);
    return files;
}

void KeepFilesOfRange(const CProject& project, std::vector<RecordedFile>& files, TimeRange range, bool oneMore)
{
    const auto mayHoldMore = [&](const RecordedFile& file) {
        return Overlaps(file.range, range, FurthestSetBack(project, file.range, file.blockCount)) &&
               Overlaps(WidenBySetBacks(project, file.path, file.range), range, 0);
    };
    std::vector<RecordedFile> kept;
    for (RecordedFile& file : files) {
        if (Overlaps(file.range, range, 0) || mayHoldMore(file) ||
            (file.range.first > range.last && std::exchange(oneMore, false)))
            kept.push_back(std::move(file));
    }
    files = std::move(kept);
}

bool UsesAlarmStates(const MathStateSet& math)
{
    const auto asks = [](const PreparedFormula& formula) {
        return std::ranges::count(formula.operands, OperandKind::AlarmState, &FormulaOperand::kind) > 0;
    };
    return math.formulas && (std::ranges::any_of(math.formulas->channels, asks) ||
                             std::ranges::any_of(math.formulas->functions, [&asks](const auto& function) {
                                 return function && asks(function->formula);
                             }));
}

} // namespace

RecordedDataReader::RecordedDataReader(CProject& project, const ReadOptions& options)
    : m_project(project), m_use(project), m_options(options), m_decoder(project, options.channels, options.evaluate),
      m_values(m_decoder.Values()), m_startTolerance(MeasurementStartTolerance(project))
{
    FindFormulaNeeds();
    ListFiles();
}

RecordedDataReader::~RecordedDataReader() = default;

void RecordedDataReader::ListFiles()
{
    FollowBatchFile(m_project);
    m_files.clear();
    std::optional<TimeRange> range = m_options.range;
    if (range)
        range->first = LimitToTotalizerStart(m_decoder.Math().totalizers, range->first);
    if (m_options.file.isEmpty() && m_project.settings.autoFile.IsOn())
        m_files = ListAutoFiles(m_project, m_options.fileNames, m_options.oneFileMore ? std::nullopt : range);
    if (!m_files.empty() && range) {
        KeepFilesOfRange(m_project, m_files, *range, m_options.oneFileMore);
    } else if (m_files.empty() && (m_options.fileNames.isEmpty() || !m_project.settings.autoFile.IsOn())) {
        const QString path = m_options.file.isEmpty() ? m_project.files.dataFile.Get() : m_options.file;
        if (RecordedFile file = ExamineFile(m_project, path); file.blockCount > 0)
            m_files.push_back(std::move(file));
    }
    for (std::size_t index = 1; index < m_files.size(); ++index)
        m_files[index].firstBlock = m_files[index - 1].firstBlock + m_files[index - 1].blockCount;

    const std::scoped_lock lock(DataFileLock());
    m_measurementStarts =
        UsesMeasurementStarts(m_project) ? m_project.settings.measurementStarts.times : std::vector<TimeValue>();
}

std::int64_t RecordedDataReader::BlockCount() const
{
    return m_files.empty() ? 0 : m_files.back().firstBlock + m_files.back().blockCount;
}

TimeRange RecordedDataReader::Range() const
{
    return m_files.empty() ? TimeRange() : TimeRange{m_files.front().range.first, m_files.back().range.last};
}

void RecordedDataReader::Refresh()
{
    if (m_sought)
        SeekBlock(*m_sought);
    const RecordedFile before = m_fileIndex >= 0 ? CurrentFile() : RecordedFile();
    ListFiles();
    m_probe.Close();
    m_segmentsFile = -1;
    m_block = {};
    if (m_fileIndex < 0)
        return;

    // Old files may have been deleted, which renumbers the blocks.
    const auto current = std::ranges::find_if(m_files, [&before](const RecordedFile& file) {
        return file.path == before.path && file.range.first == before.range.first;
    });
    if (current != m_files.end()) {
        m_next = std::max<std::int64_t>(m_next + current->firstBlock - before.firstBlock, 0);
        m_section.firstBlock += current->firstBlock - before.firstBlock;
        m_fileIndex = static_cast<int>(current - m_files.begin());
        // By name again, for a rebuilt index is another file.
        m_blocks.Open(GetBlockFormat(m_project, before.path), before.path);
        return;
    }
    m_fileIndex = -1;
    m_prepared = m_atScan = false;
    m_next = FindTime(std::nextafter(m_time, HUGE_VAL));
}

int RecordedDataReader::FileOfBlock(std::int64_t number) const
{
    return static_cast<int>(std::ranges::upper_bound(m_files, number, {}, &RecordedFile::firstBlock) -
                            m_files.begin()) -
           1;
}

BlockReader& RecordedDataReader::Probe(const RecordedFile& file)
{
    if (!m_probe.IsOpen() || m_probe.Path() != file.path)
        m_probe.Open(GetBlockFormat(m_project, file.path), file.path);
    return m_probe;
}

std::optional<TimeValue> RecordedDataReader::TimeOfBlock(std::int64_t number)
{
    const RecordedFile& file = m_files[FileOfBlock(number)];
    const BlockBytes block = Probe(file).ValidBlock(number - file.Origin());
    return block.empty() ? std::nullopt : std::optional(DecodeBlockTime(m_probe.Format().indexType, block).time);
}

std::int64_t RecordedDataReader::FindTime(TimeValue time)
{
    for (const RecordedFile& file : m_files) {
        if (time <= file.range.first)
            return file.firstBlock;
        if (file.range.last < file.range.first) {
            const BlockSpan part{file.blocksBefore, file.blocksBefore + file.blockCount};
            if (const BlockSpans later = Probe(file).FindSpans(time, HUGE_VAL, part); !later.empty())
                return file.Origin() + later.front().first;
            continue;
        }
        // A file that ends in the second pass through an hour holds later times than its last.
        if (file.range.last + RepeatedSeconds < time)
            continue;
        if (const std::int64_t number = FindFirstPass(Probe(file), time);
            number < std::min(m_probe.Count(), file.blocksBefore + file.blockCount))
            return file.Origin() + std::max(number, file.blocksBefore);
    }
    return BlockCount();
}

BlockSpans RecordedDataReader::FindSpans(TimeRange range)
{
    BlockSpans spans;
    for (const RecordedFile& file : m_files) {
        const double margin = FurthestSetBack(m_project, file.range, file.blockCount);
        const TimeRange searched{range.first - margin, range.last + margin};
        if (file.range.last < searched.first || file.range.first > searched.last)
            continue;
        BlockReader& blocks = Probe(file);
        const BlockSpan within{std::max(blocks.FindTime(searched.first), file.blocksBefore),
                               std::min(blocks.FindTime(searched.last), file.blocksBefore + file.blockCount)};
        for (const BlockSpan span : blocks.FindSpans(range.first, std::nextafter(range.last, HUGE_VAL), within))
            spans.push_back({file.Origin() + span.first, file.Origin() + span.end});
    }
    return spans;
}

bool RecordedDataReader::SeekBlock(std::int64_t number)
{
    number = std::clamp<std::int64_t>(number, 0, BlockCount());
    m_prepared &= number == m_next && !m_sought;
    m_next = number;
    m_sought.reset();
    m_atScan = false;
    return m_next < BlockCount();
}

bool RecordedDataReader::OpenFile(int index)
{
    if (index != m_fileIndex || !m_blocks.IsOpen()) {
        m_fileIndex = index;
        m_blocks.Open(GetBlockFormat(m_project, CurrentFile().path), CurrentFile().path);
    }
    return m_blocks.IsOpen();
}

void RecordedDataReader::MoveTo(std::int64_t number)
{
    OpenFile(FileOfBlock(number));
    m_next = number;
    m_untouched = m_decoded = false;
    m_decoder.ForgetValues();
    m_newFile = true;
    for (std::int64_t earlier = number - CurrentFile().Origin() - 1; earlier >= 0 && m_blocks.IsOpen(); --earlier) {
        const BlockBytes block = m_blocks.ValidBlock(earlier);
        if (block.empty())
            continue;
        if (std::exchange(m_newFile, false)) {
            const TimeValue passed = DecodeBlockTime(Format().indexType, block).time + m_startTolerance;
            m_nextStart = std::ranges::upper_bound(m_measurementStarts, passed) - m_measurementStarts.begin();
        }
        if (!Format().changedValues || m_decoder.DecodeMissing(Format(), block))
            break;
    }
    if (m_newFile)
        m_nextStart = 0;
}

bool RecordedDataReader::NextBlock()
{
    if (!m_prepared || m_sought)
        FinishReplay();
    return FetchBlock();
}

bool RecordedDataReader::FetchBlock()
{
    // Formulas that have missed a scan must not hand their state to other readers.
    if (m_untouched || (m_decoded && !m_evaluated))
        m_checkpointSpacing = 0;
    m_untouched = m_decoded = m_evaluated = false;
    for (;;) {
        if (m_next >= BlockCount())
            return false;
        const std::int64_t fileEnd = CurrentFile().firstBlock + CurrentFile().blockCount;
        if (m_next >= fileEnd) {
            MoveTo(m_next);
        } else if (!m_blocks.IsOpen()) {
            ++m_skippedFiles;
            m_next = fileEnd;
        } else {
            break;
        }
    }
    m_block = m_blocks.Block(m_next++ - CurrentFile().Origin());
    m_atScan = m_untouched = true;
    return true;
}

bool RecordedDataReader::DecodeBlock(bool isChecked)
{
    if (m_decoded)
        return true;
    m_untouched = false;
    const BlockFormat& format = Format();
    if (m_block.empty() || (!isChecked && IsCrcChecked(format) && !HasValidCrc(m_block)))
        return false;
    const BlockTime stamp = DecodeBlockTime(format.indexType, m_block);
    if (!IsPlausibleBlockTime(format, stamp.time))
        return false;
    m_time = stamp.time;
    m_flags = stamp.flags;
    NoteSectionStart();
    m_decoder.Decode(format, m_block);
    m_decoded = true;
    return true;
}

void RecordedDataReader::NoteSectionStart()
{
    std::optional<TimeValue> start;
    while (m_nextStart < m_measurementStarts.size() && m_measurementStarts[m_nextStart] <= m_time + m_startTolerance)
        start = m_measurementStarts[m_nextStart++];
    m_startsSection = m_newFile || start || m_flags.Has(BlockFlag::SectionStart);
    if (!m_startsSection)
        return;
    // What was in alarm in the scan before still is when only the file has changed.
    std::vector<int> alarmLevels;
    if (m_newFile && !start && !m_flags.Has(BlockFlag::SectionStart)) {
        std::ranges::transform(m_decoder.Channels(), std::back_inserter(alarmLevels),
                               [](const RecordedChannel& channel) { return channel.recorded.decoded.AlarmLevel(); });
    }
    m_section = {BlockNumber(), m_newFile ? FindMeasurementStart(m_project, m_time) : start.value_or(m_time)};
    m_newFile = false;
    m_decoder.RestartMath(m_section.start, false);
    for (std::size_t position = 0; position < alarmLevels.size(); ++position)
        m_decoder.Channels()[position].recorded.decoded.SetAlarmLevel(alarmLevels[position]);
}

TimeValue RecordedDataReader::SectionStart()
{
    if (m_section.start == 0)
        m_section = SectionOf(BlockNumber());
    return m_section.start;
}

double RecordedDataReader::Step()
{
    const auto stampOf = [this](std::int64_t number) {
        const bool inFile =
            number >= CurrentFile().firstBlock && number < CurrentFile().firstBlock + CurrentFile().blockCount;
        const BlockBytes block =
            inFile ? Probe(CurrentFile()).ValidBlock(number - CurrentFile().Origin()) : BlockBytes();
        return block.empty() ? std::nullopt : std::optional(DecodeBlockTime(Format().indexType, block));
    };
    const ProjectSettings& settings = m_project.settings;
    const auto firstDistance = [&]() -> std::optional<double> {
        if (settings.reduction.type != ReductionType::Controlled)
            return std::nullopt;
        const bool isLate =
            m_section.start < m_time && std::ranges::binary_search(m_measurementStarts, m_section.start);
        if (isLate || m_flags.Has(BlockFlag::SectionStart))
            return m_time - m_section.start + settings.interval.seconds;
        // An automatic file goes on with the measurement.
        const auto earlier = BlockNumber() > 0 ? TimeOfBlock(BlockNumber() - 1) : std::nullopt;
        return earlier && *earlier < m_time ? std::optional(m_time - *earlier) : std::nullopt;
    };
    const auto distance = [&](int offset) -> std::optional<double> {
        if (offset == 0 && m_startsSection)
            return firstDistance();
        const auto earlier = stampOf(BlockNumber() + offset - 1);
        const auto later = offset == 0 ? BlockTime{m_time, m_flags} : stampOf(BlockNumber() + offset);
        if (!earlier || !later || later->time <= earlier->time ||
            later->flags.HasAny({BlockFlag::SectionStart, BlockFlag::PauseEnd}))
            return std::nullopt;
        return later->time - earlier->time;
    };
    return FindRecordedStep(settings, std::cref(distance));
}

/// Running means and timers have gone on in the measurement.
void RecordedDataReader::FollowClockJump()
{
    const bool goesOn = std::exchange(m_evaluatedBlock, BlockNumber()) + 1 == BlockNumber() && !m_startsSection &&
                        !m_flags.Has(BlockFlag::PauseEnd);
    const double step = m_time - std::exchange(m_evaluatedTime, m_time);
    if (!m_hasEveryScan || !goesOn || (step >= 0 && step < LongestDelaySeconds))
        return;
    // The interval may have been another one when this was recorded.
    const double interval = Step();
    if (step < 0 || step - interval >= LongestDelaySeconds)
        ShiftMathTimes(m_decoder.Math(), step - interval);
}

void RecordedDataReader::Evaluate()
{
    if (!m_decoded || std::exchange(m_evaluated, true) || !m_decoder.Evaluates())
        return;
    FollowClockJump();
    if (m_flags.Has(BlockFlag::PauseEnd))
        ResumeControllers(m_decoder.Math());
    m_decoder.Evaluate(m_time, m_section.start, static_cast<int>(m_next - m_section.firstBlock),
                       m_needsSteps ? Step() : 0);
    StoreCheckpointWhenDue();
}

bool RecordedDataReader::Next()
{
    while (NextBlock()) {
        if (DecodeBlock()) {
            Evaluate();
            return true;
        }
        ++m_skippedBlocks;
    }
    return false;
}

bool RecordedDataReader::Previous()
{
    return SeekPrevious() && Next();
}

bool RecordedDataReader::SeekPrevious()
{
    const std::int64_t current = std::min(m_sought.value_or(m_atScan ? m_next - 1 : m_next), BlockCount());
    for (std::int64_t number = current - 1; number >= 0; --number) {
        const auto time = TimeOfBlock(number);
        if (time && IsPlausibleBlockTime(Format(), *time))
            return SeekBlock(number);
    }
    return false;
}

std::optional<TimeValue> RecordedDataReader::UpcomingTime()
{
    std::optional<TimeValue> time;
    for (std::int64_t block = m_sought.value_or(m_next); !time && block < BlockCount(); ++block)
        time = TimeOfBlock(block);
    return time;
}

std::int64_t RecordedDataReader::BlockPosition()
{
    return m_fileIndex < 0 ? -1 : m_blocks.Position(BlockNumber() - CurrentFile().Origin());
}

void RecordedDataReader::FindFormulaNeeds()
{
    if (m_decoder.OrderedChannels().empty())
        return;
    const MathStateSet& math = m_decoder.Math();
    const auto needsWholeRun = [](const Channel& c) { return c.prepared.evaluationClass == EvaluationClass::WholeRun; };
    const std::scoped_lock lock(DataFileLock());
    const ProjectSettings& settings = m_project.settings;
    m_hasEveryScan = settings.reduction.type == ReductionType::Off && !settings.triggerDevice.IsSet() &&
                     settings.storedOrigin != ProjectOrigin::FileImport;
    m_lookBack = m_project.math.historySpan + m_project.settings.interval.seconds;
    m_needsSteps = !math.lethalities.empty() || !math.timesAbove.empty() ||
                   (!math.totalizers.empty() && m_project.settings.reduction.intervalSaving);
    // The intervals of IN and ID count from the start, and N may refer to its own channel.
    m_needsWholeSection = std::ranges::any_of(m_project.channels, needsWholeRun) || !math.integrals.empty() ||
                          !math.differences.empty() || !math.controllers.empty() || !math.totalizers.empty() ||
                          m_project.math.usage.Has(FormulaUsage::PreviousValue);
}

RecordedDataReader::Section RecordedDataReader::SectionOf(std::int64_t number)
{
    const int index = FileOfBlock(number);
    const RecordedFile& file = m_files[index];
    const auto firstSection = [&] {
        return Section{file.firstBlock, FindMeasurementStart(m_project, file.range.first)};
    };
    if (number == file.firstBlock)
        return firstSection();
    if (std::exchange(m_segmentsFile, index) != index)
        m_segments = GetSegmentIndex(m_project, file.path, file.blocksBefore + file.blockCount);
    const std::int64_t position = Probe(file).Position(number - file.Origin());
    const auto after = std::ranges::upper_bound(m_segments, position, {}, &IndexInfo::position);
    if (after - m_segments.begin() <= 1)
        return firstSection();
    return {std::max(file.Origin() + m_probe.FindPosition(std::prev(after)->position), file.firstBlock),
            std::prev(after)->time};
}

void RecordedDataReader::RestartMathAt(std::int64_t number)
{
    m_section = SectionOf(number);
    m_evaluatedBlock = -2;
    m_decoder.RestartMath(m_section.start, true);
    if (number > 0 && number == m_files[FileOfBlock(number)].firstBlock && UsesAlarmStates(m_decoder.Math())) {
        MoveTo(number - 1);
        m_decoder.Decode(Format(), m_blocks.ValidBlock(number - 1 - CurrentFile().Origin()));
        for (RecordedChannel& channel : m_decoder.Channels())
            channel.recorded.decoded = m_decoder.Stored()[channel.number - 1].AsSlot();
    }
    MoveTo(number);
}

std::int64_t RecordedDataReader::FindEarlierBlock(std::int64_t number, TimeValue time)
{
    // From the block backwards, since a search of all data may end in another pass through the same hour.
    const auto isEarlier = [&](std::int64_t block) { return TimeOfBlock(block).value_or(time) < time; };
    std::int64_t later = number;
    std::int64_t earlier = number - 1;
    for (std::int64_t step = 2; earlier > 0 && !isEarlier(earlier); step *= 2)
        later = std::exchange(earlier, std::max<std::int64_t>(earlier - step, 0));
    while (later - earlier > 1) {
        const std::int64_t middle = std::midpoint(earlier, later);
        (isEarlier(middle) ? earlier : later) = middle;
    }
    return std::max<std::int64_t>(earlier, 0);
}

void RecordedDataReader::GoBackForMath(std::int64_t number)
{
    const std::optional<TimeValue> time = UpcomingTime();
    m_checkpointSpacing = 0;
    m_checkpoint.reset();
    if (!time)
        return MoveTo(number);
    const std::int64_t windowStart = WindowStart(number, *time);
    if (!m_needsWholeSection)
        return RestartMathAt(std::max(windowStart, SectionOf(number).firstBlock));

    const std::vector<TotalizerInfo>& totalizers = m_decoder.Math().totalizers;
    const bool hasTotalizers = !totalizers.empty();
    const TimeValue periodStart = LimitToTotalizerStart(totalizers, *time);
    const std::int64_t needed = hasTotalizers ? FindEarlierBlock(number, periodStart) : number;
    const Section first = SectionOf(needed);
    m_exactFrom = hasTotalizers ? std::max(periodStart, m_options.range ? m_options.range->first : 0) : 0;
    m_exactFromBlock = hasTotalizers ? needed : 0;
    if (!ResumeAtCheckpoint(first, windowStart))
        RestartMathAt(first.firstBlock);
    if (!hasTotalizers || (m_options.file.isEmpty() && m_options.fileNames.isEmpty()))
        m_checkpointSpacing = ComputeCheckpointSpacing(m_project);
}

bool RecordedDataReader::ResumeAtCheckpoint(const Section& first, std::int64_t lastBlock)
{
    const TimeValue from = first.start;
    const TimeValue to = TimeOfBlock(lastBlock).value_or(0);
    m_decoder.RestartMath(from, true);
    const auto checkpoint = FindScanCheckpoint(m_project, from, to);
    if (!checkpoint || !RestoreScanCheckpoint(*checkpoint, m_decoder.Math(), m_decoder.Channels()))
        return false;
    const std::int64_t number = FindTime(checkpoint->time);
    if (number < first.firstBlock || number > lastBlock || number + 1 >= *m_sought ||
        TimeOfBlock(number) != checkpoint->time ||
        m_probe.Position(number - m_files[FileOfBlock(number)].Origin()) != checkpoint->position)
        return false;
    m_exactFrom = std::max(m_exactFrom, checkpoint->time + m_lookBack);
    if (m_decoder.Math().means.empty() && m_decoder.Math().windows.empty()) {
        m_section = SectionOf(number);
        m_evaluatedBlock = number;
        m_evaluatedTime = checkpoint->time;
        MoveTo(number + 1);
        return true;
    }
    // It does not hold the samples of the windows, and a sum may take their results from the next scan on.
    m_exactFromBlock = std::max(m_exactFromBlock, number);
    RestartMathAt(std::max(WindowStart(number, checkpoint->time), SectionOf(number).firstBlock));
    m_checkpoint = checkpoint;
    m_checkpointBlock = number;
    return true;
}

/// The first block that the windows of a scan need.
std::int64_t RecordedDataReader::WindowStart(std::int64_t number, TimeValue time)
{
    const std::int64_t held = std::max<std::int64_t>(number - m_heldScans, 0);
    const std::int64_t start = FindEarlierBlock(held, TimeOfBlock(held).value_or(time) - m_lookBack);
    // Where the clock was set, only the number of scans tells how long ago they were.
    const double scans = m_hasEveryScan ? m_lookBack / m_project.settings.interval.seconds : 0;
    return std::clamp<std::int64_t>(held - TruncateToInt64(scans) - 1, 0, start);
}

/// A sum of SD that takes every nth scan is held in between, and only its call tells n.
bool RecordedDataReader::WidenLookBack()
{
    const int known = m_heldScans;
    for (const MMDInfo& window : m_decoder.Math().windows)
        m_heldScans = std::max(m_heldScans, window.everyNth - 1);
    return m_heldScans > known;
}

void RecordedDataReader::BeginReplay()
{
    if (m_prepared || m_next >= BlockCount())
        return;
    m_prepared = true;
    if (m_decoder.OrderedChannels().empty()) {
        m_section = {};
        return MoveTo(m_next);
    }
    m_sought = m_next;
    GoBackForMath(m_next);
}

bool RecordedDataReader::Replay(Deadline deadline)
{
    if (!m_sought)
        return true;
    while (m_next < *m_sought && FetchBlock()) {
        if (BlockNumber() >= *m_sought) { // A file could not be opened.
            m_next = BlockNumber();
            m_untouched = false;
            break;
        }
        if (DecodeBlock()) {
            Evaluate();
            if (m_checkpoint && BlockNumber() == m_checkpointBlock) {
                RestoreScanCheckpoint(*m_checkpoint, m_decoder.Math(), m_decoder.Channels());
                m_checkpoint.reset();
            }
            if (WidenLookBack())
                GoBackForMath(*m_sought);
        }
        if (m_next % BlocksPerClockCheck == 0 && m_next < *m_sought && Deadline::clock::now() >= deadline)
            return false;
    }
    m_sought.reset();
    m_atScan = false;
    return true;
}

bool RecordedDataReader::CatchUp(Deadline deadline)
{
    BeginReplay();
    return Replay(deadline);
}

void RecordedDataReader::FinishReplay()
{
    BeginReplay();
    std::optional<WaitCursor> cursor;
    if (m_sought && *m_sought - m_next > BlocksWorthWaitCursor)
        cursor.emplace();
    Replay(Deadline::max());
}

void RecordedDataReader::StoreCheckpointWhenDue()
{
    const auto second = static_cast<std::int64_t>(m_time);
    if (m_checkpointSpacing == 0 || m_time < m_exactFrom || BlockNumber() < m_exactFromBlock ||
        std::exchange(m_checkpointSecond, second) == second)
        return;
    if (static_cast<double>(second % m_checkpointSpacing) < m_project.settings.interval.seconds)
        StoreScanCheckpoint(m_project, m_time, BlockPosition(), m_decoder.Math(), m_decoder.Channels());
}
