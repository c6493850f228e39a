#pragma once

#include "common/geometry/rect.h"
#include "common/system/gui_call.h"
#include "features/consumption/resource_analysis.h"
#include "toolkit/paint/images.h"
#include "toolkit/printing/paint/page_content.h"

class XCross;

/// The bar chart of one period of an analysis, for a window, a page and an image. The GUI thread sets the period; any
/// thread may draw.
class RAChart {
public:
    explicit RAChart(ResourceAnalysisInfo shown) : analysis(std::move(shown)) {}

    /// Shows the period that holds the time. Without recorded data it stays as it is, and the result is false.
    bool SetPeriod(CProject& project, TimeValue time, RAComputation mode = RAComputation::Quiet);

    /// With a resolution, in the fonts for paper.
    void Draw(QPainter& painter, const Rect& rect, std::optional<int> printerDotsPerInch = {});
    /// Where the value axis stood when it was last drawn.
    Rect AxisBand() const { return m_axisBand; }

    ResourceAnalysisInfo analysis;
    RAPeriod period;
    QStringList keys; ///< of the bars that have data

private:
    /// By class, in the unit that is shown.
    std::map<int, float> Values() const;
    void SetUpXAxis(XCross& cross) const;
    void SetUpYAxis(XCross& cross, const std::map<int, float>& values) const;
    void DrawBars(QPainter& painter, const XCross& cross, const std::map<int, float>& values) const;

    Rect m_axisBand;
};

/// A chart that fills one output area.
class RAChartPage : public PageContent {
public:
    explicit RAChartPage(RAChart chart) : m_chart(std::move(chart)) {}

    int Paginate(QPainter&, const OutputArea&, const OutputArea&) override { return 1; }
    bool PrintPage(QPainter& painter, const OutputArea& area, int page) override;
    bool NumbersPlainPages() const override { return false; }

private:
    RAChart m_chart;
};

struct RAImageRequest {
    QString name = {}; ///< any part of the analysis's name, in any case
    TimeValue time = 0;
    int width = 500;
    int height = 300;
    QString fileName = {};
    QByteArray* buffer = nullptr; ///< in place of the file
    ImageFormat format = ImageFormat::Png;
    /// For a caller on another thread, which keeps the project in use. It then does the rest of the work itself.
    GuiThreadRunner onGuiThread = [](const std::function<void()>& work) { work(); };
};

/// With `live` the analysis is kept up to date from now on. False when no picture was made. Any thread: see
/// `onGuiThread`.
bool SaveRAChartImage(CProject& project, const RAImageRequest& request, bool live);
