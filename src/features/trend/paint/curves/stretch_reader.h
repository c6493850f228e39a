#pragma once

#include "features/trend/paint/curves/scan_stretch.h"
#include "features/trend/paint/curves/xy_cover.h"

/// Reads, checks, decodes and thins recorded blocks. What depends on the blocks before, it takes from the plan's chain
/// when its turn has come. Make it where the project's settings may be read; then one thread at a time.
class StretchReader {
public:
    /// Calls the work once that of all stretches before was called.
    using InTurn = std::function<void(const std::function<void()>&)>;

    StretchReader(CProject& project, const StretchPlan& plan);

    void Read(BlockSpan blocks, ScanStretch& stretch, const InTurn& inTurn);

private:
    /// The scans that share a pixel column, the last of the stretch.
    struct Column {
        std::size_t first = 0;
        int x = 0;
    };
    struct Run {
        int top = 0;
        int bottom = 0;
    };
    /// The pixels of one style in a column.
    struct Cover {
        std::int8_t level = ScanStretch::NoAlarm;
        std::vector<Run> runs;
        std::vector<int> dots;
        std::uint32_t number = 0;
        std::vector<std::uint32_t> seen; ///< by pixel: the number of the cover that had a dot there last
    };

    void TakeFromChain(BlockSpan blocks, const InTurn& inTurn);
    void CarryValues(BlockSpan blocks, const InTurn& inTurn);
    void ComputeOrdered(BlockSpan blocks);
    void RecallScanBefore(BlockSpan blocks);

    void ReadColumns(BlockSpan blocks, ScanStretch& stretch);
    void ReadXY(BlockSpan blocks, ScanStretch& stretch);
    const RecordedFile& OpenFileOf(std::int64_t number);
    BlockBytes FetchBlock(std::int64_t number);
    bool ReadScan(std::int64_t number, ScanStretch::Scan& scan);
    std::size_t RowOf(std::int64_t number) const;
    void CompleteValues(std::int64_t number, TimeValue time);
    void BeginAlarms(std::int64_t number, TimeValue time);
    std::int8_t LevelOf(std::size_t curve, const ComputedValue& value);

    void AddRow(ScanStretch& stretch);
    void EndColumn(ScanStretch& stretch);
    bool HidesSymbol(const ScanStretch& stretch) const;
    void CoverCurve(ScanStretch& stretch, std::size_t curve, std::size_t scale);
    void CoverMixed(const ScanStretch& stretch, std::size_t curve, const CurveScale& scale);
    Cover& CoverOf(std::int8_t level);
    void CoverLine(std::int8_t level, int from, int to);
    void CoverDot(std::int8_t level, int y);
    void TakeCovers(ScanStretch& stretch, std::size_t curve, std::size_t scale);

    CProject& m_project;
    const StretchPlan& m_plan;
    ScanDecoder m_decoder;
    BlockReader m_blocks;
    std::optional<RecordedAlarms> m_alarms;
    std::size_t m_file = 0;
    bool m_hasAltered = false;
    bool m_afterAltered = false; ///< since the last scan
    XYCover m_xy;
    Column m_column;
    // By curve.
    std::vector<std::int8_t> m_levels;
    std::vector<double> m_lowest; ///< of the column
    std::vector<double> m_highest;
    std::vector<std::uint8_t> m_mixed; ///< has more than one level

    // Of the whole stretch, from the chain. The first row is the scan before it.
    std::int64_t m_firstBlock = 0;
    std::vector<std::uint8_t> m_valid;      ///< by block; empty while they are not checked
    std::vector<ComputedValue> m_ordered;   ///< by block and `ScanDecoder::OrderedChannels`
    std::vector<TimeValue> m_sectionStarts; ///< by block; only for limits that follow a curve

    // Of one curve in one chart.
    std::array<Cover, AlarmLevelCount + 1> m_covers;
    std::size_t m_coverCount = 0;
    std::uint32_t m_coverNumber = 0;
};
