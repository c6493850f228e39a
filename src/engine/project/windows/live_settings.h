#pragma once

// What the text, bar and solo windows are opened with, and window layouts keep. Plain values.

#include "engine/project/windows/graph_settings.h"

#include <algorithm>

/// The user's own caption and info bar of a window.
struct WindowHeadlines {
    QString title; ///< may hold text tokens; empty for the standard caption
    GraphInfoBar infoBar;
};

/// The cells of a bar or solo window.
struct CellGrid {
    static constexpr int MaxColumns = 50;
    static constexpr int MaxLines = 10;

    int columns = 1;
    int lines = 1;

    int Count() const { return columns * lines; }
    CellGrid Bounded() const { return {std::clamp(columns, 1, MaxColumns), std::clamp(lines, 1, MaxLines)}; }
    bool operator==(const CellGrid&) const = default;
};

enum class TextColumnMode : std::int32_t {
    Off,
    Short,
    Full
};

struct TextViewSettings {
    TextColumnMode tags = TextColumnMode::Off;
    TextColumnMode comments = TextColumnMode::Off;
    bool deviceColumn = false;
    bool groupManagerShown = false;
    int pointSize = 90; ///< tenths of a point
    bool useChannelColor = false;
    LogicalFont font{.height = -12, .weight = 100, .pitchAndFamily = 32, .faceName = QStringLiteral("Verdana")};
    Color textColor = 0;
    QString groupPath;
    bool locked = false;
    std::vector<int> groupSelection; ///< 0-based positions
    bool groupSelectionValid = false;
};

enum class BarHeader : std::int32_t {
    Number,
    Name,
    Tag,
    Comment
};

enum class BarItemFlag : std::uint32_t {
    NoUnit = 0x1,
    NoAlarmLevels = 0x2,
    FromZero = 0x4
};

struct BarViewItemInfo {
    int channel = 0; ///< number; 0 leaves the cell empty
    BarHeader header = BarHeader::Number;
    Flags<BarItemFlag> flags = {};
};

struct BarViewSettings {
    CellGrid grid;
    int gaugeTextWidth = 42; ///< stored only
    Color barColor = Rgb(0, 128, 0);
    bool useChannelColor = false;
    bool locked = false;
    int headerFontSize = 0;             ///< 0 for automatic
    int valueFontSize = 0;              ///< likewise
    std::vector<BarViewItemInfo> items; ///< line by line; further cells have had no channel yet
};

enum class TileTitle : std::uint32_t {
    Tag = 0x1,
    Comment = 0x2
};

struct SoloViewSettings {
    static constexpr int EmptyTile = -1;

    bool analog = false;
    int channel = 0; ///< 0-based position, shown while there is a single tile
    bool locked = false;
    bool automaticFontSize = true;
    LogicalFont font{.height = 13, .weight = 100, .faceName = QStringLiteral("Tahoma")};
    Color valueColor = 0;
    bool alarmIndicators = true;
    std::vector<int> tiles{0}; ///< 0-based positions, line by line
    CellGrid grid;
    Flags<TileTitle> titles{TileTitle::Tag, TileTitle::Comment};
};

/// The `WindowRequest::parameters` of the three kinds.
template <class Settings>
struct LiveWindowOptions {
    Settings settings;
    WindowHeadlines headlines;
};
