#pragma once

#include "common/flags.h"
#include "common/shared_text.h"

#include <QString>
#include <QUuid>

#include <array>
#include <cstdint>
#include <vector>

// What a project records, and into which files.

/// "IndexType:": the time field at the start of a block.
enum class IndexType : std::int32_t {
    NoTime = 1,       ///< four bytes that hold no time
    WholeSeconds = 2, ///< 31 bits of seconds; bit 31 marks a section start
    Double = 3,       ///< a double and a flag byte
    Relative = 4,     ///< like `Double`, counted from the start: intervals below 1 ms
};

/// Bytes of the bare time of a block.
constexpr int GetRawValueSize(IndexType type)
{
    const auto lowByte = static_cast<IndexType>(static_cast<std::uint8_t>(type));
    return lowByte == IndexType::Double || lowByte == IndexType::Relative ? 8 : 4;
}

/// Bytes of the time field of a block, with its flag byte.
constexpr int GetValueStorageSize(IndexType type)
{
    return GetRawValueSize(type) == 8 ? 9 : 4;
}

/// "IndexMode:": the order of the channels in a block.
enum class IndexMode : std::int32_t {
    ByDevice = 0,
    ByUniqueId = 1
};

/// "SAVEMODE:"
enum class SaveMode : std::int32_t {
    FixedBlocks = 0,
    ChangedValues = 1, ///< blocks of varying length, with an index file
};

/// What a reader needs to know of the data file, which has no header.
struct DataFormat {
    IndexType indexType = IndexType::Double;
    IndexMode indexMode = IndexMode::ByUniqueId;
    SaveMode saveMode = SaveMode::FixedBlocks;
    bool blockCrc = true; ///< "#~DataMode:"
};

/// An index into "S", "M", "H".
enum class TimeUnit : std::int32_t {
    Seconds,
    Minutes,
    Hours
};

/// A number outside the table counts as seconds.
constexpr double SecondsPerUnit(TimeUnit unit)
{
    return unit == TimeUnit::Hours ? 3600 : unit == TimeUnit::Minutes ? 60 : 1;
}

enum class ReductionType : std::int32_t {
    Off,
    NoSaving,
    Controlled
};
enum class PartialSavingMode : std::int32_t {
    OnlyFirstPart,
    SkipFirstPart
};
enum class AlarmImageSaving : std::int32_t {
    Continuous,
    OneShot
};

/// Which scans are saved.
struct DataReduction {
    ReductionType type = ReductionType::Off; ///< "DataReductionType:"

    // "DRIntervalSaving:"
    bool intervalSaving = false;
    float interval = 0;
    TimeUnit intervalUnit = TimeUnit::Seconds;
    double timeBase = 60; ///< derived: the interval in seconds, as a whole number of scans

    // "DRAlarmSaving:"
    bool alarmSaving = false;
    int minimumAlarmChannels = 1;

    // "#~DRSettings:"
    bool saveMeans = false;
    bool alwaysSaveFirstScan = false;
    bool partialSaving = false;
    PartialSavingMode partialMode = PartialSavingMode::OnlyFirstPart;
    int partialAmount = 100;
    TimeUnit partialUnit = TimeUnit::Seconds;

    // "#~DRIRSettings:"
    bool imagesOnAlarm = false;
    AlarmImageSaving imageMode = AlarmImageSaving::Continuous;
    QString imageChannels; ///< "channel,level" pairs separated by ';'

    bool operator==(const DataReduction&) const = default;
};

enum class AutoFileMode : std::int32_t {
    Off,
    Standard,
    Extended,
    BatchManager
};
enum class AutoFilePeriod : std::int32_t {
    Hourly,
    Daily,
    Monthly,
    Weekly
};
enum class FixpointPeriod : std::int32_t {
    Hourly,
    SixHourly,
    TwelveHourly,
    Daily,
    Weekly,
    Monthly
};
enum class AutoFileNaming : std::int32_t {
    Number,
    YearNumber,
    YearMonthNumber,
    YearMonthDayNumber
};
enum class AutoFileRestart : std::int32_t {
    AskForNumber,
    CreateNewFile
};

enum class AutoFileTrigger : std::uint32_t {
    Interval = 0x1,
    Fixpoint = 0x2,
    Alarm = 0x8,
    FileSize = 0x10,
    ScanCount = 0x20,
};

/// "AutoFile:", in the order of its four lines.
struct AutoFileSettings {
    AutoFileMode mode = AutoFileMode::Off;
    Flags<AutoFileTrigger> triggers;
    int startNumber = 0;
    int endNumber = 999;
    bool stopAtEnd = false; ///< else go on with `restartNumber`
    AutoFilePeriod standardPeriod = AutoFilePeriod::Daily;
    int restartNumber = 0;
    int filesToKeep = 0; ///< 0 for all
    AutoFileNaming naming = AutoFileNaming::Number;
    int sizeLimitMegabytes = 2000;
    int scanLimit = 60;

    int intervalDays = 0;
    int intervalHours = 0;
    int intervalMinutes = 1;

    FixpointPeriod fixpointPeriod = FixpointPeriod::Hourly;
    int fixpointWeekday = 0; ///< 0 is Monday
    int fixpointHour = 0;
    int fixpointMinute = 0;

    AutoFileRestart restart = AutoFileRestart::AskForNumber;

    bool IsOn() const { return mode != AutoFileMode::Off; }
    bool operator==(const AutoFileSettings&) const = default;
};

/// "LongTermBuffer:": a second scan history for the long-term trend.
struct LongTermBuffer {
    bool enabled = false;
    int scanDivisor = 100; ///< every n-th scan enters it

    bool operator==(const LongTermBuffer&) const = default;
};

/// "SD:": everything recorded is written a second time.
struct SecondCopy {
    bool enabled = false;
    QString path; ///< a folder, or a name that ends in ".PRO"

    bool operator==(const SecondCopy&) const = default;
};

/// "#~AlternativeSaving:": where a project that was moved to the alternative saving folder came from.
struct HomeProject {
    SharedText path; ///< empty while the project is at home
    QUuid guid;
};

/// "DAQSTART:": the times at which recording began inside the data file.
struct MeasurementStarts {
    bool keep = false;
    std::vector<double> times; ///< ascending; the measurement thread appends under `DataFileLock`
};

inline constexpr int MaxSigningLevels = 3;

/// "#~ERES:": finished automatic files become batch files.
struct ElectronicRecords {
    bool enabled = false;
    int signingLevels = 1;
    bool deleteAutoFile = false;
    QString destinationFolder; ///< a new project has the program's batch folder
    QString database;
    QString databaseFolder; ///< in the database's tree
    std::array<QString, MaxSigningLevels> levelDescriptions;

    bool operator==(const ElectronicRecords&) const = default;
};

/// "#~BATCHRESTOREINFO:": where a relocated project's batch file belongs.
struct BatchRestoreInfo {
    QString databasePath;
    QString batchFilePath;
    QString autoFileName;
};
