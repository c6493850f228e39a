#pragma once

#include "engine/project/windows/live_settings.h"

#include <QFont>
#include <QRect>
#include <QString>

#include <functional>
#include <vector>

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

/// The texts beside the values, and the lines behind them.
struct TextTableLabels {
    struct Label {
        QPoint place;
        QString text;
        Color color = 0;

        bool operator==(const Label&) const = default;
    };

    QRect area;
    int lines = 0;
    QFont font;
    std::vector<Label> labels;

    bool operator==(const TextTableLabels&) const = default;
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
    /// What a window shows from the listed channel `first` on, below what Draw adds.
    TextTableLabels Labels(const QPainter& painter, const QRect& area, int first) const;
    static void DrawLabels(QPainter& painter, const TextTableLabels& labels);
    /// From the listed channel `first` on; in a window, the values alone. False when a value did not fit; the column is
    /// wider the next time.
    bool Draw(QPainter& painter, const QRect& area, const HistoryScans& scan, int first, Target target);

private:
    /// Pixels from the left edge of a block.
    struct Columns {
        int character, name, tag, comment, device, value, point, unit, blockWidth;
        int tagLength, commentLength, valueLength;
    };

    Columns PlaceColumns(const QPainter& painter) const;
    /// Calls `show` with the place and the channel of each line, and with none for the header of a block.
    void ForEachLine(const QPainter& painter, const QRect& area, int first,
                     const std::function<void(QPoint, const Channel*)>& show) const;
    using LabelList = std::vector<TextTableLabels::Label>;
    void AddHeader(LabelList& labels, const Columns& columns, QPoint at) const;
    void AddLabels(LabelList& labels, const Columns& columns, QPoint at, const Channel& channel, Target target) const;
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
