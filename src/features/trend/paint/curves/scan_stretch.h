#pragma once

#include "engine/project/recording/reading/recorded_data_reader.h"
#include "features/trend/paint/curves/recorded_alarms.h"
#include "toolkit/paint/chart/trend_curve_painter.h"

/// A stretch of recorded scans as a trend draws them. Of the many that share a pixel column it has the first and the
/// last, and the pixels that the curves cover between them.
struct ScanStretch {
    static constexpr std::int8_t NoAlarm = -1;
    static constexpr std::int8_t NoValue = -2;

    struct Scan {
        double x = 0;
        TimeValue time = 0;
        Flags<BlockFlag> flags;
        int leftOut = 0; ///< scans of its column, between the one before and this one
        int runCount = 0;
    };
    struct Run {
        std::int16_t curve = 0;
        std::int8_t scale = 0;
        std::int8_t level = NoAlarm;
        int top = 0;
        int bottom = 0;
    };

    std::vector<Scan> scans;
    // By scan and curve.
    std::vector<double> values;
    std::vector<std::int8_t> levels; ///< the alarm level, or one of the constants
    std::vector<Run> runs;           ///< of the scans, in their order

    void Clear()
    {
        scans.clear();
        values.clear();
        levels.clear();
        runs.clear();
    }
};

/// What the readers of one file have in common. Nothing in it changes while they work.
struct StretchPlan {
    std::vector<RecordedFile> files;
    std::vector<int> positions; ///< of the curves' channels
    const RecordedAlarms* alarms = nullptr;
    std::function<double(TimeValue)> toAxis;
    std::function<bool(TimeValue last, TimeValue time, Flags<BlockFlag>)> joins;
    bool connects = true;
    bool thins = true;            ///< else every scan is kept
    std::vector<TimeValue> notes; ///< rising; a scan that has one beside it is kept
    double halfInterval = 0;
    std::vector<std::vector<CurveScale>> scales; ///< by curve
    const TrendCurvePainter* painter = nullptr;  ///< for the columns
};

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
    /// The pixels of one style in a column.
    struct Cover {
        std::int8_t level = ScanStretch::NoAlarm;
        std::vector<ScanStretch::Run> runs;
        std::vector<int> dots;
        std::uint32_t number = 0;
        std::vector<std::uint32_t> seen; ///< by pixel: the number of the cover that had a dot there last
    };

    bool ReadScan(std::int64_t number, ScanStretch::Scan& scan);
    void AddRow(ScanStretch& stretch);
    void EndColumn(ScanStretch& stretch);
    bool HasNote(const ScanStretch& stretch) const;
    bool CoverCurve(ScanStretch& stretch, std::size_t curve, std::size_t scale);
    Cover* Touch(std::int8_t level);
    bool CoverLine(std::int8_t level, int from, int to);
    bool CoverDot(std::int8_t level, int y);
    void TakeCovers(ScanStretch& stretch, std::size_t curve, std::size_t scale);

    CProject& m_project;
    const StretchPlan& m_plan;
    ScanDecoder m_decoder;
    BlockReader m_blocks;
    std::size_t m_file = 0;
    Column m_column;
    // By curve, of the column.
    std::vector<double> m_lowest;
    std::vector<double> m_highest;
    std::vector<std::uint8_t> m_mixed; ///< has more than one level

    // Of one curve in one chart.
    std::array<Cover, 2> m_covers;
    int m_coverCount = 0;
    int m_lastCover = 0;
    std::uint32_t m_coverNumber = 0;
};
