#pragma once

#include <QByteArray>
#include <QString>

#include <vector>

class TextCursor;

/// One printout of the trend graph, as project and batch session files keep it.
struct GraphicPrintOptions {
    enum class ChannelSelection {
        All = 0,
        Listed = 1
    };
    enum class PageMode {
        PageCount = 0,
        TimePerPage = 1
    };
    enum class TimeUnit {
        Seconds = 0,
        Minutes = 1,
        Hours = 2
    };

    std::vector<unsigned> channels; ///< numbers from 1
    ChannelSelection channelSelection = ChannelSelection::All;
    PageMode pageMode = PageMode::PageCount;
    int pageCount = 1;
    float timeRange = 10.0f;
    TimeUnit timeUnit = TimeUnit::Minutes;
    bool useWindowLayout = false;
    bool usePrintLayout = false;
    QString printLayoutFile;
    QString windowLayout;
    QString printer;
    bool autoscaleXAxis = true;

    bool operator==(const GraphicPrintOptions&) const = default;

    /// The text form; its lines end with LF.
    QByteArray Write() const;
    /// Leaves the cursor behind the record. Fields whose lines are missing stay as they are.
    void ReadFromText(TextCursor& cursor);
};
