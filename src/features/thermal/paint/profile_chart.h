#pragma once

#include "common/geometry/rect.h"
#include "features/thermal/profile_settings.h"
#include "toolkit/printing/paint/page_content.h"

class CProject;
class XCross;

/// The curves of temperature profiles, for a window and a page. GUI thread.
class ProfileChart {
public:
    static constexpr int PageDotsPerInch = 200;

    /// Call it after every change of the settings' scaling.
    void SetUp();
    /// `kind` is that of the window, for the user's library.
    void Draw(QPainter& painter, const Rect& area, CProject* project, int kind, bool printing);

    ProfileSettings settings;
    /// Where the last drawing has put it.
    Rect plotRect;

private:
    /// By position, from 1; a missing point is not a number.
    using Curve = std::vector<double>;

    std::vector<Curve> MakeCurves(CProject* project, int& count, int& divisions) const;
    void Scale();
    void SetUpAxes(XCross& chart, const Rect& area, int kind, int points, int divisions, bool printing) const;
    void DrawStatistics(QPainter& painter, const XCross& chart, std::span<const Curve> curves, int points) const;

    std::optional<std::pair<float, float>> m_held;
};

/// The chart fills one output area.
class ProfilePage : public PageContent {
public:
    ProfilePage(ProfileChart chart, CProject* project, int kind)
        : m_chart(std::move(chart)), m_project(project), m_kind(kind)
    {
    }

    int Paginate(QPainter&, const OutputArea&, const OutputArea&) override { return 1; }
    bool PrintPage(QPainter& painter, const OutputArea& area, int page) override;
    bool NumbersPlainPages() const override { return false; }

private:
    ProfileChart m_chart;
    CProject* m_project;
    int m_kind;
};
