#pragma once

#include "engine/project/recording/reading/recorded_data_reader.h"
#include "features/trend/paint/curves/recorded_alarms.h"
#include "toolkit/paint/chart/trend_curve_painter.h"

struct StretchChain;

/// A stretch of recorded scans as a trend draws them. Of the many that share a pixel column, or that an XY display
/// joins, it has the first and the last, and lines that cover what the curves cover between them.
struct ScanStretch {
    static constexpr std::int8_t NoAlarm = -1;
    static constexpr std::int8_t NoValue = -2;

    struct Scan {
        double x = 0;
        TimeValue time = 0;
        Flags<BlockFlag> flags;
        bool afterAltered = false; ///< blocks that fail their check lie before it
        int leftOut = 0;           ///< between the one before and this one
        int layerCount = 0;
    };
    /// What a curve covers in one style and chart.
    struct Layer {
        std::int16_t curve = 0;
        std::int8_t scale = 0;
        std::int8_t level = NoAlarm;
        bool dots = false; ///< the lines stand for rows of them
        int lineCount = 0;
    };

    std::vector<Scan> scans;
    // By scan and curve.
    std::vector<double> values;
    std::vector<std::int8_t> levels;      ///< the alarm level, or one of the constants
    std::vector<Layer> layers;            ///< of the scans, in their order
    std::vector<QLine> lines;             ///< of the layers
    std::optional<RecordedAlarms> alarms; ///< as the last scan has left them
    bool hasAltered = false;
    bool endsAltered = false;

    void Clear()
    {
        scans.clear();
        values.clear();
        levels.clear();
        layers.clear();
        lines.clear();
    }
};

/// What the readers of one file have in common. Only `chain` changes while they work.
struct StretchPlan {
    std::vector<RecordedFile> files;
    std::vector<int> positions;   ///< of the curves' channels
    std::optional<int> xPosition; ///< of an XY display's x channel
    std::vector<int> referenced;  ///< channels that alarm limits refer to
    std::int64_t firstBlock = 0;  ///< of all stretches
    bool hasChangedValues = false;
    const RecordedAlarms* alarms = nullptr;
    std::function<double(TimeValue)> toAxis;
    std::function<bool(TimeValue last, const ScanStretch::Scan& scan)> joins;
    bool connects = true;
    bool thins = true;            ///< else every scan is kept
    std::vector<TimeValue> notes; ///< rising; a scan that has one beside it is kept
    double halfInterval = 0;
    const TrendCurvePainter* painter = nullptr; ///< for the columns
    StretchChain* chain = nullptr;

    // By curve.
    std::vector<std::vector<CurveScale>> scales;
    std::vector<double> lowest; ///< what its axes can show
    std::vector<bool> symbols;
    std::vector<QSize> images; ///< see `TrendCurvePainter::ImageFor`

    /// Some of it comes right only when all scans are read in their order.
    bool NeedsOrder() const;
    /// Beside a scan that comes after `last`, up to the one at `time`.
    bool HasNoteBetween(TimeValue last, TimeValue time) const;
};

/// What each stretch takes over from the one before. They come here in their order.
struct StretchChain {
    /// Computes the channels that need all scans in their order, and stands before the next stretch.
    RecordedDataReader& reader;
    /// Of changed-value blocks: by position, what the blocks so far have left.
    std::vector<ComputedValue> carried;
};

inline bool StretchPlan::NeedsOrder() const
{
    return !chain->reader.OrderedChannels().empty() || (alarms && alarms->FollowsCurves());
}
