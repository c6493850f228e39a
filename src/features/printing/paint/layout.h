#pragma once

// A print layout: pages with static items and output frames. Lengths are millimetres, and pages count from 1. Plain
// values; copies share their pictures.

#include "common/flags.h"
#include "common/geometry/color.h"
#include "common/geometry/logical_font.h"

#include <array>
#include <memory>
#include <vector>

class CDIBitmap;

enum class LayoutItemType {
    OutputFrame = 0,
    TextField = 1,
    InputField = 2,
    Bitmap = 3,
    Legend = 4,
    Line = 5,
    Rectangle = 6,
    Circle = 7
};

enum class LayoutItemFlag : unsigned {
    Border = 0x1,
    Rounded = 0x2,
    Shadow = 0x4,
    Fill = 0x8
};

/// In the order in which they are printed.
enum class LegendColumn : unsigned {
    Number = 0x1,
    Name = 0x2,
    Unit = 0x4,
    Tag = 0x8,
    Comment = 0x10,
    Device = 0x20
};

enum class FrameType {
    Master = 0, ///< takes the printout that uses the layout
    Alarms = 1,
    Statistic = 2,
    Text = 3,
    Events = 4,
    Graphic = 5,
    AuditTrail = 6
};

/// An audit-trail frame takes anything but All for "only entries of the project".
enum class FrameChannels {
    All = 0,
    OfMaster = 1,
    Selected = 2,
    OfWindowLayout = 3
};

/// The places in `frameOptions`.
enum FrameOption {
    FrameMinimum = 0,
    FrameMean = 1,
    FrameMaximum = 2,
    FrameDeviation = 3,
    FrameMkt = 4,
    FrameDecimals = 5,     ///< plus one; 0 for the channel's
    FrameAbsoluteTime = 0, ///< of a text frame
    FrameOptionCount = 6
};

inline constexpr int MostFrameDecimals = 6;

enum class FrameReduction {
    EveryNthScan = 0,
    PageCount = 1
};

enum class FrameTextColumn : unsigned {
    Channel = 0x1,
    Unit = 0x2,
    Tag = 0x4,
    Comment = 0x8
};

LogicalFont DefaultLayoutFont(int height = -13);

struct LayoutItem {
    static constexpr int MaxTextLength = 200;
    static constexpr int MaxLegendRows = 1000;

    LayoutItemType type = LayoutItemType::OutputFrame;
    // A line runs from the first corner to the second.
    double left = 0;
    double top = 0;
    double right = 0;
    double bottom = 0;
    int page = 1;
    QString text = {};
    std::array<int, 4> dataValues = {}; ///< reserved
    double lineWidth = 0;
    std::array<double, 3> dataReals = {}; ///< reserved
    LogicalFont font = DefaultLayoutFont();
    int fontSize = 0; ///< tenths of a point; 0 for the font's own height
    Color color = 0;
    Color fillColor = 0xFFFFFF;
    Flags<LayoutItemFlag> flags = {};
    bool selected = false; ///< one of several in the designer

    QString fileName = {};
    QByteArray embedded = {}; ///< the content of the picture file, which wins over the file
    std::shared_ptr<const CDIBitmap> image = {};
    bool aspectOn = true;

    Flags<LegendColumn> legendColumns = {};
    int legendRows = 0;

    int frameId = 0; ///< unique in the running program; 0 asks for a page's master frame
    FrameType frameType = FrameType::Master;
    FrameChannels channelMode = FrameChannels::OfMaster;
    std::vector<unsigned> channels = {};
    std::array<int, FrameOptionCount> frameOptions{1, 1, 1, 0, 0, 0};
    FrameReduction reductionMode = FrameReduction::PageCount;
    int reductionScans = 1000;
    int reductionPages = 1;
    bool useWindowLayout = false;
    QString windowLayoutName = {}; ///< perhaps followed by a tab and the number of its list
    Flags<FrameTextColumn> textColumns{FrameTextColumn::Channel, FrameTextColumn::Unit};

    bool IsFrame() const { return type == LayoutItemType::OutputFrame; }
    bool IsMasterFrame() const { return IsFrame() && frameType == FrameType::Master; }
    bool IsText() const { return type == LayoutItemType::TextField || type == LayoutItemType::InputField; }
    double Width() const { return right - left; }
    double Height() const { return bottom - top; }
    void MoveBy(double dx, double dy);
    /// Takes the file's content as the picture. False, and nothing changes, when it is none.
    bool EmbedPicture(const QString& path);

    bool operator==(const LayoutItem&) const = default;
};

int NextFrameId();

struct LVPageInfo {
    QString name;

    bool operator==(const LVPageInfo&) const = default;
};

enum class PageOrientation {
    Portrait = 0,
    Landscape = 1
};

enum class FrameMode {
    Classic = 0,   ///< only master frames
    MultiFrame = 1 ///< one master frame and any others
};

struct Layout {
    static constexpr int MaxPages = 1000;
    static constexpr int WholeLayout = 0;

    QString fileName = {};
    int version = 4;
    int pageWidth = 210;
    int pageHeight = 297;
    std::array<int, 4> margins = {}; ///< only kept
    PageOrientation orientation = PageOrientation::Portrait;
    int gridX = 3; ///< 0 for none
    int gridY = 3;
    int copyOffset = 10;
    FrameMode frameMode = FrameMode::Classic;
    bool pageNumbers = true;
    LogicalFont legendFont = DefaultLayoutFont();
    LogicalFont textFont = DefaultLayoutFont(-27);
    std::vector<LayoutItem> items = {}; ///< later ones cover earlier ones
    std::vector<LVPageInfo> pages = std::vector<LVPageInfo>(1);
    int selectedItem = -1;

    int PageCount() const { return static_cast<int>(pages.size()); }
    /// A layout of one page shows all its items there.
    bool IsOnPage(const LayoutItem& item, int page) const { return PageCount() <= 1 || item.page == page; }
    int InputFieldCount() const;

    int CountFrames(int page) const;
    int CountMasterFrames() const;
    int CountLeadingEmptyPages() const;
    /// Page 1 is never one of them.
    int CountTrailingEmptyPages() const;
    // These three give 0 without an output frame.
    int FindFirstFramePage() const;
    int FindLastFramePage() const;
    /// The page that is repeated for what the first one does not take.
    int FindContinuationPage() const;
    // These two give 1 without such a frame.
    int GetFramePage(int frameId) const;
    int GetFirstFramePage() const;
    /// The first one; null for none.
    const LayoutItem* GetMasterFrame() const;
    /// The frame of that number or, for 0, the master frame of the page; null for none.
    const LayoutItem* FindFrame(int page, int frameId) const;
    /// The layout's page for a page of a printout whose total includes cover and back pages.
    int MapPageNumber(int page, int total) const;

    bool operator==(const Layout&) const = default;
};
