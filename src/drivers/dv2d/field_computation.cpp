#include "drivers/dv2d/field_computation.h"

#include <algorithm>
#include <cmath>

namespace {

/// The lattice on which lines are traced has at least so many cells to a side; between them, lines are straight.
constexpr int LeastLatticeSide = 100;
constexpr int CellsPerPoint = 4;

/// Exact at both ends, also where the other one has no value.
float Blend(float first, float second, float part)
{
    return part == 0 ? first : part == 1 ? second : first + (second - first) * part;
}

/// Where a position of the image lies between two points.
struct Place {
    int first;
    int second;
    float part;
};

std::vector<Place> PlacesOf(int positions, int points)
{
    std::vector<Place> places;
    places.reserve(positions);
    for (int position = 0; position < positions; ++position) {
        const double at = positions > 1 ? static_cast<double>(position) * (points - 1) / (positions - 1) : 0;
        const int first = static_cast<int>(at);
        places.push_back({first, std::min(first + 1, points - 1), static_cast<float>(at - first)});
    }
    return places;
}

void Interpolate(const PointMatrix& points, int width, int height, std::span<float> target)
{
    const std::vector<Place> columns = PlacesOf(width, points.columns);
    std::vector<float> row(points.columns);
    auto next = target.begin();
    for (const Place& line : PlacesOf(height, points.rows)) {
        const float* const above = points.values.data() + std::ptrdiff_t{line.first} * points.columns;
        const float* const below = points.values.data() + std::ptrdiff_t{line.second} * points.columns;
        for (int column = 0; column < points.columns; ++column)
            row[column] = Blend(above[column], below[column], line.part);
        for (const Place& column : columns)
            *next++ = Blend(row[column.first], row[column.second], column.part);
    }
}

/// Follows one level through a lattice of values. A line crosses the sides of the lattice's cells.
class LevelTracer {
public:
    LevelTracer(std::span<const float> values, int columns, int rows, float level)
        : m_values(values), m_columns(columns), m_level(level), m_links(2 * values.size(), {NoSide, NoSide})
    {
        for (int row = 0; row + 1 < rows; ++row) {
            for (int column = 0; column + 1 < columns; ++column)
                LinkCell(column, row);
        }
    }

    /// Calls `take` with the points of each line, in cells of the lattice, and whether it is open.
    template <class Take>
    void TakeLines(Take take)
    {
        for (const bool open : {true, false}) {
            for (int side = 0; side < std::ssize(m_links); ++side) {
                if (m_links[side][0] != NoSide && (!open || m_links[side][1] == NoSide))
                    take(Follow(side), open);
            }
        }
    }

private:
    using Crossing = std::pair<double, double>;
    static constexpr int NoSide = -1;

    float At(int column, int row) const { return m_values[std::size_t(row) * m_columns + column]; }
    bool IsAbove(int column, int row) const { return At(column, row) >= m_level; }
    int SideRight(int column, int row) const { return 2 * (row * m_columns + column); }
    int SideDown(int column, int row) const { return SideRight(column, row) + 1; }

    void Link(int first, int second)
    {
        for (const auto [from, to] : {std::pair(first, second), std::pair(second, first)})
            m_links[from][m_links[from][0] == NoSide ? 0 : 1] = to;
    }

    void LinkCell(int column, int row)
    {
        const float sum = At(column, row) + At(column + 1, row) + At(column, row + 1) + At(column + 1, row + 1);
        if (std::isnan(sum))
            return;
        const bool corners[] = {IsAbove(column, row), IsAbove(column + 1, row), IsAbove(column + 1, row + 1),
                                IsAbove(column, row + 1)};
        const int sides[] = {SideRight(column, row), SideDown(column + 1, row), SideRight(column, row + 1),
                             SideDown(column, row)};
        std::array<int, 4> crossed;
        int count = 0;
        for (int side = 0; side < 4; ++side) {
            if (corners[side] != corners[(side + 1) % 4])
                crossed[count++] = sides[side];
        }
        if (count == 2)
            Link(crossed[0], crossed[1]);
        if (count < 4)
            return;
        // A saddle: the middle tells which corners belong together.
        const bool joinsFirst = (sum / 4 >= m_level) == corners[0];
        Link(sides[0], sides[joinsFirst ? 1 : 3]);
        Link(sides[2], sides[joinsFirst ? 3 : 1]);
    }

    Crossing CrossingOf(int side) const
    {
        const int column = side / 2 % m_columns;
        const int row = side / 2 / m_columns;
        const bool down = side % 2 != 0;
        const float first = At(column, row);
        const double part = (m_level - first) / (At(column + !down, row + down) - first);
        return {column + (down ? 0 : part), row + (down ? part : 0)};
    }

    std::vector<Crossing> Follow(int side)
    {
        std::vector<Crossing> line;
        for (int before = NoSide; side != NoSide;) {
            line.push_back(CrossingOf(side));
            const std::array<int, 2> links = std::exchange(m_links[side], {NoSide, NoSide});
            const int next = links[0] != before || before == NoSide ? links[0] : links[1];
            before = std::exchange(side, next);
            if (side != NoSide && m_links[side][0] == NoSide)
                break;
        }
        return line;
    }

    const std::span<const float> m_values;
    const int m_columns;
    const float m_level;
    /// Of each side, the next ones of its line.
    std::vector<std::array<int, 2>> m_links;
};

} // namespace

bool InterpolateField(const PointMatrix& points, int width, int height, std::span<float> pixels)
{
    if (!points.IsComplete() || std::ssize(pixels) != std::int64_t{width} * height) {
        std::ranges::fill(pixels, NoTemperature);
        return false;
    }
    Interpolate(points, width, height, pixels);
    if (std::ranges::none_of(points.values, [](float value) { return std::isnan(value); }))
        return true;
    std::ranges::replace_if(
        pixels, [](float pixel) { return std::isnan(pixel); }, NoTemperature);
    return false;
}

std::vector<IsoInfo> TraceIsolines(const PointMatrix& points, int width, int height, const IsolineRequest& request)
{
    std::vector<IsoInfo> lines;
    if (!points.IsComplete() || request.most <= 0 || request.distance <= 0 || width < 2 || height < 2)
        return lines;
    const int columns = std::min(width, std::max(LeastLatticeSide, points.columns * CellsPerPoint) + 1);
    const int rows = std::min(height, std::max(LeastLatticeSide, points.rows * CellsPerPoint) + 1);
    std::vector<float> lattice(std::size_t(columns) * rows);
    Interpolate(points, columns, rows, lattice);

    float lowest = std::numeric_limits<float>::max();
    float highest = std::numeric_limits<float>::lowest();
    for (const float value : points.values) {
        lowest = std::fmin(lowest, value);
        highest = std::fmax(highest, value);
    }
    const double across = static_cast<double>(width) / (columns - 1);
    const double down = static_cast<double>(height) / (rows - 1);
    const double firstStep = std::floor(lowest / request.distance) + 1;
    for (int count = 0; count < request.most; ++count) {
        const auto level = static_cast<float>((firstStep + count) * request.distance);
        if (!(level < highest))
            break;
        LevelTracer(lattice, columns, rows, level).TakeLines([&](const auto& crossings, bool open) {
            IsoInfo line{.openLine = open, .level = level, .points = {}};
            for (const auto& [x, y] : crossings) {
                const Point point{static_cast<int>(std::lround(x * across)), static_cast<int>(std::lround(y * down))};
                if (line.points.empty() || point != line.points.back())
                    line.points.push_back(point);
            }
            if (line.points.size() > 1)
                lines.push_back(std::move(line));
        });
    }
    return lines;
}

void OrientIsolines(const ThermoViewSettings& image, std::vector<IsoInfo>& lines)
{
    using enum ThermalImageFlag;
    const int right = image.sensorWidth;
    const int bottom = image.sensorHeight;
    for (IsoInfo& line : lines) {
        for (Point& point : line.points) {
            if (image.imageFlags.Has(FlipHorizontal))
                point.x = right - point.x;
            if (image.imageFlags.Has(FlipVertical))
                point.y = bottom - point.y;
            if (image.imageFlags.Has(RotateLeft))
                point = {point.y, right - point.x};
            else if (image.imageFlags.Has(RotateRight))
                point = {bottom - point.y, point.x};
        }
    }
}
