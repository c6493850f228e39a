#pragma once

#include "engine/project/windows/live_settings.h"

#include <QRect>

class CProject;
class QPainter;
struct Channel;
struct HistoryScans;

/// How many channels an area holds.
struct TextPageLayout {
    int rows = 1; ///< of each block, below its header
    int blocks = 1;

    int Capacity() const { return rows * blocks; }
    int PageCount(int channels) const { return std::max(1, (channels + Capacity() - 1) / Capacity()); }
};

/// The values of a project's channels as lines of text, in blocks side by side. Draws in the painter's font, on a
/// window or a page. GUI thread.
class TextTable {
public:
    enum class Target {
        Window,
        Page
    };

    /// Both must outlive the table.
    TextTable(CProject& project, const TextViewSettings& settings) : m_project(project), m_settings(&settings) {}
    /// The same channels with other settings.
    TextTable(const TextTable& other, const TextViewSettings& settings) : TextTable(other) { m_settings = &settings; }

    /// Lists the channels with text output whose bit is set; all of them without a selection.
    void RebuildChannelList(const std::vector<std::uint8_t>* selection);
    /// 0-based, in the order shown.
    const std::vector<int>& Positions() const { return m_positions; }
    int Count() const { return static_cast<int>(m_positions.size()); }
    int LongestTag() const { return m_longestTag; }
    int LongestComment() const { return m_longestComment; }
    /// The most that a column of such texts can usefully show.
    static TextColumnMode SuitableMode(TextColumnMode wanted, int longest);

    TextPageLayout Measure(const QPainter& painter, const QRect& area) const;
    /// From the listed channel `first` on. False when a value did not fit; the column is wider the next time.
    bool Draw(QPainter& painter, const QRect& area, const HistoryScans& scan, int first, Target target);

private:
    /// Pixels from the left edge of a block.
    struct Columns {
        int character, name, tag, comment, device, value, point, unit, blockWidth;
        int tagLength, commentLength, valueLength;
    };

    Columns PlaceColumns(const QPainter& painter) const;
    void DrawHeader(QPainter& painter, const Columns& columns, QPoint at) const;
    void DrawLabels(QPainter& painter, const Columns& columns, QPoint at, const Channel& channel, Target target) const;
    bool DrawValue(QPainter& painter, const Columns& columns, QPoint at, const Channel& channel,
                   const HistoryScans& scan) const;

    CProject& m_project;
    const TextViewSettings* m_settings;
    std::vector<int> m_positions;
    // In characters.
    int m_numberWidth = 0;
    int m_nameWidth = 0;
    int m_longestTag = 0;
    int m_longestComment = 0;
    int m_decimals = 0;
    int m_extraValueWidth = 0;
};

/// The size of a frame that shows all channels, within the limit.
QSize TextWindowDefaultSize(const CProject& project, QSize limit);
