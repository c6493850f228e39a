#pragma once

#include "common/numbers/bit_buffer.h"
#include "common/time/calendar.h"
#include "toolkit/printing/paint/page_content.h"

#include <functional>
#include <memory>

class CProject;
class PageFeed;
class QPagedPaintDevice;
struct Channel;
struct GraphSettings;

/// The curves of a trend, for the legends of a layout.
struct LegendSource {
    BitBuffer channels; ///< by position; empty for all
    std::function<Color(const Channel&)> colorOf;
};

/// What a printout is about, for a layout's texts and legends and for its other output frames.
struct PrintScope {
    CProject* project = nullptr;
    QString printId = {};
    TimeRange range = {};           ///< without a start, the other output frames stay empty
    std::vector<int> channels = {}; ///< numbers from 1, for frames that take the master's channels
    QString dataFile = {};          ///< an automatic file; empty for the project's data as a whole
    std::optional<LegendSource> legend = {};
    std::shared_ptr<const GraphSettings> trendSettings = {}; ///< of a trend, for graphic frames
    /// The user waits for it: while many pages are printed, the only thing that he can do is to cancel them.
    bool showsProgress = false;
    bool exactEnd = false; ///< what comes after the range belongs to the printout of the next one
};

/// A print layout together with the texts of its input fields. Null stands for plain pages. GUI thread only.
class PageLayout {
public:
    virtual ~PageLayout() = default;

    virtual bool IsLandscape() const = 0;
    virtual bool IsMultiFrame() const = 0;
    /// Use PrintPages.
    virtual bool Print(QPainter& painter, PageFeed& feed, PageContent& content, const PrintScope& scope) const = 0;
};

using PageLayoutPtr = std::shared_ptr<const PageLayout>;

/// A whole printout. False when the device failed or content had to be left out; the reason is logged.
bool PrintPages(QPagedPaintDevice& device, PageContent& content, const PageLayout* layout = nullptr,
                const PrintScope& scope = {});

// The steps that plain pages and layouts share.
/// The points are those of a line when positive, of the characters when negative.
QFont MakePrintFont(const QPainter& painter, int points);
void PrintPageNumber(QPainter& painter, int page, int total, const QString& suffix = {});
/// These two log a failure, and leave the painter as it was.
int PaginateContent(QPainter& painter, PageContent& content, const OutputArea& first, const OutputArea& following);
bool PrintContentPage(QPainter& painter, PageContent& content, const OutputArea& area, int page);
