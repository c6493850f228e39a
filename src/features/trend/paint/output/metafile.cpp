#include "features/trend/paint/output/metafile.h"

#include "common/binary_io.h"
#include "common/geometry/logical_font.h"
#include "toolkit/paint/qt_geometry.h"

#include <QFontMetricsF>
#include <QPaintEngine>
#include <QPainter>
#include <QPainterPath>

#include <bit>

namespace {

enum class RecordType : std::uint32_t {
    Header = 1,
    PolyPolyline = 7,
    PolyPolygon = 8,
    EndOfFile = 14,
    SetBackgroundMode = 18,
    SetTextAlign = 22,
    SetTextColor = 24,
    IntersectClipRect = 30,
    SaveState = 33,
    RestoreState = 34,
    SelectObject = 37,
    CreatePen = 38,
    CreateBrush = 39,
    DeleteObject = 40,
    CreateFont = 82,
    TextOut = 84,
};

constexpr std::uint32_t Signature = 0x464D4520;
constexpr std::uint32_t Version = 0x10000;
constexpr int HeaderSize = 88;
constexpr int TextRecordSize = 76;
constexpr int FaceNameLength = 32;
/// What follows a font's short form in its record: full name, style, and the codes for font matching.
constexpr int FontExtensionSize = 228;
constexpr std::uint32_t DefaultCharSet = 1;
constexpr int Transparent = 1;
constexpr int AlignBaseline = 24;
constexpr int CompatibleMode = 1;
/// One object is in use at a time.
constexpr std::uint32_t Handle = 1;
constexpr std::uint32_t NoBrush = 0x80000005;
constexpr std::uint32_t NoPen = 0x80000008;
constexpr std::uint32_t SystemFont = 0x8000000D;

// The reference device has 96 pixels to the inch.
constexpr int PixelsPerInch = 96;
constexpr QSize DevicePixels(1920, 1440);
constexpr QSize DeviceMillimetres(508, 381);

/// The fields of a record, all of 32 bits.
class Fields {
public:
    Fields(std::initializer_list<std::int64_t> words = {}) { Add(words); }

    Fields& Add(std::initializer_list<std::int64_t> words)
    {
        for (const std::int64_t word : words) {
            std::uint8_t bytes[sizeof(std::uint32_t)];
            StoreLe(bytes, static_cast<std::uint32_t>(word));
            m_bytes.append(reinterpret_cast<const char*>(bytes), sizeof bytes);
        }
        return *this;
    }

    Fields& Add(const QRect& rect) { return Add({rect.left(), rect.top(), rect.right(), rect.bottom()}); }

    /// UTF-16, padded to whole words.
    Fields& Add(const QString& text)
    {
        for (qsizetype index = 0; index < text.size(); index += 2) {
            const std::int64_t second = index + 1 < text.size() ? text[index + 1].unicode() : 0;
            Add({text[index].unicode() | second << 16});
        }
        return *this;
    }

    Fields& AddZeros(int bytes)
    {
        m_bytes.append(bytes, 0);
        return *this;
    }

    QByteArray ToRecord(RecordType type) const
    {
        constexpr int TypeAndSize = 8;
        return Fields{static_cast<std::uint32_t>(type), m_bytes.size() + TypeAndSize}.m_bytes + m_bytes;
    }

private:
    QByteArray m_bytes;
};

int HundredthMillimetres(int pixels)
{
    return qRound(pixels * 2540.0 / PixelsPerInch);
}

} // namespace

class Metafile::Engine : public QPaintEngine {
public:
    Engine() : QPaintEngine(AllFeatures) {}

    const QByteArray& Records() const { return m_records; }
    int RecordCount() const { return m_count; }

    bool begin(QPaintDevice*) override
    {
        Write(RecordType::SetBackgroundMode, {Transparent});
        Write(RecordType::SetTextAlign, {AlignBaseline});
        Write(RecordType::SelectObject, {NoPen});
        Write(RecordType::SelectObject, {NoBrush});
        Write(RecordType::SaveState, {});
        return true;
    }

    bool end() override
    {
        constexpr int PaletteOffset = 16;
        constexpr int OwnSize = 20;
        Write(RecordType::RestoreState, {-1});
        Write(RecordType::EndOfFile, {0, PaletteOffset, OwnSize});
        return true;
    }

    Type type() const override { return User; }
    void updateState(const QPaintEngineState&) override {}
    void drawPixmap(const QRectF&, const QPixmap&, const QRectF&) override {}

    void drawPath(const QPainterPath& path) override
    {
        const QList<QPolygonF> outlines = path.toSubpathPolygons();
        Fill(outlines);
        Stroke(outlines);
    }

    using QPaintEngine::drawLines;
    void drawLines(const QLineF* lines, int count) override
    {
        QList<QPolygonF> pieces;
        for (const QLineF& line : std::span(lines, count))
            pieces += QPolygonF({line.p1(), line.p2()});
        Stroke(pieces);
    }

    using QPaintEngine::drawPoints;
    void drawPoints(const QPointF* points, int count) override
    {
        QList<QPolygonF> pieces;
        for (const QPointF& point : std::span(points, count))
            pieces += QPolygonF({point, point + QPointF(1, 0)});
        Stroke(pieces);
    }

    using QPaintEngine::drawPolygon;
    void drawPolygon(const QPointF* points, int count, PolygonDrawMode mode) override
    {
        QPolygonF outline(QList(points, points + count));
        if (mode != PolylineMode && count > 0) {
            Fill({outline});
            outline += points[0];
        }
        Stroke({outline});
    }

    void drawTextItem(const QPointF& origin, const QTextItem& item) override
    {
        const QTransform transform = painter()->combinedTransform();
        const QPoint at = transform.map(origin).toPoint();
        const QString text = item.text();
        const int paddedSize = (text.size() + 1) / 2 * 4;
        const auto unscaled = std::bit_cast<std::uint32_t>(1.0f);
        const QRect noBounds;
        Fields fields;
        fields.Add(noBounds).Add({CompatibleMode, unscaled, unscaled, at.x(), at.y(), text.size(), TextRecordSize, 0});
        fields.Add(noBounds).Add({TextRecordSize + paddedSize}).Add(text);
        const QFontMetricsF metrics(item.font());
        double position = 0;
        for (const QChar character : text) {
            const int before = qRound(position);
            position += metrics.horizontalAdvance(character);
            fields.Add({qRound(position) - before});
        }

        UpdateClip();
        Write(RecordType::SetTextColor, {ToColor(painter()->pen().color())});
        const double degrees = transform.map(QLineF(0, 0, 1, 0)).angle();
        WriteWith(RecordType::CreateFont, FontFields(item.font(), degrees), SystemFont, RecordType::TextOut, fields);
    }

private:
    static Fields FontFields(const QFont& font, double degrees)
    {
        const int escapement = qRound(degrees * 10);
        const int weight = font.bold() ? LogicalFont::BoldWeight : LogicalFont::NormalWeight;
        const std::uint32_t styleBytes =
            font.italic() | font.underline() << 8 | font.strikeOut() << 16 | DefaultCharSet << 24;
        Fields fields{Handle, -QFontInfo(font).pixelSize(), 0, escapement, escapement, weight, styleBytes, 0};
        // Readers know the narrow style of a face by a name of its own.
        const QString face = font.family() + (font.stretch() == QFont::SemiCondensed ? " Condensed" : "");
        fields.Add(face.left(FaceNameLength - 1).leftJustified(FaceNameLength, QChar(0)));
        return fields.AddZeros(FontExtensionSize);
    }

    void Write(RecordType type, const Fields& fields)
    {
        m_records += fields.ToRecord(type);
        ++m_count;
    }

    /// Makes an object, draws with it, and puts a stock object in its place.
    void WriteWith(RecordType create, const Fields& object, std::uint32_t stock, RecordType draw, const Fields& fields)
    {
        Write(create, object);
        Write(RecordType::SelectObject, {Handle});
        Write(draw, fields);
        Write(RecordType::SelectObject, {stock});
        Write(RecordType::DeleteObject, {Handle});
    }

    void UpdateClip()
    {
        std::optional<QRect> clip;
        if (painter()->hasClipping())
            clip = painter()->combinedTransform().mapRect(painter()->clipBoundingRect()).toRect();
        if (std::exchange(m_clip, clip) == clip)
            return;
        Write(RecordType::RestoreState, {-1});
        Write(RecordType::SaveState, {});
        if (clip)
            Write(RecordType::IntersectClipRect, Fields().Add(clip->adjusted(0, 0, 1, 1)));
    }

    /// None when nothing is left to draw.
    std::optional<Fields> PolygonFields(const QList<QPolygonF>& polygons) const
    {
        QList<QPolygon> mapped;
        QRect bounds;
        qsizetype points = 0;
        for (const QPolygonF& polygon : polygons) {
            if (polygon.size() < 2)
                continue;
            mapped += painter()->combinedTransform().map(polygon).toPolygon();
            bounds |= mapped.back().boundingRect();
            points += polygon.size();
        }
        if (mapped.isEmpty())
            return std::nullopt;
        Fields fields;
        fields.Add(bounds).Add({mapped.size(), points});
        for (const QPolygon& polygon : mapped)
            fields.Add({polygon.size()});
        for (const QPolygon& polygon : mapped) {
            for (const QPoint& point : polygon)
                fields.Add({point.x(), point.y()});
        }
        return fields;
    }

    void Fill(const QList<QPolygonF>& outlines)
    {
        const QBrush& brush = painter()->brush();
        const std::optional<Fields> fields = brush.style() != Qt::NoBrush ? PolygonFields(outlines) : std::nullopt;
        if (!fields)
            return;
        const QColor color = brush.gradient() ? brush.gradient()->stops().front().second : brush.color();
        UpdateClip();
        WriteWith(RecordType::CreateBrush, {Handle, 0, ToColor(color), 0}, NoBrush, RecordType::PolyPolygon, *fields);
    }

    void Stroke(const QList<QPolygonF>& lines)
    {
        const QPen& pen = painter()->pen();
        const std::optional<Fields> fields = pen.style() != Qt::NoPen ? PolygonFields(lines) : std::nullopt;
        if (!fields)
            return;
        // Both count solid, dash, dot, dash-dot, dash-dot-dot.
        const int style = std::min(pen.style(), Qt::DashDotDotLine) - Qt::SolidLine;
        UpdateClip();
        WriteWith(RecordType::CreatePen, {Handle, style, pen.width(), 0, ToColor(pen.color())}, NoPen,
                  RecordType::PolyPolyline, *fields);
    }

    QByteArray m_records;
    int m_count = 0;
    std::optional<QRect> m_clip;
};

Metafile::Metafile(QSize size, const QString& description)
    : m_size(size), m_description(description), m_engine(std::make_unique<Engine>())
{
}

Metafile::~Metafile() = default;

QPaintEngine* Metafile::paintEngine() const
{
    return m_engine.get();
}

QByteArray Metafile::Bytes() const
{
    const QString description = "ZELK" + QString(QChar(0)) + m_description + QString(2, QChar(0));
    const auto header = [&](qsizetype fileSize) {
        Fields fields;
        fields.Add(QRect({}, m_size));
        fields.Add({0, 0, HundredthMillimetres(m_size.width()), HundredthMillimetres(m_size.height())});
        fields.Add({Signature, Version, fileSize, m_engine->RecordCount() + 1, Handle + 1});
        fields.Add({description.size(), HeaderSize, 0});
        fields.Add(
            {DevicePixels.width(), DevicePixels.height(), DeviceMillimetres.width(), DeviceMillimetres.height()});
        return fields.Add(description).ToRecord(RecordType::Header);
    };
    return header(header(0).size() + m_engine->Records().size()) + m_engine->Records();
}

int Metafile::metric(PaintDeviceMetric metric) const
{
    constexpr int TrueColor = 32;
    switch (metric) {
    case PdmWidth:
        return m_size.width();
    case PdmHeight:
        return m_size.height();
    case PdmWidthMM:
        return HundredthMillimetres(m_size.width()) / 100;
    case PdmHeightMM:
        return HundredthMillimetres(m_size.height()) / 100;
    case PdmDpiX:
    case PdmDpiY:
    case PdmPhysicalDpiX:
    case PdmPhysicalDpiY:
        return PixelsPerInch;
    case PdmDepth:
        return TrueColor;
    case PdmNumColors:
        return INT_MAX;
    case PdmDevicePixelRatio:
        return 1;
    default:
        return QPaintDevice::metric(metric);
    }
}
