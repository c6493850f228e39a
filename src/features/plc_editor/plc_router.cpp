#include "features/plc_editor/plc_router.h"

#include "features/plc_editor/plc_geometry.h"

#include <algorithm>
#include <array>
#include <unordered_map>

namespace {

constexpr int Step = PLCLayout::PinStub;
constexpr int RightmostDetour = PLCLayout::SheetWidth;
constexpr int DeepestDetour = 3000;

struct Span {
    int from = 0;
    int to = 0;

    bool Overlaps(const Span& other) const { return std::max(from, other.from) < std::min(to, other.to); }
};

Span OrderedSpan(int from, int to)
{
    return {std::min(from, to), std::max(from, to)};
}

/// Which ends of a segment may touch an item, because a pin sticks out there.
enum class Shorten {
    None,
    Start,
    End,
    Both
};

/// What lies in the way of lines in one direction. A lane is a row for horizontal lines and a column for vertical
/// ones. The search asks millions of times, so a lane remembers its items.
class Lanes {
public:
    Lanes(const PLCModule& module, bool horizontal)
    {
        for (const PLCItem& item : module.items) {
            if (item.kind == PLC_ITEM_COMMENT)
                continue;
            const Rect r = NormalizedRect(GetObstacleRect(item.rect));
            if (horizontal)
                m_items.push_back({{r.top, r.bottom}, {r.left, r.right}});
            else
                m_items.push_back({{r.left, r.right}, {r.top, r.bottom}});
        }
    }

    bool SegmentBlocked(int lane, int from, int to, Shorten shorten, Point start)
    {
        const Span line = from == to ? Span{from - 1, to + 1} : OrderedSpan(from, to);
        const Lane& obstacles = At(lane);
        const Span shortened =
            OrderedSpan(line.from + (shorten == Shorten::Start || shorten == Shorten::Both ? Step : 0),
                        line.to - (shorten == Shorten::End || shorten == Shorten::Both ? Step : 0));
        return std::ranges::any_of(obstacles.items, [&](const Span& item) { return item.Overlaps(shortened); }) ||
               std::ranges::any_of(obstacles.wires,
                                   [&](const Wire& wire) { return wire.start != start && wire.span.Overlaps(line); });
    }

    void AddWire(int lane, int from, int to, Point start)
    {
        for (const int near : {lane - 1, lane, lane + 1})
            At(near).wires.push_back({start, OrderedSpan(from, to)});
    }

private:
    struct Item {
        Span across;
        Span along;
    };

    struct Wire {
        Point start;
        Span span;
    };

    struct Lane {
        std::vector<Span> items;
        std::vector<Wire> wires;
    };

    Lane& At(int lane)
    {
        const auto [place, isNew] = m_lanes.try_emplace(lane);
        if (isNew) {
            for (const Item& item : m_items) {
                if (item.across.Overlaps({lane - 1, lane + 1}))
                    place->second.items.push_back(item.along);
            }
        }
        return place->second;
    }

    std::vector<Item> m_items;
    std::unordered_map<int, Lane> m_lanes;
};

class Router {
public:
    Router(const PLCModule& module, int rowHeight)
        : m_rows(module, true), m_columns(module, false), m_rowHeight(std::max(1, rowHeight))
    {
    }

    std::vector<Rect> RouteConnection(Point from, Point to)
    {
        m_start = from;
        m_end = to;
        m_lastPieces.clear();
        std::vector<Rect> way = FindWay();
        for (const Rect& piece : way) {
            if (piece.top == piece.bottom)
                m_rows.AddWire(piece.top, piece.left, piece.right, from);
            if (piece.left == piece.right)
                m_columns.AddWire(piece.left, piece.top, piece.bottom, from);
        }
        return way;
    }

private:
    std::vector<Rect> FindWay()
    {
        const Rect straight{m_start.x, m_start.y, m_end.x, m_end.y};
        if (m_start.x < m_end.x) {
            if (m_start.y == m_end.y) {
                if (!IsRowBlocked(m_start.y, m_start.x, m_end.x, Shorten::Both))
                    return {straight};
            } else if (const std::optional<int> column = TryThreeSegmentRoute(m_start)) {
                return ThreeSegments(m_start, *column);
            }
        }
        std::vector<Rect> detour = TryFiveSegmentRoute();
        return detour.empty() ? std::vector{straight} : detour;
    }

    bool IsRowBlocked(int y, int from, int to, Shorten shorten)
    {
        return m_rows.SegmentBlocked(y, from, to, shorten, m_start);
    }

    bool IsColumnBlocked(int x, int from, int to)
    {
        return m_columns.SegmentBlocked(x, from, to, Shorten::None, m_start);
    }

    /// Of the last piece, from that column to the input. Every detour asks for the same ones.
    bool IsLastPieceBlocked(int column)
    {
        const auto [place, isNew] = m_lastPieces.try_emplace(column, false);
        if (isNew)
            place->second = IsRowBlocked(m_end.y, column, m_end.x, Shorten::End);
        return place->second;
    }

    std::vector<Rect> ThreeSegments(Point from, int column) const
    {
        return {
            {from.x, from.y, column, from.y}, {column, from.y, column, m_end.y}, {column, m_end.y, m_end.x, m_end.y}};
    }

    /// The column in which a way from there to the input changes rows. The search goes outwards from the middle, in
    /// turns to the left and to the right.
    std::optional<int> TryThreeSegmentRoute(Point from)
    {
        const bool isForward = m_end.x > from.x;
        const int middle = isForward ? from.x + (m_end.x - from.x) / 2 : m_end.x - 5 * Step;
        if (!isForward && IsRowBlocked(from.y, from.x, middle, Shorten::None))
            return std::nullopt;
        bool isLeftOpen = true;
        bool isRightOpen = true;
        int last = middle;
        for (int pass = 2;; ++pass) {
            const bool toRight = pass % 2 == 1;
            bool& isOpen = toRight ? isRightOpen : isLeftOpen;
            if (!isOpen)
                continue;
            const int column = middle + (toRight ? 1 : -1) * pass / 2 * Step;
            isOpen = toRight ? column >= from.x + Step && last < m_end.x - Step : column >= 0 && last < from.x - Step;
            if (!isLeftOpen && !isRightOpen)
                return std::nullopt;
            last = column;
            if (!IsLastPieceBlocked(column) && !IsRowBlocked(from.y, from.x, column, Shorten::Start) &&
                !IsColumnBlocked(column, from.y, m_end.y))
                return column;
        }
    }

    /// Out to the right, up or down, and from there with three more pieces.
    std::vector<Rect> TryFiveSegmentRoute()
    {
        int column = m_start.x + 2 * Step;
        do {
            column += Step;
            if (IsRowBlocked(m_start.y, m_start.x, column, Shorten::Start))
                return {};
            for (const int direction : {-1, 1}) {
                const int step = direction * m_rowHeight;
                for (int y = m_start.y + 2 * step; y > 0 || direction > 0; y += step) {
                    if (y >= m_start.y + DeepestDetour || IsColumnBlocked(column, m_start.y, y))
                        break;
                    const Point corner{column, y};
                    if (const std::optional<int> next = TryThreeSegmentRoute(corner)) {
                        std::vector<Rect> way{{m_start.x, m_start.y, column, m_start.y},
                                              {column, m_start.y, column, y}};
                        std::ranges::copy(ThreeSegments(corner, *next), std::back_inserter(way));
                        return way;
                    }
                }
            }
        } while (column < RightmostDetour);
        return {};
    }

    Lanes m_rows;
    Lanes m_columns;
    int m_rowHeight;
    Point m_start;
    Point m_end;
    std::unordered_map<int, bool> m_lastPieces;
};

} // namespace

std::vector<PLCELineInfo> RouteConnections(const PLCModule& module, int rowHeight)
{
    Router router(module, rowHeight);
    std::vector<PLCELineInfo> routes;
    for (int index = 0; index < std::ssize(module.connections); ++index) {
        const PLCItemConnection& wire = module.connections[index];
        const auto start = PinPoint(module.items[wire.sourceItem], wire.outputSide, wire.outputPin);
        const auto end = PinPoint(module.items[wire.targetItem], wire.inputSide, wire.inputPin);
        if (start && end)
            routes.push_back({index, *start, *end, router.RouteConnection(*start, *end)});
    }
    return routes;
}
