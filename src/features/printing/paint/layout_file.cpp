#include "features/printing/paint/layout_file.h"

#include "common/files/crc_trailer.h"
#include "common/files/file_content.h"
#include "common/files/path_substitutions.h"
#include "common/files/text_cursor.h"
#include "common/format.h"
#include "common/log/log.h"
#include "common/log/service_message.h"
#include "common/numbers/number_scanner.h"
#include "common/strings/hex_text.h"
#include "common/strings/number_lists.h"
#include "common/strings/stored_text.h"
#include "engine/audit/audit_trail.h"
#include "engine/project/daf/texts.h"
#include "engine/settings/startup/startup_settings.h"
#include "features/printing/texts.h"
#include "toolkit/paint/di_bitmap.h"

#include <algorithm>
#include <cmath>

namespace {

namespace key {
constexpr auto FileMark = "#ZELK LAYOUT";
constexpr auto Version = "#VERSION:";
constexpr auto PageStart = "#PAGESTART";
constexpr auto PageSize = "#PAGESIZE:";
constexpr auto Grid = "#GRID:";
constexpr auto Margins = "#MARGINS:";
constexpr auto Orientation = "#ORIENTATION:";
constexpr auto Pages = "#PAGES:";
constexpr auto Mode = "\001FRAMEMODE:";
constexpr auto PageNumbers = "\001PAGENUMBERS:";
constexpr auto PageEnd = "#PAGEEND";
constexpr auto ItemsStart = "#ITEMDATASTART";
constexpr auto ItemsEnd = "#ITEMDATAEND";
constexpr auto BlockStart = "#STARTBLOCK";
constexpr auto BlockEnd = "#ENDBLOCK";
constexpr auto Type = "#TYPE:";
constexpr auto Frame = "#FRAME:";
constexpr auto Colors = "#COLOR:";
constexpr auto Page = "#PAGE:";
constexpr auto ItemFlags = "#FLAGS:";
constexpr auto Data = "\001DATA:";
constexpr auto Font = "#FONT:";
constexpr auto FontSize = "#FONTSIZE:";
constexpr auto OldFontSize = "#FontPointSize:";
constexpr auto FrameData = "#FRAMEDATA:";
constexpr auto ItemText = "#TEXT:";
constexpr auto Embedded = "#EMBEDDED:";
constexpr auto FileName = "#FILENAME:";
constexpr auto AspectOn = "#ASPECT_ON:";
constexpr auto Legend = "#LEGEND:";
} // namespace key

/// Millimetres. Anything larger would overflow in a printer's pixels.
constexpr int LongestLength = 10000;
constexpr int FontNumbers = 13;

/// Moves to the line after the next `mark`.
bool SkipPast(TextCursor& cursor, QByteArrayView mark)
{
    const qsizetype at = cursor.Rest().indexOf(mark);
    if (at < 0)
        return false;
    cursor.Advance(at);
    cursor.SkipLine();
    return true;
}

/// False for more pages than a layout can have.
bool ReadPages(TextCursor& cursor, Layout& layout)
{
    int count = 0;
    int hasEntries = 0;
    const int numbers = ScanNumbers(cursor.TakeLine(), count, hasEntries);
    if (count > Layout::MaxPages)
        return false;
    layout.pages.assign(numbers == 1 ? std::max(count, 0) : 0, {});
    while (hasEntries && layout.PageCount() < count && !cursor.AtEnd()) {
        cursor.SkipLine();
        layout.pages.push_back({cursor.TakeText()});
        cursor.SkipLine();
        cursor.SkipLine();
    }
    return true;
}

bool ReadPageSection(TextCursor cursor, Layout& layout)
{
    if (!SkipPast(cursor, key::PageStart))
        return true;
    while (!cursor.AtEnd() && !cursor.StartsWith(key::PageEnd)) {
        const QByteArray line = cursor.TakeLine();
        auto& [left, top, right, bottom] = layout.margins;
        if (line.startsWith(key::PageSize))
            ScanNumbers(cursor.TakeLine(), layout.pageWidth, layout.pageHeight);
        else if (line.startsWith(key::Grid))
            ScanNumbers(cursor.TakeLine(), layout.gridX, layout.gridY);
        else if (line.startsWith(key::Margins))
            ScanNumbers(cursor.TakeLine(), left, top, right, bottom);
        else if (line.startsWith(key::Orientation))
            ScanNumbers(cursor.TakeLine(), layout.orientation);
        else if (line.startsWith(key::Mode))
            ScanNumbers(cursor.TakeLine(), layout.frameMode);
        else if (line.startsWith(key::PageNumbers))
            ScanNumbers(cursor.TakeLine(), layout.pageNumbers);
        else if (line.startsWith(key::Pages) && !ReadPages(cursor, layout))
            return false;
    }
    layout.gridX = std::clamp(layout.gridX, 0, LongestLength);
    layout.gridY = std::clamp(layout.gridY, 0, LongestLength);
    const auto isLength = [](int length) { return length > 0 && length <= LongestLength; };
    return isLength(layout.pageWidth) && isLength(layout.pageHeight);
}

void ReadFont(const QByteArray& line, LogicalFont& font)
{
    NumberScanner scanner(line);
    const int numbers = scanner.ReadList(',', font.height, font.width, font.escapement, font.orientation, font.weight,
                                         font.italic, font.underline, font.strikeOut, font.charSet, font.outPrecision,
                                         font.clipPrecision, font.quality, font.pitchAndFamily);
    if (numbers == FontNumbers && scanner.Skip(','))
        font.faceName = FromStoredText(scanner.Rest()).left(LogicalFont::MaxFaceNameLength);
}

void ReadFrameData(TextCursor& cursor, LayoutItem& item)
{
    item.frameId = NextFrameId();
    auto& options = item.frameOptions;
    unsigned columns = item.textColumns.Raw();
    ScanNumbers(cursor.TakeLine(), item.frameType, item.channelMode, options[0], options[1], options[2], options[3],
                options[4], options[5], item.reductionMode, item.reductionScans, item.reductionPages,
                item.useWindowLayout, columns);
    item.textColumns = Flags<FrameTextColumn>::FromRaw(columns);
    item.channels = ParseUIntList(cursor.TakeText());
    item.windowLayoutName = cursor.TakeText();
}

void ReadLegend(const QByteArray& line, LayoutItem& item)
{
    unsigned columns = 0;
    ScanNumbers(line, columns, item.legendRows);
    item.legendColumns = Flags<LegendColumn>::FromRaw(columns);
    item.legendRows = std::clamp(item.legendRows, 1, LayoutItem::MaxLegendRows);
}

void ReadItemValue(const QByteArray& line, TextCursor& cursor, LayoutItem& item)
{
    auto& values = item.dataValues;
    auto& reals = item.dataReals;
    if (line.startsWith(key::Type)) {
        ScanNumbers(cursor.TakeLine(), item.type);
    } else if (line.startsWith(key::Frame)) {
        ScanNumbers(cursor.TakeLine(), item.left, item.top, item.right, item.bottom);
    } else if (line.startsWith(key::Colors)) {
        item.fillColor = 0;
        ScanNumbers(cursor.TakeLine(), item.color, item.fillColor);
    } else if (line.startsWith(key::Page)) {
        ScanNumbers(cursor.TakeLine(), item.page);
    } else if (line.startsWith(key::ItemFlags)) {
        unsigned flags = 0;
        NumberScanner(cursor.TakeLine()).ReadHex(flags);
        item.flags = Flags<LayoutItemFlag>::FromRaw(flags);
    } else if (line.startsWith(key::Data)) {
        ScanNumbers(cursor.TakeLine(), values[0], values[1], values[2], values[3], item.lineWidth, reals[0], reals[1],
                    reals[2]);
    } else if (line.startsWith(key::ItemText)) {
        item.text = cursor.TakeText().left(LayoutItem::MaxTextLength);
    } else if (line.startsWith(key::Font)) {
        ReadFont(cursor.TakeLine(), item.font);
    } else if (line.startsWith(key::FontSize) || line.startsWith(key::OldFontSize)) {
        ScanNumbers(cursor.TakeLine(), item.fontSize);
    } else if (line.startsWith(key::FrameData)) {
        ReadFrameData(cursor, item);
    } else if (line.startsWith(key::Embedded)) {
        item.embedded = HexToBytes(cursor.TakeLine());
    } else if (line.startsWith(key::FileName)) {
        item.fileName = cursor.TakeText();
    } else if (line.startsWith(key::AspectOn)) {
        ScanNumbers(cursor.TakeLine(), item.aspectOn);
    } else if (line.startsWith(key::Legend)) {
        ReadLegend(cursor.TakeLine(), item);
    }
}

void LoadPicture(LayoutItem& item)
{
    if (item.embedded.isEmpty())
        item.EmbedPicture(item.fileName);
    else if (auto picture = std::make_shared<CDIBitmap>(); picture->LoadFromBytes(item.embedded))
        item.image = std::move(picture);
}

LayoutItem ReadItem(TextCursor& cursor)
{
    LayoutItem item;
    while (!cursor.AtEnd() && !cursor.StartsWith(key::BlockEnd))
        ReadItemValue(cursor.TakeLine(), cursor, item);
    for (double* length : {&item.left, &item.top, &item.right, &item.bottom, &item.lineWidth})
        *length = std::isnan(*length) ? 0 : std::clamp<double>(*length, -LongestLength, LongestLength);
    if (item.type == LayoutItemType::Bitmap)
        LoadPicture(item);
    return item;
}

/// Collects the lines of a file.
class LayoutWriter {
public:
    void WriteLayout(const Layout& layout)
    {
        const auto [left, top, right, bottom] = layout.margins;
        Line(key::FileMark);
        Value(key::Version, Format("%d", layout.version));
        Line(key::PageStart);
        Value(key::PageSize, Format("%d,%d", layout.pageWidth, layout.pageHeight));
        Value(key::Grid, Format("%d,%d", layout.gridX, layout.gridY));
        Value(key::Margins, Format("%d,%d,%d,%d", left, top, right, bottom));
        Value(key::Orientation, static_cast<int>(layout.orientation));
        Value(key::Pages, Format("%d,1", layout.PageCount()));
        for (const LVPageInfo& page : layout.pages)
            bytes += "0,0\n" + OneLine(page.name) + "\n\n\n";
        bytes += '\n';
        Value(key::Mode, static_cast<int>(layout.frameMode));
        Value(key::PageNumbers, layout.pageNumbers);
        Line(key::PageEnd);
        Line(key::ItemsStart);
        for (const LayoutItem& item : layout.items)
            WriteItem(item);
        Line(key::ItemsEnd);
    }

    QByteArray bytes;

private:
    static QByteArray OneLine(QString text) { return ToStoredText(text.replace(u'\r', u' ').replace(u'\n', u' ')); }

    void Line(const QByteArray& line) { bytes += line + "\r\n"; }
    void Value(const char* name, int number) { Value(name, QString::number(number)); }
    void Value(const char* name, const QString& value)
    {
        Line(name);
        Line(OneLine(value));
    }

    void WriteItem(const LayoutItem& item)
    {
        const auto& values = item.dataValues;
        const auto& reals = item.dataReals;
        Line(key::BlockStart);
        Value(key::Type, static_cast<int>(item.type));
        Value(key::Frame, Format("%1.5lf,%1.5lf,%1.5lf,%1.5lf", item.left, item.top, item.right, item.bottom));
        Value(key::Colors, Format("%d,%d", static_cast<int>(item.color), static_cast<int>(item.fillColor)));
        Value(key::Page, item.page);
        Value(key::ItemFlags, Format("%X", item.flags.Raw()));
        Value(key::Data, Format("%d,%d,%d,%d,%lf,%lf,%lf,%lf", values[0], values[1], values[2], values[3],
                                item.lineWidth, reals[0], reals[1], reals[2]));
        if (item.IsText())
            Value(key::ItemText, item.text);
        if (item.IsText() || item.IsFrame() || item.type == LayoutItemType::Legend)
            WriteFont(item);
        if (item.IsFrame())
            WriteFrameData(item);
        else if (item.type == LayoutItemType::Legend)
            Value(key::Legend, Format("%d,%d", item.legendColumns.Raw(), item.legendRows));
        else if (item.type == LayoutItemType::Bitmap)
            WritePicture(item);
        Line(key::BlockEnd);
    }

    void WriteFont(const LayoutItem& item)
    {
        const LogicalFont& font = item.font;
        const std::array<int, FontNumbers> numbers{
            font.height,        font.width,     font.escapement,    font.orientation, font.weight,
            font.italic,        font.underline, font.strikeOut,     font.charSet,     font.outPrecision,
            font.clipPrecision, font.quality,   font.pitchAndFamily};
        Value(key::Font, JoinIntList(numbers) + u',' + font.faceName);
        Value(key::FontSize, item.fontSize);
    }

    void WriteFrameData(const LayoutItem& item)
    {
        Value(key::FrameData, Format("%d,%d,%s,%d,%d,%d,%d,%d,0,0,0,0,0,0,0,", static_cast<int>(item.frameType),
                                     static_cast<int>(item.channelMode), JoinIntList(item.frameOptions),
                                     static_cast<int>(item.reductionMode), item.reductionScans, item.reductionPages,
                                     static_cast<int>(item.useWindowLayout), item.textColumns.Raw()));
        Line(OneLine(JoinUIntList(item.channels)));
        Line(OneLine(item.windowLayoutName));
        Line({});
        Line({});
    }

    void WritePicture(LayoutItem item)
    {
        item.EmbedPicture(item.fileName);
        if (!item.embedded.isEmpty()) {
            Line(key::Embedded);
            Line(BytesToHex(item.embedded));
        }
        Value(key::FileName, item.fileName);
        Value(key::AspectOn, item.aspectOn);
    }
};

} // namespace

std::optional<Layout> LoadLayout(const QString& path, bool quiet)
{
    const auto refuse = [&](const Text& reason) {
        WriteLogLine(Format("LoadLayout: %s: %s", path, reason));
        if (!quiet)
            ServiceMessage(reason);
        return std::nullopt;
    };
    const QByteArray bytes = ReadWholeFile(path).value_or(QByteArray());
    if (bytes.isEmpty()) {
        WriteLogLine(Format("LoadLayout: %s cannot be read", path));
        return std::nullopt;
    }
    if (!VerifyBufferCrc(bytes, CrcCheck::Tolerant) && !Startup()->masterControl)
        return refuse(text::PrintLayoutCorrupt);

    const TextCursor start(bytes);
    TextCursor cursor = start;
    if (!cursor.StartsWith(key::FileMark) || !SkipPast(cursor, key::Version))
        return refuse(text::UnknownFileFormat);
    Layout layout{.fileName = ApplyPathSubstitutions(path)};
    ScanNumbers(cursor.TakeLine(), layout.version);
    if (!ReadPageSection(start, layout))
        return refuse(text::PrintLayoutCorrupt);
    if (SkipPast(cursor, key::ItemsStart)) {
        while (SkipPast(cursor, key::BlockStart))
            layout.items.push_back(ReadItem(cursor));
    }
    return layout;
}

bool SaveLayout(const QString& path, const Layout& layout)
{
    LayoutWriter writer;
    writer.WriteLayout(layout);
    if (!WriteFileWithCrc(path, writer.bytes, true))
        return false;
    TheAuditTrail().LogProjectAction(AuditAction::PageLayoutSaved, nullptr, {path});
    return true;
}
