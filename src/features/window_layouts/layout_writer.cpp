#include "features/window_layouts/layout_format.h"

#include "common/format.h"
#include "common/strings/identifiers.h"
#include "common/strings/number_lists.h"
#include "common/strings/stored_text.h"
#include "features/window_layouts/layout_keys.h"

namespace {

class LayoutWriter {
public:
    explicit LayoutWriter(QByteArray& out) : m_out(out) {}

    void Write(const PWMLayoutInfo& layout)
    {
        const int flags = layout.closing == LayoutClosing::AllWindows ? 0
                          : layout.closing == LayoutClosing::Nothing  ? LayoutKey::KeepOthers | LayoutKey::KeepOwn
                                                                      : LayoutKey::KeepOthers;
        Line("%s,%d,0,0", LayoutKey::Flags, flags);
        TextLine(layout.name);
        Line("%d", std::ssize(layout.windows));
        for (const PWMBaseInfo& window : layout.windows) {
            WriteCommonPart(window);
            std::visit([&](const auto& settings) { WriteSettings(settings, window.kind); }, window.settings);
        }
    }

private:
    template <class... Values>
    void Line(const char* format, const Values&... values)
    {
        m_out += FormatStored(format, values...) + '\n';
    }

    /// A line break in a text would shift all that follows.
    void TextLine(QString text, const char* end = "\n")
    {
        m_out += ToStoredText(text.replace(u'\n', u' ').remove(u'\r').left(LayoutKey::MaxTextLength)) + end;
    }

    void EmptyLines(int count) { m_out.append(count, '\n'); }

    void NumberLines(std::span<const int> numbers)
    {
        for (const int number : numbers)
            Line("%d", number);
    }

    void FontLine(const LogicalFont& font)
    {
        for (const int field :
             std::initializer_list<int>{font.height, font.width, font.escapement, font.orientation, font.weight,
                                        font.italic, font.underline, font.strikeOut, font.charSet, font.outPrecision,
                                        font.clipPrecision, font.quality, font.pitchAndFamily})
            m_out += QByteArray::number(field) + ',';
        TextLine(font.faceName.left(LogicalFont::MaxFaceNameLength));
    }

    void WriteCommonPart(const PWMBaseInfo& window)
    {
        const RelativePlacement& at = window.placement;
        const GraphInfoBar& bar = window.headlines.infoBar;
        Line("%s\n%d,1,0,0\n#~PROJECTNAME:", LayoutKey::WindowType, int(window.kind));
        TextLine(window.projectPath);
        Line("#~PROJECTID:\n%s", FormatGuid(window.projectGuid));
        Line("#~WINDOWDATA:\n%g,%g,%g,%g,%d,0,0,0,0", at.left, at.top, at.right, at.bottom, int(window.showState));
        m_out += FormatBytes("#~WINDOWSETTINGS:\n%X,%X,", bar.textColor, bar.backColor);
        FontLine(bar.font);
        TextLine(window.headlines.title);
        TextLine(bar.text);
        EmptyLines(3);
    }

    void WriteSettings(const KeptWindowLines& kept, WindowKind) { m_out += kept.text; }

    void WriteSettings(const TextViewSettings& s, WindowKind)
    {
        Line("%d,%d,%d,%d,%d,%d,%d,%d,%d,%d,0,0", int(s.groupManagerShown), int(s.tags), s.pointSize, s.textColor,
             int(s.useChannelColor), int(s.comments), int(s.locked), int(s.groupSelectionValid),
             std::ssize(s.groupSelection), int(s.deviceColumn));
        TextLine(s.groupPath);
        FontLine(s.font);
        EmptyLines(3);
        NumberLines(s.groupSelection);
    }

    void WriteSettings(const NumViewSettings& s, WindowKind)
    {
        Line("%d,%d,%d,%d,%d,%d,%d,0,0,0,0", int(s.groupManagerShown), s.look.headers.Raw(), int(s.look.relativeTime),
             s.look.pointSize, s.look.textColor, int(s.groupSelectionValid), std::ssize(s.groupSelection));
        TextLine(s.groupPath);
        FontLine(s.look.font);
        EmptyLines(3);
        NumberLines(s.groupSelection);
    }

    void WriteSettings(const SoloViewSettings& s, WindowKind)
    {
        Line("%d,%d,%d,%d,%d,%d,%d,%d,%d,0,0,0,0", int(s.analog), s.channel, int(s.locked), int(!s.automaticFontSize),
             s.valueColor, int(!s.alarmIndicators), s.grid.columns, s.grid.lines, s.titles.Raw() + 1);
        FontLine(s.font);
        TextLine(JoinIntList(s.tiles));
    }

    void WriteSettings(const StatViewSettings& s, WindowKind)
    {
        Line("%d,%lf,%lf,%d,%d,0,0,0,0,0", int(s.groupManagerShown), s.range.first, s.range.last, int(s.captured),
             std::ssize(s.channels));
        TextLine(s.groupPath);
        EmptyLines(2);
        NumberLines(s.channels);
    }

    void WriteSettings(const RAViewSettings& s, WindowKind)
    {
        const TimeValue time = s.time.value_or(0);
        Line("%d,%d,%lf,%d,0,0,0,0,0", int(s.locked), int(time != 0), time, int(s.automaticUpdate));
        TextLine(s.name);
        EmptyLines(2);
    }

    void WriteSettings(const ThermalWindowSettings& s, WindowKind)
    {
        Line("%d,%1.2f,0,%f,%f,%d,%d,%g,%g,0,0,0,0,0,0", int(s.locked), s.zoom, s.scaleMin, s.scaleMax,
             s.displayFlags.Raw(), s.paletteIndex, s.averagePlus, s.averageMinus);
        TextLine(s.source);
        Line("%s", FormatGuid(s.identity));
    }

    void WriteSettings(const ThermalProfileSettings& s, WindowKind)
    {
        const ProfileSettings& profile = s.profile;
        Line("0,0,%f,%f,%d,%d,%d,%g,%g,0,0,0,0,0,0", profile.scaleMin, profile.scaleMax, profile.scaling.Raw(),
             std::ssize(profile.zones) + std::ssize(profile.statistics), profile.scaling.Raw(), profile.averagePlus,
             profile.averageMinus);
        Line("%s", FormatGuid(s.source));
        EmptyLines(2);
        const auto curve = [this](const auto& look, bool isStatistic, int zone, int statistic, const QString& device) {
            Line("%d,%d,%d,%d,%d,%d,0,0,0", zone, int(look.active), look.penWidth, int(isStatistic), statistic,
                 look.color);
            TextLine(device);
            TextLine(look.name);
        };
        for (qsizetype line = 0; line < std::ssize(profile.zones); ++line) {
            const TVPWZoneInfo& zone = profile.zones[static_cast<std::size_t>(line)];
            curve(zone, false, zone.zoneIndex, 0, s.devices.value(line));
        }
        for (int statistic = 0; const ProfileStatisticCurve& look : profile.statistics)
            curve(look, true, 0, statistic++, {});
    }

    void WriteSettings(const BarViewSettings& s, WindowKind)
    {
        Line("%d,%d,%d,%x,%d,%d,0,0,0", s.grid.columns, s.grid.lines, s.gaugeTextWidth, s.barColor,
             int(s.useChannelColor), int(s.locked));
        EmptyLines(2);
        Line("%d", std::ssize(s.items));
        for (const BarViewItemInfo& item : s.items) {
            Line("%d,%d,%d,%d,%d,0,0,0,0,0,0", item.channel, int(item.header), item.flags.Raw(), s.headerFontSize,
                 s.valueFontSize);
            EmptyLines(1);
        }
    }

    void WriteSettings(const GraphSettings& s, WindowKind kind)
    {
        const bool live = IsLiveView(kind);
        m_out += FormatBytes("%d,%d,%d,%d,-1,%d,%lf,%d,%d,1,%d,1,", int(s.displayType), s.screenCount,
                             int(s.groupManagerShown), s.displayFlags.Raw(), s.markerSpacing, s.xSpan, s.xAxisChannel,
                             int(s.locked), int(!s.xAutoScale));
        if (live) {
            Line("%d,%d,%d,0,0,0,0,0", s.axisLines, s.axisLabelStep, int(s.eventTextPosition));
            EmptyLines(3);
        } else {
            Line("%d,%d,%d,0,%d,0", int(!s.instantRedraw), s.axisLines, s.axisLabelStep, int(s.eventTextPosition));
            EmptyLines(1);
            TextLine(s.dafName);
            EmptyLines(2);
        }
        for (const GraphScreenSettings& screen : std::span(s.screens).first(s.screenCount)) {
            Line("%d,%d,0,%d,%d,0,0,0,0", screen.axisCount, int(screen.grid), int(screen.kind),
                 std::ssize(screen.channels) + (live ? 1 : 0));
            EmptyLines(2);
            NumberLines(std::span(screen.axisChannels).first(screen.axisCount));
            TextLine(screen.groupPath, "\r\n");
            NumberLines(screen.channels);
        }
    }

    QByteArray& m_out;
};

} // namespace

QByteArray FormatWindowLayouts(std::span<const PWMLayoutInfo> layouts)
{
    QByteArray text =
        FormatStored("%s\n%d\n", LayoutKey::Header, std::ranges::count(layouts, false, &PWMLayoutInfo::foreign));
    for (const PWMLayoutInfo& layout : layouts) {
        if (!layout.foreign)
            LayoutWriter(text).Write(layout);
    }
    return text;
}
