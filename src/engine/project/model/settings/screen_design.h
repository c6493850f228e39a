#pragma once

#include "common/flags.h"
#include "common/geometry/color.h"
#include "engine/project/windows/graph_kinds.h"

#include <QByteArray>
#include <QStringList>

#include <array>
#include <vector>

// The process screens of a project: pages of items. Plain values; the project file stores the numbers.

/// Of the designed items, and of the commands that the status window makes of them.
enum class SWItemType : std::int32_t {
    Text = 0,
    Led = 1,
    Line = 2,
    Rectangle = 3,
    Circle = 4,
    Bitmap = 5,
    BarGraph = 6,
    AnalogMeter = 7,
    Button = 8,
    TabControl = 9, ///< of scripts only
    MultiBitmap = 10,
    Video = 11,
    Slider = 13,
    Trend = 14,
    Report = 15,
};

enum class SWTextSource : std::int32_t {
    Fixed,
    Channel,
    Register,
    Dynamic
};
enum class SWTextAlignment : std::uint32_t {
    Left,
    DecimalPoint,
    Right
};
enum class SWLedKind : std::int32_t {
    Channel,
    DigitalOutput,
    CollectiveAlarm
};
enum class SWButtonLook : std::uint32_t {
    Standard,
    Transparent,
    UserColor
};
enum class SWBarHeader : std::uint32_t {
    None,
    ChannelNumber,
    Tag,
    Comment,
    Text
};

enum class SWStyle : std::uint32_t {
    ByValue = 0x1, ///< an LED, multi-bitmap or video follows the value, not the alarm
    KeepAspect = 0x80000000,
};

/// The meaning of a bit depends on the type. Bar graphs and meters also have the bits of their gauges.
enum class SWFlag : std::uint32_t {
    TextAlignment = 0x3, ///< an `SWTextAlignment`
    TextUnit = 0x4,
    TextFrame = 0x8,
    TextFill = 0x10, ///< only with the frame
    ShapeFilled = 0x1,
    BarNoHeader = 0x1,
    BarNoValue = 0x2,
    BarNoFrame = 0x4,
    BarNoLimits = 0x8,
    BarTransparent = 0x10,
    BarFromZero = 0x40,
    BarHeader = 0x700, ///< an `SWBarHeader`
    BarChannelColor = 0x800,
    MeterNoLimits = 0x1,
    LedUserColor = 0x800,
    VideoTransparent = 0x1,
    VideoHiddenWhileStopped = 0x2,
    NotEmbedded = 0x8000,
    DesignForm = 0x80000000, ///< of a command: it is shown in the editor and cannot be operated
};

enum class SWFontStyle : std::uint32_t {
    Bold = 0x1,
    Italic = 0x2,
    Underline = 0x4,
    StrikeOut = 0x8
};

enum class SWButtonAction : std::int32_t {
    SetOutputs,
    ClearOutputs,
    ToggleOutputs,
    PulseOutputs,
    Script,
    SetAnalog,
    InputAnalog,
    SetRegister,
    InputRegister,
    JumpPage,
    StartProject,
    StopProject,
    ConfigBatch,
    Statistic,
    ResourceAnalysis,
    LogEvent,
};

enum class SWSliderAction : std::int32_t {
    SetAnalog,
    SetRegister
};

inline constexpr int MaxScreenRegister = 10000;
inline constexpr int MaxScreenLineWidth = 25;
/// No position or size lies further from 0.
inline constexpr int MaxScreenCoordinate = 99999;
/// The `alarmLevel` that stands for all levels.
inline constexpr int AllLevelsOfLed = 11;
inline constexpr int AllLevelsOfPicture = 7;

struct SWActionInfo {
    int kind = 0;           ///< an `SWButtonAction` or an `SWSliderAction`
    QStringList names = {}; ///< of the outputs, registers or channels, or of the script, page or analysis
    float value = 0;
    QString text = {}; ///< options or a formula

    SWButtonAction ButtonKind() const { return static_cast<SWButtonAction>(kind); }
    SWSliderAction SliderKind() const { return static_cast<SWSliderAction>(kind); }
    bool operator==(const SWActionInfo&) const = default;
};

/// The settings of a trend item.
struct TrendTextBlock {
    bool groupManager = false;
    bool grid = false;
    float timeRange = 75;
    int timeUnit = 0; ///< seconds, minutes, hours
    int screens = 1;
    int yAxes = 1;
    bool frame = true;
    int displayType = 0; ///< absolute time, relative time, operation hours, channel profile
    bool xAutoScale = true;
    Flags<GraphDisplayFlag> options;
    EventTextPosition eventTextPosition = EventTextPosition::AboveTrend;
    /// Channel numbers such as "1,3,5-9", or the path of a group with a backslash before each name.
    std::array<QString, MaxGraphScreens> screenChannels;

    bool operator==(const TrendTextBlock&) const = default;
};

struct SWItemInfo {
    /// The places in `values`: two of a text, five of a slider.
    enum Value {
        FollowsRegister = 0,
        PointOffset = 1,
        Low = 0,
        High = 1,
        Ticks = 2,
        PageSize = 3,
        StartValue = 4
    };
    static constexpr int VerticalSlider = 0x1; ///< in `mode`

    SWItemType type = SWItemType::Text;
    Flags<SWStyle> style = {}; ///< of a button, an `SWButtonLook`
    int mode = 0;              ///< an `SWTextSource` or an `SWLedKind`
    int option = 0;            ///< the decimals of a register; 1 for a rectangular LED
    int alarmLevel = 0;
    QString text = {}; ///< also a register number, or the name of an output, a file or an analysis
    Color color = 0;
    Color frameColor = 0;
    Color fillColor = 0;
    int reserved = 0;
    // A line runs from (left, top) to (left + width - 1, top + height - 1).
    int left = 0;
    int top = 0;
    int width = 0;
    int height = 0;
    int lineWidth = 1;
    int channel = 0; ///< number; 0 for none
    Flags<SWFlag> flags = {};
    QString fontFace = {};
    int fontHeight = -15;
    int fontAngle = 0; ///< degrees
    Flags<SWFontStyle> fontStyle = {};
    int fontReserved = 5;
    std::array<float, 5> values = {};
    int page = 0;
    int accessGroups = 255; ///< a bit for each group that may operate it; 0 for everybody
    // The value list. Colours and strings go with the thresholds; a button has its picture's name in `strings`.
    std::vector<Color> colors = {};
    std::vector<float> thresholds = {};
    QStringList strings = {};
    std::vector<SWActionInfo> actions = {};
    std::vector<QByteArray> embeddedData = {}; ///< the contents of its files
    TrendTextBlock trend = {};
    std::vector<int> channels = {}; ///< numbers, of a collective alarm
    bool selected = false;          ///< in the editor's multi-selection; not stored
    bool locked = false;

    SWTextSource TextSource() const { return static_cast<SWTextSource>(mode); }
    SWLedKind LedKind() const { return static_cast<SWLedKind>(mode); }
    bool operator==(const SWItemInfo&) const = default;
};

struct SWPageInfo {
    QString name = {};
    bool hidden = false;  ///< a jump page: it has no tab, except in the editor
    int tabPosition = -1; ///< in the status window's page strip; not stored

    bool operator==(const SWPageInfo&) const = default;
};

struct ScreenDesign {
    std::vector<SWItemInfo> items; ///< in drawing order
    std::vector<SWPageInfo> pages;

    bool operator==(const ScreenDesign&) const = default;
};
