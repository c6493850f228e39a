#include "engine/project/model/tables/user_curve_import.h"

#include "common/numbers/number_scanner.h"

#include <algorithm>
#include <cmath>

namespace {

std::optional<QByteArray> TakeCompleteLine(QByteArrayView& rest, int endOfLine)
{
    const auto* end = std::find(rest.begin(), rest.end(), static_cast<char>(endOfLine));
    if (end == rest.end())
        return std::nullopt;
    const QByteArrayView line(rest.begin(), end);
    rest = rest.sliced(line.size() + 1);
    return line.toByteArray();
}

std::optional<UserCurvePointInfo> ParsePoint(QByteArray line, const UserCurveImportLayout& layout)
{
    if (layout.decimalComma)
        line.replace(',', '.');
    NumberScanner scanner(line);
    UserCurvePointInfo point{.time = static_cast<double>(layout.intervalSeconds)};
    char separator = 0;
    if (!layout.fixedInterval && !(scanner.Read(point.time) && scanner.ReadChar(separator)))
        return std::nullopt;
    if (!scanner.Read(point.value) || !std::isfinite(point.time))
        return std::nullopt;
    if (!layout.fixedInterval && scanner.ReadChar(separator))
        scanner.Read(point.display);
    return point;
}

} // namespace

std::optional<std::vector<UserCurvePointInfo>> ImportUserCurvePoints(QByteArrayView content,
                                                                     const UserCurveImportLayout& layout)
{
    for (int line = 0; line < layout.linesToSkip; ++line) {
        if (!TakeCompleteLine(content, layout.endOfLine))
            return std::nullopt;
    }
    // Many programs write no line end behind the last line.
    const QByteArray lines = content.toByteArray() + static_cast<char>(layout.endOfLine);
    content = lines;
    std::vector<UserCurvePointInfo> points;
    for (;;) {
        content = content.sliced(std::clamp<qsizetype>(layout.charactersToSkip, 0, content.size()));
        const std::optional<QByteArray> line = TakeCompleteLine(content, layout.endOfLine);
        if (!line)
            return points;
        if (const std::optional<UserCurvePointInfo> point = ParsePoint(*line, layout))
            points.push_back(*point);
    }
}
