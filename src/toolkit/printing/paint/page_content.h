#pragma once

#include "common/geometry/color.h"

#include <QFont>
#include <QPen>
#include <QRect>

#include <functional>
#include <optional>

class QPainter;

/// Called now and then by long work. False ends it.
using WorkPause = std::function<bool()>;

/// The part of a page that takes a printout's content: an output frame of a layout, or a plain page without its foot.
struct OutputArea {
    QRect rect; ///< in the printer's pixels
    QFont font;
    Color textColor = 0;
    bool plainPage = false;
    std::optional<Color> fill = {}; ///< of a filled frame, in which tables leave out their shading

    /// Selects the font and a thin pen in the text colour.
    void Select(QPainter& painter) const;
};

/// What a printout puts into its output areas. It knows nothing of covers, static items and other frames, so the same
/// content goes on plain pages, into the master frames of a layout and into a frame of another printout.
class PageContent {
public:
    virtual ~PageContent() = default;

    /// Called once, first: spreads the content over pages and counts them. 0 when it cannot be printed there.
    virtual int Paginate(QPainter& painter, const OutputArea& first, const OutputArea& following) = 0;
    /// Draws the 0-based page, perhaps more than once. The area is selected and clipped to. False on failure.
    virtual bool PrintPage(QPainter& painter, const OutputArea& area, int page) = 0;
    /// Whether events may be handled while it is printed: what it prints is its own, or it notices a change.
    virtual bool MayPause() const { return false; }
    void SetPause(WorkPause pause) { m_pause = std::move(pause); }
    /// For another content on the same pages.
    void PauseLike(const PageContent& other) { m_pause = other.m_pause; }
    /// The rest of the pages is not missed.
    void Cancel() { m_cancelled = true; }
    virtual bool IsCancelled() const { return m_cancelled; }

    virtual bool NumbersPlainPages() const { return true; }
    /// Stands behind the page number.
    virtual QString PageNumberSuffix(int /*page*/) const { return {}; }
    /// Whether a master frame shows its only page again while the other frames go on.
    virtual bool RepeatsAsMaster() const { return false; }

protected:
    /// To be called now and then while a page takes long. Handles events. False once the printout is cancelled.
    bool GoesOn() const { return !m_pause || m_pause(); }

private:
    WorkPause m_pause;
    bool m_cancelled = false;
};

/// How rows are spread over a first page and the pages that follow it.
struct RowPaging {
    int firstRows = 0;
    int followingRows = 0;

    /// At least 1; 0 when a page that is needed holds no row.
    int PageCount(qint64 rows) const;
    qint64 FirstRowOf(int page) const { return page == 0 ? 0 : firstRows + qint64{page - 1} * followingRows; }
    int RowsOf(int page) const { return page == 0 ? firstRows : followingRows; }
};

/// The finest line that shows on the painter's device.
QPen ThinPen(const QPainter& painter, Color color = 0);
/// Makes the painter draw in pixels of that resolution, from the area's corner. Gives the area in those pixels.
QRect ScaleToArea(QPainter& painter, const OutputArea& area, double dotsPerInch);
