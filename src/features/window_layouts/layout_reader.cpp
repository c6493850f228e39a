#include "features/window_layouts/layout_format.h"

#include "common/numbers/number_scanner.h"
#include "common/strings/identifiers.h"
#include "common/strings/number_lists.h"
#include "common/strings/stored_text.h"
#include "features/window_layouts/layout_keys.h"

namespace {

struct BrokenLayoutFile {};

/// The comma-separated fields of a line, taken in order. Missing ones are 0.
class LineFields {
public:
    explicit LineFields(const QByteArray& line) : m_fields(line.split(',')) {}

    int Int() { return LeadingInt(QByteArrayView(Next())); }
    bool Bool() { return Int() != 0; }
    double Real() { return LeadingDouble(QByteArrayView(Next())); }
    float Float() { return static_cast<float>(Real()); }
    Color Hex() { return Next().trimmed().toUInt(nullptr, 16); }
    int IntAt(int index) const { return LeadingInt(QByteArrayView(m_fields.value(index))); }
    void Skip() { ++m_next; }

    template <class Enum>
    Enum UpTo(Enum last)
    {
        return static_cast<Enum>(std::clamp(Int(), 0, static_cast<int>(last)));
    }

    template <class Enum>
    Flags<Enum> Bits(int offset = 0)
    {
        return Flags<Enum>(static_cast<Enum>(static_cast<unsigned>(Int()) + offset));
    }

    /// Takes the rest of the line.
    LogicalFont Font()
    {
        LogicalFont font;
        for (std::int32_t* field : {&font.height, &font.width, &font.escapement, &font.orientation, &font.weight})
            *field = Int();
        for (std::uint8_t* field : {&font.italic, &font.underline, &font.strikeOut, &font.charSet, &font.outPrecision,
                                    &font.clipPrecision, &font.quality, &font.pitchAndFamily})
            *field = static_cast<std::uint8_t>(Int());
        font.faceName = FromStoredText(m_fields.mid(m_next).join(',')).left(LogicalFont::MaxFaceNameLength);
        return font;
    }

private:
    QByteArray Next() { return m_fields.value(m_next++); }

    QByteArrayList m_fields;
    int m_next = 0;
};

/// Throws `BrokenLayoutFile`. A count that is too large ends with the text, so none needs a limit of its own.
class LayoutReader {
public:
    explicit LayoutReader(const QByteArray& text) : m_text(text) {}

    QByteArray Line()
    {
        if (m_position >= m_text.size())
            throw BrokenLayoutFile();
        const qsizetype found = m_text.indexOf('\n', m_position);
        const qsizetype end = found < 0 ? m_text.size() : found;
        const QByteArray line = m_text.mid(m_position, end - m_position);
        m_position = end + 1;
        return line.contains('\r') ? line.left(line.indexOf('\r')) : line;
    }

    LineFields Fields() { return LineFields(Line()); }

    PWMLayoutInfo ReadLayout()
    {
        QByteArray line = Line();
        int flags = 0;
        if (line.contains(LayoutKey::Flags))
            flags = LineFields(std::exchange(line, Line())).IntAt(1);
        PWMLayoutInfo layout{.name = FromStoredText(line), .foreign = (flags & LayoutKey::Foreign) != 0};
        if (flags & LayoutKey::KeepOthers)
            layout.closing = flags & LayoutKey::KeepOwn ? LayoutClosing::Nothing : LayoutClosing::ProjectWindows;
        for (int count = Fields().Int(); count > 0; --count) {
            layout.windows.push_back(ReadCommonPart());
            ReadSettings(layout.windows.back());
        }
        return layout;
    }

private:
    QString TextLine() { return FromStoredText(Line()); }

    void SkipLines(std::int64_t count)
    {
        for (; count > 0; --count)
            Line();
    }

    QByteArray LineAfterKey()
    {
        Line();
        return Line();
    }

    std::vector<int> NumberLines(int count)
    {
        std::vector<int> numbers;
        for (; count > 0; --count)
            numbers.push_back(Fields().Int());
        return numbers;
    }

    PWMBaseInfo ReadCommonPart()
    {
        if (!Line().startsWith(LayoutKey::WindowType))
            throw BrokenLayoutFile();
        LineFields type = Fields();
        PWMBaseInfo window{.kind = WindowKind{type.Int()}};
        window.projectPath = FromStoredText(LineAfterKey());
        window.projectGuid = ParseGuid(FromStoredText(LineAfterKey()));
        LineFields data(LineAfterKey());
        RelativePlacement& at = window.placement;
        for (float* edge : {&at.left, &at.top, &at.right, &at.bottom})
            *edge = static_cast<float>(data.Real());
        window.showState = FrameShowState{data.Int()};
        if (const int version = type.Int(); version < 1)
            return window;
        LineFields look(LineAfterKey());
        GraphInfoBar& bar = window.headlines.infoBar;
        bar.textColor = look.Hex();
        bar.backColor = look.Hex();
        bar.font = look.Font();
        window.headlines.title = TextLine();
        bar.text = TextLine();
        SkipLines(3);
        return window;
    }

    void ReadSettings(PWMBaseInfo& window)
    {
        using enum WindowKind;
        const WindowKind kind = window.kind;
        if (kind == Text) {
            window.settings = ReadText();
        } else if (kind == Numeric) {
            window.settings = ReadNumeric();
        } else if (kind == Solo) {
            window.settings = ReadSolo();
        } else if (kind == Bar) {
            window.settings = ReadBar();
        } else if (kind == Statistics) {
            window.settings = ReadStatistics();
        } else if (kind == ResourceAnalysis) {
            window.settings = ReadAnalysis();
        } else if (kind == Thermal || kind == ThermalReplay) {
            window.settings = ReadThermalWindow();
        } else if (kind == ThermalProfile || kind == ThermalWindowProfile) {
            window.settings = ReadThermalProfile();
        } else if (kind == Trend || kind == LongTermTrend || kind == Profile || kind == Graph ||
                   kind == OfflineProfile || kind == AlarmGraph) {
            window.settings = ReadGraph(IsLiveView(kind));
        } else {
            const qsizetype start = m_position;
            SkipSettings(kind);
            QByteArray kept = m_text.mid(start, m_position - start);
            window.settings = KeptWindowLines{kept.isEmpty() || kept.endsWith('\n') ? kept : kept + '\n'};
        }
    }

    void SkipSettings(WindowKind kind)
    {
        using enum WindowKind;
        switch (kind) {
        case AnalysisManager:
        case ReportManager:
            return SkipLines(1);
        case EventLog:
        case AlarmHistory:
        case AlarmOnline:
        case Cursor:
        case Messages:
        case DeviceManager:
            return;
        default:
            throw BrokenLayoutFile();
        }
    }

    TextViewSettings ReadText()
    {
        TextViewSettings s;
        LineFields in = Fields();
        s.groupManagerShown = in.Bool();
        s.tags = in.UpTo(TextColumnMode::Full);
        s.pointSize = in.Int();
        s.textColor = static_cast<Color>(in.Int());
        s.useChannelColor = in.Bool();
        s.comments = in.UpTo(TextColumnMode::Full);
        s.locked = in.Bool();
        s.groupSelectionValid = in.Bool();
        const int channels = in.Int();
        s.deviceColumn = in.Bool();
        s.groupPath = TextLine();
        s.font = Fields().Font();
        SkipLines(3);
        s.groupSelection = NumberLines(channels);
        return s;
    }

    RAViewSettings ReadAnalysis()
    {
        RAViewSettings s;
        LineFields in = Fields();
        s.locked = in.Bool();
        const bool keepsTime = in.Bool();
        const TimeValue time = in.Real();
        s.time = keepsTime ? time : 0;
        s.automaticUpdate = in.Bool();
        s.name = TextLine();
        SkipLines(2);
        return s;
    }

    ThermalWindowSettings ReadThermalWindow()
    {
        constexpr float StandardMaximum = 100;
        ThermalWindowSettings s;
        LineFields in = Fields();
        s.locked = in.Bool();
        s.zoom = in.Float();
        in.Skip();
        s.scaleMin = in.Float();
        s.scaleMax = in.Float();
        if (s.scaleMin == s.scaleMax) {
            s.scaleMin = 0;
            s.scaleMax = StandardMaximum;
        }
        s.displayFlags = in.Bits<ThermalDisplayFlag>();
        s.paletteIndex = in.Int();
        s.averagePlus = in.Float();
        s.averageMinus = in.Float();
        s.source = TextLine();
        s.identity = ParseGuid(TextLine());
        return s;
    }

    ThermalProfileSettings ReadThermalProfile()
    {
        ThermalProfileSettings s;
        ProfileSettings& profile = s.profile;
        LineFields in = Fields();
        in.Skip();
        in.Skip();
        profile.scaleMin = in.Float();
        profile.scaleMax = in.Float();
        in.Skip();
        int count = in.Int();
        profile.scaling = in.Bits<ProfileScaling>();
        profile.averagePlus = in.Float();
        profile.averageMinus = in.Float();
        s.source = ParseGuid(TextLine());
        SkipLines(2);
        for (; count > 0; --count)
            ReadProfileCurve(s);
        return s;
    }

    void ReadProfileCurve(ThermalProfileSettings& s)
    {
        constexpr int StatisticField = 3;
        LineFields in = Fields();
        const int zone = in.Int();
        const auto readLook = [&](auto& look) {
            look.active = in.Bool();
            look.penWidth = in.Int();
            const bool isStatistic = in.Bool();
            const int kind = in.Int();
            look.color = static_cast<Color>(in.Int());
            const QString device = TextLine();
            look.name = TextLine();
            return std::tuple(isStatistic, kind, device);
        };
        if (in.IntAt(StatisticField) == 0) {
            TVPWZoneInfo line{.zoneIndex = zone};
            s.devices += std::get<QString>(readLook(line));
            s.profile.zones.push_back(std::move(line));
            return;
        }
        ProfileStatisticCurve curve;
        const auto kind = static_cast<std::size_t>(std::get<int>(readLook(curve)));
        if (kind < s.profile.statistics.size())
            s.profile.statistics[kind] = curve;
    }

    StatViewSettings ReadStatistics()
    {
        StatViewSettings s;
        LineFields in = Fields();
        s.groupManagerShown = in.Bool();
        s.range.first = in.Real();
        s.range.last = in.Real();
        s.captured = in.Bool();
        s.groupPath = TextLine();
        SkipLines(2);
        s.channels = NumberLines(in.Int());
        return s;
    }

    NumViewSettings ReadNumeric()
    {
        NumViewSettings s;
        LineFields in = Fields();
        s.groupManagerShown = in.Bool();
        s.look.headers = in.Bits<NumHeader>();
        s.look.relativeTime = in.Bool();
        s.look.pointSize = in.Int();
        s.look.textColor = static_cast<Color>(in.Int());
        s.groupSelectionValid = in.Bool();
        const int channels = in.Int();
        s.groupPath = TextLine();
        s.look.font = Fields().Font();
        SkipLines(3);
        s.groupSelection = NumberLines(channels);
        return s;
    }

    SoloViewSettings ReadSolo()
    {
        constexpr int TitlesField = 8;
        constexpr int ShortestFontLine = 11;
        SoloViewSettings s;
        LineFields in = Fields();
        s.analog = in.Bool();
        s.channel = in.Int();
        s.locked = in.Bool();
        s.automaticFontSize = !in.Bool();
        s.valueColor = static_cast<Color>(in.Int());
        s.alarmIndicators = !in.Bool();
        s.grid = CellGrid{in.Int(), in.Int()}.Bounded();
        s.titles = in.IntAt(TitlesField) == 0 ? Flags{TileTitle::Tag} : in.Bits<TileTitle>(-1);
        if (const QByteArray font = Line(); font.size() >= ShortestFontLine)
            s.font = LineFields(font).Font();
        s.tiles = ReadTiles();
        return s;
    }

    /// An empty tile is a negative number, which a list of ranges cannot hold.
    std::vector<int> ReadTiles()
    {
        std::vector<int> tiles;
        for (const QString& entry : TextLine().split(u',', Qt::SkipEmptyParts)) {
            if (std::ssize(tiles) >= CellGrid::MaxColumns * CellGrid::MaxLines)
                break;
            if (entry.trimmed().startsWith(u'-'))
                tiles.push_back(SoloViewSettings::EmptyTile);
            else
                std::ranges::copy(ParseIntList(entry), std::back_inserter(tiles));
        }
        return tiles;
    }

    BarViewSettings ReadBar()
    {
        BarViewSettings s;
        LineFields in = Fields();
        s.grid = CellGrid{in.Int(), in.Int()}.Bounded();
        s.gaugeTextWidth = in.Int();
        s.barColor = in.Hex();
        s.useChannelColor = in.Bool();
        s.locked = in.Bool();
        SkipLines(2);
        for (int count = Fields().Int(); count > 0; --count) {
            LineFields item = Fields();
            s.items.push_back({item.Int(), item.UpTo(BarHeader::Comment), item.Bits<BarItemFlag>()});
            s.headerFontSize = item.Int();
            s.valueFontSize = item.Int();
            SkipLines(1);
        }
        return s;
    }

    GraphSettings ReadGraph(bool live)
    {
        const auto positiveOr = [](int value, int standard) { return value < 1 ? standard : value; };
        GraphSettings s;
        LineFields in = Fields();
        s.displayType = in.UpTo(DisplayType::Profile);
        const int screens = in.Int();
        s.groupManagerShown = in.Bool();
        s.displayFlags = in.Bits<GraphDisplayFlag>();
        if (const int legacyMode = in.Int(); legacyMode == 0 || legacyMode == 1)
            s.displayFlags.Set(legacyMode == 1 ? GraphDisplayFlag::HideAxisComment : GraphDisplayFlag::HideAxisTag);
        s.markerSpacing = in.Int();
        s.xSpan = in.Real();
        s.xAxisChannel = in.Int();
        s.locked = in.Bool();
        const bool hasGroupPaths = in.Bool();
        s.xAutoScale = !in.Bool();
        in.Skip();
        s.instantRedraw = live || !in.Bool();
        s.axisLines = positiveOr(in.Int(), s.axisLines);
        s.axisLabelStep = positiveOr(in.Int(), s.axisLabelStep);
        if (!live)
            in.Skip();
        s.eventTextPosition = in.UpTo(EventTextPosition::FromBottom);
        SkipLines(1);
        if (!live)
            s.dafName = TextLine();
        SkipLines(2);
        if (screens > MaxGraphScreens)
            throw BrokenLayoutFile();
        s.screenCount = std::max(screens, 1);
        for (int screen = 0; screen < screens; ++screen)
            s.screens[screen] = ReadScreen(live, hasGroupPaths);
        return s;
    }

    GraphScreenSettings ReadScreen(bool live, bool hasGroupPath)
    {
        GraphScreenSettings screen;
        LineFields in = Fields();
        const int axes = in.Int();
        if (axes > MaxValueAxes)
            throw BrokenLayoutFile();
        screen.axisCount = std::max(axes, 1);
        screen.grid = in.Bool();
        in.Skip();
        screen.kind = in.UpTo(ScreenKind::Digital);
        const int channels = std::max(in.Int(), 0) - (live ? 1 : 0);
        SkipLines(2);
        std::ranges::copy(NumberLines(axes), screen.axisChannels.begin());
        if (hasGroupPath)
            screen.groupPath = TextLine();
        screen.channels = NumberLines(channels);
        return screen;
    }

    const QByteArray& m_text;
    qsizetype m_position = 0;
};

} // namespace

bool ParseWindowLayouts(const QByteArray& text, std::vector<PWMLayoutInfo>& layouts)
{
    try {
        LayoutReader reader(text);
        if (!reader.Line().startsWith(LayoutKey::Header))
            return false;
        for (int count = reader.Fields().Int(); count > 0; --count) {
            if (PWMLayoutInfo layout = reader.ReadLayout(); !layout.windows.empty())
                layouts.push_back(std::move(layout));
        }
        return true;
    } catch (const BrokenLayoutFile&) {
        return false;
    }
}
