#pragma once

#include "features/trend/paint/curves/scan_stretch.h"
#include "features/trend/paint/curves/xy_cover.h"

/// Reads, checks, decodes and thins the blocks of fixed files whose channels have no formulas. Make it where the
/// project's settings may be read; then one thread at a time.
class StretchReader {
public:
    StretchReader(CProject& project, const StretchPlan& plan);

    void Read(BlockSpan blocks, ScanStretch& stretch);

private:
    /// The scans that share a pixel column, the last of the stretch.
    struct Column {
        std::size_t first = 0;
        int x = 0;
        bool isComplete = true; ///< every curve has a value that can be drawn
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

    void ReadColumns(BlockSpan blocks, ScanStretch& stretch);
    void ReadXY(BlockSpan blocks, ScanStretch& stretch);
    bool ReadScan(std::int64_t number, ScanStretch::Scan& scan);
    void AddRow(ScanStretch& stretch);
    void EndColumn(ScanStretch& stretch);
    void CoverCurve(ScanStretch& stretch, std::size_t curve, std::size_t scale);
    Cover& CoverOf(std::int8_t level);
    void CoverLine(std::int8_t level, int from, int to);
    void CoverDot(std::int8_t level, int y);
    void TakeCovers(ScanStretch& stretch, std::size_t curve, std::size_t scale);

    CProject& m_project;
    const StretchPlan& m_plan;
    ScanDecoder m_decoder;
    BlockReader m_blocks;
    std::size_t m_file = 0;
    bool m_hasAltered = false;
    bool m_afterAltered = false; ///< since the last scan
    XYCover m_xy;
    Column m_column;
    // By curve, of the column.
    std::vector<double> m_lowest;
    std::vector<double> m_highest;
    std::vector<std::uint8_t> m_mixed; ///< has more than one level

    // Of one curve in one chart.
    std::array<Cover, AlarmLevelCount + 1> m_covers;
    std::size_t m_coverCount = 0;
    std::uint32_t m_coverNumber = 0;
};
