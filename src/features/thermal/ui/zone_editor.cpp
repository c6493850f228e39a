#include "features/thermal/ui/zone_editor.h"

#include "common/format.h"
#include "common/numbers/number_scanner.h"
#include "common/numbers/number_text.h"
#include "common/numbers/numeric.h"
#include "common/numbers/value_format.h"
#include "common/prompts.h"
#include "common/texts.h"
#include "features/thermal/texts.h"
#include "features/thermal/ui/image_canvas.h"
#include "features/thermal/ui/thermal_dialogs.h"
#include "features/thermal/zone_editing.h"
#include "toolkit/controls/control_id.h"
#include "toolkit/controls/x_button.h"
#include "toolkit/dialogs/texts.h"
#include "toolkit/lists/x_list_ctrl.h"
#include "toolkit/paint/primitives.h"
#include "workbench/texts.h"

#include <QBoxLayout>
#include <QPainter>

namespace {

constexpr int HandleSize = 6;

enum class ZoneColumn {
    Zone,
    Type,
    Computation,
    Emissivity,
    X1,
    Y1,
    X2,
    Y2
};

std::optional<ZoneField> FieldOf(ZoneColumn column)
{
    switch (column) {
    case ZoneColumn::Emissivity:
        return ZoneField::Emissivity;
    case ZoneColumn::X1:
        return ZoneField::X1;
    case ZoneColumn::Y1:
        return ZoneField::Y1;
    case ZoneColumn::X2:
        return ZoneField::X2;
    case ZoneColumn::Y2:
        return ZoneField::Y2;
    default:
        return std::nullopt;
    }
}

bool HasOptions(const ZoneInfo& zone)
{
    return zone.computation == ZoneComputation::Maximum || zone.computation == ZoneComputation::Minimum;
}

/// A picture of the zone's shape.
void DrawZoneSymbol(QPainter& painter, const QRect& cell, const ZoneInfo& zone)
{
    constexpr int Gap = 3;
    constexpr Color Filling = 0xE0E0E0;
    const int side = std::max(cell.height() - 2 * Gap, 1);
    QRect square(0, 0, side, side);
    square.moveCenter(cell.center());
    painter.setPen(zone.computation == ZoneComputation::Ignore ? Qt::red : Qt::black);
    if (zone.kind == ZoneKind::Rectangle) {
        painter.fillRect(square, ToQColor(Filling));
        painter.setBrush(Qt::NoBrush);
        painter.drawRect(square.adjusted(0, 0, -1, -1));
    } else if (zone.kind == ZoneKind::Line) {
        painter.drawLine(square.bottomLeft(), square.topRight());
        painter.drawLine(square.bottomLeft() + QPoint(1, 0), square.topRight() + QPoint(1, 0));
    } else {
        painter.drawLine(square.left(), square.center().y(), square.right(), square.center().y());
        painter.drawLine(square.center().x(), square.top(), square.center().x(), square.bottom());
    }
}

} // namespace

/// The zones as rows. It belongs to the editor.
class TVListCtrl : public XListCtrl {
public:
    TVListCtrl(ZoneEditor& editor, ImageCanvas& canvas) : m_editor(editor), m_canvas(canvas)
    {
        constexpr int RowHeight = 18;
        setObjectName(QString::number(ZoneEditor::IdList));
        setSelectionMode(QAbstractItemView::SingleSelection);
        SetRowHeight(RowHeight);
        gridLines = true;
        headerChecks = false;
        keyboardNavigation = true;
        const bool hasRows = Image().hasRows;
        Add(ZoneColumn::Zone, LoadResourceText(text::ZoneColumn), 60, Qt::AlignHCenter);
        if (hasRows)
            Add(ZoneColumn::Type, LoadResourceText(text::GridType), 40);
        Add(ZoneColumn::Computation, LoadResourceText(text::ZoneComputationColumn), 110);
        Add(ZoneColumn::Emissivity, LoadResourceText(text::EmissivityColumn), 75);
        Add(ZoneColumn::X1, "X1", 55);
        if (hasRows)
            Add(ZoneColumn::Y1, "Y1", 55);
        Add(ZoneColumn::X2, "X2", 55);
        if (hasRows)
            Add(ZoneColumn::Y2, "Y2", 55);
    }

    void Fill(int row)
    {
        constexpr int Choices = 4;
        const ZoneInfo& zone = Image().zones.at(static_cast<std::size_t>(row));
        const bool ignored = zone.computation == ZoneComputation::Ignore;
        for (int column = 0; column < std::ssize(m_columns); ++column) {
            const ZoneColumn kind = m_columns[static_cast<std::size_t>(column)];
            if (kind == ZoneColumn::Zone) {
                SetCellCheck(row, column, row == m_editor.SelectedZone());
            } else if (kind == ZoneColumn::Computation) {
                SetCellCombo(row, column, true,
                             {LoadResourceText(text::ZoneMean), LoadResourceText(text::MaximumColumn),
                              LoadResourceText(text::MinimumColumn), LoadResourceText(text::IgnoreChoice)},
                             Choices, static_cast<int>(zone.computation));
                SetCellButton(row, column, ButtonZone::RightEnd);
                EnableCellButton(row, column, HasOptions(zone));
            } else if (const std::optional<ZoneField> field = FieldOf(kind)) {
                const bool used = !ignored || field != ZoneField::Emissivity;
                SetCellText(row, column, used ? NumberText(zone, *field) : QString());
                SetCellEditable(row, column, used);
            }
        }
    }

protected:
    void OnCellChoiceSelected(int row, int column, int index) override
    {
        ZoneInfo* zone = ZoneOf(row);
        if (!zone || Kind(column) != ZoneColumn::Computation)
            return;
        zone->computation = static_cast<ZoneComputation>(std::clamp(index, 0, 3));
        Fill(row);
        m_canvas.update();
    }

    void OnCellCheckChanged(int row, int /*column*/, bool /*checked*/) override { m_editor.Select(row); }

    bool OnCellEditEnd(int row, int column, QString& text) override
    {
        ZoneInfo* zone = ZoneOf(row);
        const std::optional<ZoneField> field = FieldOf(Kind(column));
        // Its two decimals would move a zone that nobody has changed.
        if (!zone || !field || text == NumberText(*zone, *field))
            return false;
        bool isNumber = false;
        const double typed = ParseFloatValue(text, &isNumber);
        if (!isNumber || text.trimmed().isEmpty()) {
            BeepDefault();
            text = QString::number(TruncateToInt(ZoneFieldValue(Image(), *zone, *field)));
            return true;
        }
        SetZoneField(Image(), *zone, *field, typed);
        m_canvas.renderer.record.ComputeZoneOverlaps();
        Fill(row);
        m_canvas.update();
        text = NumberText(*zone, *field);
        return true;
    }

    bool OnCellButton(int row, int column, QString& /*text*/) override
    {
        if (Kind(column) == ZoneColumn::Computation)
            m_editor.EditZoneComputation(row);
        return false;
    }

    void OnCellDrawn(int row, int column, QPainter& painter, const QRect& rect) override
    {
        if (const ZoneInfo* zone = ZoneOf(row); zone && Kind(column) == ZoneColumn::Type)
            DrawZoneSymbol(painter, rect, *zone);
    }

private:
    ThermoViewSettings& Image() const { return m_canvas.renderer.record; }

    ZoneInfo* ZoneOf(int row) const
    {
        std::vector<ZoneInfo>& zones = Image().zones;
        return row >= 0 && row < std::ssize(zones) ? &zones[static_cast<std::size_t>(row)] : nullptr;
    }

    ZoneColumn Kind(int column) const
    {
        return column < 0 || column >= std::ssize(m_columns) ? ZoneColumn::Zone
                                                             : m_columns[static_cast<std::size_t>(column)];
    }

    QString NumberText(const ZoneInfo& zone, ZoneField field) const
    {
        constexpr int Width = 10, Decimals = 2;
        return FormatMeasurementValueString(ZoneFieldValue(Image(), zone, field), Width, Decimals, ValueFormat::Compact)
            .trimmed();
    }

    void Add(ZoneColumn kind, const QString& heading, int width, Qt::Alignment alignment = Qt::AlignLeft)
    {
        m_columns.push_back(kind);
        AddColumn(heading, width, alignment);
    }

    ZoneEditor& m_editor;
    ImageCanvas& m_canvas;
    std::vector<ZoneColumn> m_columns;
};

std::optional<ZoneGrip> HitZoneFrame(const Rect& frame, QPoint point)
{
    if (point.x() < frame.left || point.x() > frame.right || point.y() < frame.top || point.y() > frame.bottom)
        return std::nullopt;
    // Opposite edges of a small frame leave something to grip between them.
    const int reachX = std::min(HandleSize, frame.Width() / 4);
    const int reachY = std::min(HandleSize, frame.Height() / 4);
    const ZoneGrip grip{.left = point.x() - frame.left < reachX,
                        .top = point.y() - frame.top < reachY,
                        .right = frame.right - point.x() < reachX,
                        .bottom = frame.bottom - point.y() < reachY};
    return grip == ZoneGrip() ? ZoneGrip{true, true, true, true} : grip;
}

Rect DragZoneFrame(const Rect& frame, const ZoneGrip& grip, QPoint shift, const Rect& bounds)
{
    const auto drag = [](int& start, int& end, bool dragsStart, bool dragsEnd, int by, int first, int last) {
        if (dragsStart && dragsEnd)
            by = std::clamp(by, std::min(first - start, 0), std::max(last - end, 0));
        start = dragsStart ? std::clamp(start + by, first, std::max(last, first)) : start;
        end = dragsEnd ? std::clamp(end + by, first, std::max(last, first)) : end;
        if (start > end)
            std::swap(start, end);
    };
    Rect result = frame;
    drag(result.left, result.right, grip.left, grip.right, shift.x(), bounds.left, bounds.right - 1);
    drag(result.top, result.bottom, grip.top, grip.bottom, shift.y(), bounds.top, bounds.bottom - 1);
    return result;
}

ZoneEditor::ZoneEditor(ImageCanvas& canvas) : m_canvas(canvas), m_list(new TVListCtrl(*this, canvas))
{
    constexpr int ButtonWidth = 120;
    auto* layout = new QVBoxLayout(this);
    layout->setContentsMargins({});
    layout->setSpacing(2);
    layout->addWidget(m_list);
    auto* buttons = new QHBoxLayout;
    layout->addLayout(buttons);
    const auto addButton = [&](int id, const Text& caption, std::function<void()>& action) {
        auto* button = new XButton(caption, this);
        button->setObjectName(QString::number(id));
        button->setFixedWidth(ButtonWidth);
        connect(button, &QPushButton::clicked, this, [&action] {
            if (action)
                action();
        });
        buttons->addWidget(button);
    };
    addButton(IdSave, text::SaveButton, onSave);
    buttons->addStretch();
    addButton(IdCancel, text::RequestCancelButton, onCancel);
    m_line.SetGrid({1, 1});
}

std::vector<ZoneInfo>& ZoneEditor::Zones() const
{
    return m_canvas.renderer.record.zones;
}

ZoneInfo* ZoneEditor::Selected() const
{
    return m_selected >= 0 && m_selected < std::ssize(Zones()) ? &Zones()[static_cast<std::size_t>(m_selected)]
                                                               : nullptr;
}

bool ZoneEditor::ZonesShown() const
{
    return m_canvas.renderer.record.displayFlags.Has(ThermalDisplayFlag::ShowZones);
}

void ZoneEditor::FillZoneList(int row)
{
    const int count = static_cast<int>(Zones().size());
    if (row >= 0 && row < count && m_list->GetItemCount() == count) {
        m_list->Fill(row);
        return;
    }
    m_list->DeleteAllRowsAndData();
    for (int zone = 0; zone < count; ++zone) {
        m_list->InsertRow(zone, Format("Z%d", zone + 1));
        m_list->Fill(zone);
    }
}

void ZoneEditor::Select(int zone)
{
    m_selected = zone;
    for (int row = 0; row < m_list->GetItemCount(); ++row)
        m_list->SetCellCheck(row, 0, row == zone);
    m_canvas.update();
}

void ZoneEditor::ZonesChanged()
{
    m_canvas.renderer.record.ComputeZoneOverlaps();
    FillZoneList();
    m_canvas.update();
}

void ZoneEditor::AddRectangles()
{
    const std::optional<QString> answer = ShowInputWindow({.caption = text::NumberOfNewZones, .preset = "1"});
    if (!answer)
        return;
    const int added = InsertZones(m_canvas.renderer.record, LeadingInt(answer->section(u',', 0, 0)),
                                  LeadingInt(answer->section(u',', 1, 1)));
    m_selected = added >= 0 ? added : -1;
    ZonesChanged();
}

void ZoneEditor::StartLine()
{
    m_lineMode = true;
    m_canvas.setCursor(Qt::CrossCursor);
}

void ZoneEditor::DeleteZone()
{
    if (!Selected())
        return;
    Zones().erase(Zones().begin() + m_selected);
    m_selected = -1;
    ZonesChanged();
}

void ZoneEditor::DuplicateZone()
{
    if (const ZoneInfo* zone = Selected()) {
        ZoneInfo copy = *zone;
        copy.formerRow = {};
        Zones().insert(Zones().begin() + m_selected, copy);
        ++m_selected;
        ZonesChanged();
    }
}

void ZoneEditor::EditZoneComputation(int zone)
{
    if (zone < 0 || zone >= std::ssize(Zones()) || !HasOptions(Zones()[static_cast<std::size_t>(zone)]))
        return;
    ZoneInfo edited = Zones()[static_cast<std::size_t>(zone)];
    const QPointer<ZoneEditor> open = this;
    if (DialogTVComputationOptions(edited).DoModal() == IdOk && open)
        Zones().at(static_cast<std::size_t>(zone)) = edited;
}

bool ZoneEditor::IsOnLine(const ZoneInfo& zone, QPoint point) const
{
    CLineTracker line;
    line.line = m_canvas.renderer.ZoneScreenLine(zone);
    return line.HitTest(point) != CLineTracker::Part::Nothing;
}

int ZoneEditor::FindZoneAt(QPoint point) const
{
    for (int zone = 0; zone < std::ssize(Zones()); ++zone) {
        const ZoneInfo& info = Zones()[static_cast<std::size_t>(zone)];
        if (info.kind == ZoneKind::Line) {
            if (IsOnLine(info, point))
                return zone;
        } else {
            const Rect rect = m_canvas.renderer.ZoneScreenRect(info);
            const int reach = info.kind == ZoneKind::Spot ? HandleSize : 0;
            if (rect.Inflated(reach, reach).Contains({point.x(), point.y()}))
                return zone;
        }
    }
    return -1;
}

void ZoneEditor::DrawNewLine(QPoint point)
{
    constexpr int ShortestLine = 20;
    m_lineMode = false;
    const QPointer<ZoneEditor> open = this;
    const bool drawn = m_line.TrackRubberBand(m_canvas, point);
    if (!open)
        return;
    m_canvas.unsetCursor();
    const QLine line = m_line.line;
    if (!drawn || (std::abs(line.dx()) <= ShortestLine && std::abs(line.dy()) <= ShortestLine))
        return;
    ZoneInfo zone{.kind = ZoneKind::Line};
    m_canvas.renderer.ScreenRectToZone({line.x1(), line.y1(), line.x2(), line.y2()}, zone);
    NormalizeZone(zone);
    Zones().push_back(zone);
    m_selected = static_cast<int>(Zones().size()) - 1;
    ZonesChanged();
}

bool ZoneEditor::TrackLine(int zone, QPoint point)
{
    const QLine before = m_canvas.renderer.ZoneScreenLine(Zones()[static_cast<std::size_t>(zone)]);
    const QPointer<ZoneEditor> open = this;
    const bool hit = m_line.SetLine(m_canvas, point, before, m_canvas.renderer.imageRect);
    if (!open || !hit)
        return false;
    if (m_line.line != before) {
        ZoneInfo& moved = Zones()[static_cast<std::size_t>(zone)];
        const QLine& line = m_line.line;
        m_canvas.renderer.ScreenRectToZone({line.x1(), line.y1(), line.x2(), line.y2()}, moved);
        NormalizeZone(moved);
        m_canvas.renderer.record.ComputeZoneOverlaps();
        FillZoneList(zone);
        if (onLineMoved)
            onLineMoved(zone);
    }
    return true;
}

void ZoneEditor::OnMousePress(QPoint point)
{
    if (m_lineMode) {
        DrawNewLine(point);
        return;
    }
    if (!ZonesShown() || m_line.IsTracking())
        return;
    // A click within the selected zone keeps it, also below another.
    const ZoneInfo* selected = Selected();
    const bool keeps = selected && (selected->kind == ZoneKind::Line
                                        ? IsOnLine(*selected, point)
                                        : HitZoneFrame(m_canvas.renderer.ZoneScreenRect(*selected), point).has_value());
    const int hit = keeps ? m_selected : FindZoneAt(point);
    Select(hit);
    if (hit < 0)
        return;
    const ZoneInfo& zone = Zones()[static_cast<std::size_t>(hit)];
    if (zone.kind == ZoneKind::Line) {
        TrackLine(hit, point);
        return;
    }
    const Rect frame = m_canvas.renderer.ZoneScreenRect(zone);
    const ZoneGrip whole{true, true, true, true};
    const ZoneGrip grip = zone.kind == ZoneKind::Spot ? whole : HitZoneFrame(frame, point).value_or(whole);
    m_drag = Drag{grip, point, frame, frame};
}

void ZoneEditor::OnMouseMove(QPoint point)
{
    if (m_lineMode)
        return;
    if (m_drag) {
        m_drag->now = DragZoneFrame(m_drag->before, m_drag->grip, point - m_drag->start, m_canvas.renderer.imageRect);
        if (!m_canvas.renderer.record.hasRows) {
            m_drag->now.top = m_drag->before.top;
            m_drag->now.bottom = m_drag->before.bottom;
        }
        m_canvas.update();
        return;
    }
    const ZoneInfo* zone = ZonesShown() ? Selected() : nullptr;
    if (zone && zone->kind == ZoneKind::Line) {
        m_line.line = m_canvas.renderer.ZoneScreenLine(*zone);
        if (m_line.OnSetCursor(m_canvas, point))
            return;
    }
    const std::optional<ZoneGrip> grip = zone && zone->kind == ZoneKind::Rectangle
                                             ? HitZoneFrame(m_canvas.renderer.ZoneScreenRect(*zone), point)
                                             : std::nullopt;
    if (!grip)
        m_canvas.unsetCursor();
    else if (grip->IsMove())
        m_canvas.setCursor(Qt::SizeAllCursor);
    else if ((grip->left && grip->top) || (grip->right && grip->bottom))
        m_canvas.setCursor(Qt::SizeFDiagCursor);
    else if ((grip->left || grip->right) && (grip->top || grip->bottom))
        m_canvas.setCursor(Qt::SizeBDiagCursor);
    else
        m_canvas.setCursor(grip->left || grip->right ? Qt::SizeHorCursor : Qt::SizeVerCursor);
}

void ZoneEditor::OnMouseRelease(QPoint /*point*/)
{
    const std::optional<Drag> drag = std::exchange(m_drag, std::nullopt);
    ZoneInfo* zone = Selected();
    if (!drag || !zone || drag->now == drag->before)
        return;
    m_canvas.renderer.ScreenRectToZone(drag->now, *zone);
    NormalizeZone(*zone);
    m_canvas.renderer.record.ComputeZoneOverlaps();
    FillZoneList(m_selected);
    m_canvas.update();
}

void ZoneEditor::Draw(QPainter& painter)
{
    const ZoneInfo* zone = ZonesShown() ? Selected() : nullptr;
    if (!zone)
        return;
    const PainterState state(painter);
    if (zone->kind == ZoneKind::Line) {
        if (!m_line.IsTracking())
            m_line.line = m_canvas.renderer.ZoneScreenLine(*zone);
        m_line.showHandles = true;
        m_line.Draw(painter, false);
        return;
    }
    const Rect frame = m_drag ? m_drag->now : m_canvas.renderer.ZoneScreenRect(*zone);
    painter.setPen(m_drag ? QPen(Qt::black, 1, Qt::DashLine) : QPen(Qt::black));
    DrawRectOutline(painter, frame.left, frame.top, frame.right, frame.bottom);
    if (zone->kind == ZoneKind::Spot)
        return;
    const auto handle = [&](int x, int y) { painter.fillRect(QRect(x, y, HandleSize, HandleSize), Qt::black); };
    for (const int x : {frame.left, (frame.left + frame.right - HandleSize) / 2, frame.right - HandleSize + 1}) {
        for (const int y : {frame.top, (frame.top + frame.bottom - HandleSize) / 2, frame.bottom - HandleSize + 1}) {
            if (x != (frame.left + frame.right - HandleSize) / 2 || y != (frame.top + frame.bottom - HandleSize) / 2)
                handle(x, y);
        }
    }
}
