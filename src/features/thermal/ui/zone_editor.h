#pragma once

#include "common/geometry/rect.h"
#include "toolkit/frames/line_tracker.h"

#include <QPointer>
#include <QWidget>

class ImageCanvas;
class TVListCtrl;
class XButton;
struct ZoneInfo;

/// Where a zone's frame was gripped: a corner, an edge or, with all four, its inside.
struct ZoneGrip {
    bool left = false;
    bool top = false;
    bool right = false;
    bool bottom = false;

    bool IsMove() const { return left && top && right && bottom; }
    bool operator==(const ZoneGrip&) const = default;
};

/// Null when the point lies outside.
std::optional<ZoneGrip> HitZoneFrame(const Rect& frame, QPoint point);
/// The frame after a drag, kept within the bounds: one that is moved keeps its size there.
Rect DragZoneFrame(const Rect& frame, const ZoneGrip& grip, QPoint shift, const Rect& bounds);

/// The list of measuring zones below a camera's image, and the editing of zones with the mouse on the image. All of it
/// changes the window's own copy of the settings. GUI thread only.
class ZoneEditor : public QWidget {
public:
    static constexpr int IdList = 200;
    static constexpr int IdSave = 100;
    static constexpr int IdCancel = 199;

    explicit ZoneEditor(ImageCanvas& canvas);

    /// One row, or the whole list.
    void FillZoneList(int row = -1);
    int SelectedZone() const { return m_selected; }
    void Select(int zone);

    void AddRectangles();
    /// The next drag on the image draws it.
    void StartLine();
    void DeleteZone();
    void DuplicateZone();
    /// Of a maximum or minimum.
    void EditZoneComputation(int zone);

    void OnMousePress(QPoint point);
    void OnMouseMove(QPoint point);
    void OnMouseRelease(QPoint point);
    bool IsTracking() const { return m_drag.has_value() || m_line.IsTracking(); }
    /// The handles of the selected zone.
    void Draw(QPainter& painter);

    std::function<void()> onSave;
    std::function<void()> onCancel;
    /// A line has moved.
    std::function<void(int zone)> onLineMoved;

private:
    struct Drag {
        ZoneGrip grip;
        QPoint start;
        Rect before;
        Rect now;
    };

    bool ZonesShown() const;
    std::vector<ZoneInfo>& Zones() const;
    ZoneInfo* Selected() const;
    void ZonesChanged();
    void DrawNewLine(QPoint point);
    bool TrackLine(int zone, QPoint point);
    bool IsOnLine(const ZoneInfo& zone, QPoint point) const;
    int FindZoneAt(QPoint point) const;

    ImageCanvas& m_canvas;
    TVListCtrl* m_list;
    CLineTracker m_line;
    std::optional<Drag> m_drag;
    int m_selected = -1;
    bool m_lineMode = false;
};
