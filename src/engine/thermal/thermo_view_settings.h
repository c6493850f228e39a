#pragma once

// Describes a thermal image: of a camera, of an image file, or computed from recorded values. Drivers, files and
// windows share it. It has no lock: each thread works on a copy of its own, and images pass through `frameBuffer`.

#include "common/files/text_cursor.h"
#include "common/flags.h"
#include "common/former_row.h"
#include "common/geometry/color.h"
#include "common/numbers/value_status.h"
#include "engine/thermal/thermal_frame.h"

#include <QByteArray>
#include <QString>

#include <array>
#include <memory>
#include <optional>
#include <span>

class CProject;

/// The kind of window that shows the image.
enum class ThermalViewKind : std::int32_t {
    Device = 0, ///< opened from a camera's settings, to edit its zones
    Replay = 1,
    Project = 2,
    Alarm = 3,
};

/// Of the window alone; the camera's own flips are in `ThermalImageFlag`.
enum class ThermalMirrorFlag : std::uint32_t {
    Horizontal = 0x1,
    Vertical = 0x2,
};

/// How raw counts become tenths of a degree. Any other number gives 0.
enum class CalibrationKind : std::int32_t {
    Table = 0,
    TimesTen = 1,
    Tenths = 2,
};

/// Of the zones in a camera's own record.
enum class ZoneSaveState : std::int32_t {
    Saved = 1, ///< by a window; the driver has yet to take them over as channels
    Unsaved = 2,
};

/// How a pixel is encoded. Frames hold what the second half of each line says once `ConvertFrame` has run.
enum class PixelFormat : std::int32_t {
    Counts = 0,      ///< unsigned counts of 2 or 4 bytes; then signed tenths of a degree
    Celsius = 1,     ///< float degrees
    Kelvin = 2,      ///< float Kelvin; then float degrees
    Thousandths = 3, ///< 4 bytes signed; then those divided by 1000
    Tenths = 4,      ///< 2 bytes signed, tenths of a degree
};

enum class ThermalDisplayFlag : std::uint32_t {
    PixelYAxis = 0x1,
    HideColorBar = 0x2,
    ScaleGiven = 0x4, ///< not derived from the first images
    AutomaticScaling = 0x8,
    AlarmFrames = 0x10,
    FitToWindow = 0x20,
    ShowZones = 0x40,
    HoldExtremes = 0x100,
    SuppressDrawing = 0x200,
    PixelXAxis = 0x400,
    ScaleAroundAverage = 0x800,
};

enum class ThermalImageFlag : std::uint32_t {
    UserAxes = 0x1, ///< the axes show `xAxisFirst` to `xAxisLast` and so on in place of pixel numbers
    Overlay = 0x2,
    FlipHorizontal = 0x4,
    FlipVertical = 0x8,
    RotateLeft = 0x10,
    RotateRight = 0x20,
};

enum class ThermalSourceKind : std::int32_t {
    ImageFile = 1,
    FieldData = 2, ///< a data file, from which the images of a 2-D field device are computed again
};

enum class ZoneKind : std::int32_t {
    Rectangle = 0,
    Line = 1,
    Spot = 2,
};

enum class ZoneComputation : std::int32_t {
    Mean = 0,
    Maximum = 1,
    Minimum = 2,
    Ignore = 3, ///< no channel, and its pixels are left out of the other zones
};

/// What the maximum or minimum of a zone is.
enum class ExtremeMode : std::int32_t {
    Single = 0,
    AverageOfCount = 1,
    AverageOfPercent = 2,
};

/// A measuring zone. The corners belong to it; they are in pixels, and not ordered.
struct ZoneInfo {
    ZoneKind kind = ZoneKind::Rectangle;
    float x1 = 0;
    float y1 = 0;
    float x2 = 0;
    float y2 = 0;
    ZoneComputation computation = ZoneComputation::Mean;
    ExtremeMode extremeMode = ExtremeMode::Single;
    int extremeCount = 10;
    int extremePercent = 10;
    float emissivity = 1.0f; ///< 1 means no correction
    bool alarmActive = false;
    Color alarmColor = 0x000080;
    std::vector<int> overlaps;     ///< the earlier zones that it meets
    std::vector<Point> linePoints; ///< the pixels of a line
    FormerRow formerRow;           ///< while the zones are edited

    void SetRect(float left, float top, float right, float bottom);
};

/// Where an image lies in its file.
struct TIFileImageInfo {
    std::int64_t headerBlockPos = 0;
    std::int64_t dataBlockPos = 0;
    std::int64_t pixelPos = 0;
    std::int64_t timeStampPos = 0;
    std::int64_t calibrationPos = 0; ///< That of the last header which has one; 0 for none.
    TimeValue time = 0;
};

/// The camera's calibration. Image files hold it as a whole.
struct ThermalCalibration {
    static constexpr int TableSize = 256;

    int rangeIndex = 1;
    float rangeMin = 0; ///< limits of the measuring range in degrees
    float rangeMax = 0;
    float calibrationBase = 0;                                  ///< the temperature of the table's first entry
    float calibrationStep = 0;                                  ///< from one entry to the next
    std::array<std::uint16_t, TableSize> calibrationTable = {}; ///< the raw counts, ascending
};

enum class ImageIndexResult {
    Failed = 0, ///< not readable, or no thermal image file
    Ok = 1,
    Cancelled = 2, ///< by the user; what was read so far is there
};

/// Images that are computed when they are read.
class ComputedImages {
public:
    virtual ~ComputedImages() = default;

    virtual std::int64_t ImageCount() const = 0;
    virtual std::optional<TimeValue> ReadImageTime(std::int64_t number) = 0;
    /// `averaging` is that of the record.
    virtual bool ReadImage(std::int64_t number, int averaging, ThermalFrame& frame) = 0;
};

/// The value of a zone, in degrees.
struct ZoneValue {
    ValueStatus status = ValueStatus::NoData;
    float value = 0;
};

enum class ThermalAxis {
    X,
    Y
};

struct ThermoViewSettings : ThermalCalibration {
    static constexpr int LeastDivisions = 2;
    static constexpr int MostDivisions = 20;

    // The image
    int width = 0; ///< as shown, after rotation
    int height = 0;
    int sensorWidth = 0; ///< as the camera delivers it
    int sensorHeight = 0;
    bool hasRows = true; ///< false for a line sensor
    int bytesPerPixel = 2;
    PixelFormat pixelFormat = PixelFormat::Counts;
    CalibrationKind calibrationKind = CalibrationKind::Table;
    Flags<ThermalImageFlag> imageFlags = {};
    QString temperatureUnit = QStringLiteral("°C");
    std::vector<ZoneInfo> zones; ///< in the order of their channels

    /// Shared by all copies of the record. Cameras put their images in; windows take them out.
    std::shared_ptr<FrameBuffer> frameBuffer;
    std::vector<IsoInfo> isotherms; ///< of the image that is shown

    // How it is shown
    ThermalViewKind viewKind = ThermalViewKind::Device;
    Flags<ThermalMirrorFlag> mirrorFlags = {};
    Flags<ThermalDisplayFlag> displayFlags = ThermalDisplayFlag::FitToWindow;
    float scaleMin = 0; ///< limits of the colour scale in degrees
    float scaleMax = 0;
    float averagePlus = 10.0f; ///< of a scale around the average
    float averageMinus = 10.0f;
    int paletteIndex = 0; ///< 0 to 6
    Color invalidPixelColor = 0;
    float xAxisFirst = 0; ///< the value of the first column
    float xAxisLast = 10.0f;
    float yAxisFirst = 0; ///< the value of the first row
    float yAxisLast = 10.0f;
    int xDivisions = 10;
    int yDivisions = 10;
    QString overlayImagePath;
    Color transparencyColor = 0; ///< of the overlay: black or white
    ZoneSaveState zoneSaveState = ZoneSaveState::Unsaved;

    // Where it comes from
    int deviceIndex = -1;
    int deviceType = 0;
    int deviceSpecifier = 1;
    QString deviceName;
    double frameInterval = 0.05; ///< seconds
    int averaging = 0;           ///< 1 to 99
    CProject* project = nullptr;

    // Stored images
    ThermalSourceKind sourceKind = ThermalSourceKind::ImageFile;
    QString sourcePath;
    QString containerEntryName;  ///< the recording, when the images lie inside a container file
    std::int64_t readStart = 0;  ///< the bytes of `sourcePath` that hold the images
    std::int64_t readLength = 0; ///< 0: all from `readStart` on
    std::vector<TIFileImageInfo> imageFiles;
    std::int64_t imageCount = 0;
    std::int64_t firstDataBlockPos = 0;
    std::int64_t pixelDataOffset = 0; ///< from an image's data block to its first pixel
    std::int64_t imageStride = 0;     ///< from the data block of an image to that of the next
    std::int64_t timeStampOffset = 0; ///< from the first data block to the time stamp of its image
    std::shared_ptr<ComputedImages> fieldSource;

    /// Of an image, in bytes; 0 for a size that no image has.
    std::size_t FrameSize() const;
    /// Its rows are the columns of the camera.
    bool IsTurned() const;
    /// Takes the size as the camera delivers it.
    void SetImageSize(int sensorColumns, int sensorRows);
    /// 1: "°F", 2: "K", any other "°C".
    void SetTemperatureUnit(int code);

    // Zones
    int CountMeasuringZones() const; ///< the zones that are channels
    int CountIgnoreZones() const;
    int CountLineZones() const;
    /// False past the end, too.
    bool IsMeasuringZone(int index) const;
    /// Cuts off what zones have beside the image, and finds out which meet. A zone that lies wholly beside it stays,
    /// and has no value. Call it whenever zones or size have changed.
    void ComputeZoneOverlaps();

    // The zones and the options of the image as text, which is a part of each camera's settings
    QByteArray FormatSettingsText() const;
    /// Leaves the cursor behind the last line that it has read. `zoneCount` is for old texts, which do not tell it.
    void ParseSettingsText(TextCursor& cursor, int zoneCount);

    // Images. A buffer that is shorter than `FrameSize` is left alone and has no values.

    /// Flips and rotates a frame as the camera delivers it.
    void OrientFrame(std::span<std::byte> frame) const;
    /// Turns raw values into temperatures, in place.
    void ConvertFrame(std::span<std::byte> frame) const { ConvertFrame(frame, pixelFormat); }
    void ConvertFrame(std::span<std::byte> frame, PixelFormat format) const;
    int RawToTenths(std::uint32_t raw) const;
    /// Corrects the pixels of a converted frame for the emissivity of their zones. Returns the number of zones.
    int ApplyZoneEmissivity(std::span<std::byte> frame) const;
    /// One value for each measuring zone.
    void ComputeZoneValues(std::span<const std::byte> frame, std::vector<ZoneValue>& values) const;

    /// In the units of the format: tenths or degrees.
    float PixelValue(std::span<const std::byte> frame, int x, int y) const;
    void StorePixel(std::span<std::byte> frame, int x, int y, float value) const;
    /// In degrees; not a number for an invalid pixel.
    float PixelTemperature(std::span<const std::byte> frame, int x, int y) const;

    double PixelToAxis(double position, ThermalAxis axis) const;
    double AxisToPixel(double value, ThermalAxis axis) const;

    // Stored images. For those of a project, call `LoadProjectImages` (engine/project/thermal/) instead of the first.

    /// Finds the images of `sourcePath`. With `countOnly`, it reads two and computes their number. The windows take
    /// input meanwhile, unless it shows no progress.
    ImageIndexResult LoadImageIndex(bool countOnly = false, bool showsProgress = true);
    /// Counted from 0, with its time, converted. False when the file does not hold all of it.
    bool ReadImage(std::int64_t number, ThermalFrame& frame) const;
    std::optional<TimeValue> ReadImageTime(std::int64_t number) const;
};

/// Pixels above so many degrees are invalid.
inline constexpr float InvalidPixelLimit = 6000;
/// What invalid pixels become in 2 bytes, where higher numbers read as temperatures below zero.
inline constexpr std::uint16_t InvalidTenths = 60001;

/// How many images ten seconds have at such an interval, from 1 to 20.
int FramesPerTenSeconds(double interval);
