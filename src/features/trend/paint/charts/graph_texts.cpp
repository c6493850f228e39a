#include "features/trend/paint/charts/graph_texts.h"

#include "common/format.h"
#include "engine/project/file/file_names.h"
#include "engine/project/model/channels/channel_ops.h"
#include "engine/project/model/project.h"
#include "engine/project/tokens/text_tokens.h"
#include "features/trend/paint/state/graph_state.h"
#include "toolkit/paint/primitives.h"
#include "workbench/texts.h"

namespace {

QString NumberAndUnit(const Channel& channel)
{
    return Format("%d:[%s] ", channel.number, channel.settings.unit);
}

} // namespace

QString FormatAxisDescription(const GraphState& state, const Channel& channel, bool full)
{
    const ChannelSettings& settings = channel.settings;
    const bool withChannel = !state.Has(GraphDisplayFlag::HideAxisChannel);
    const bool namedByTag = !full && withChannel && channel.IsMath();
    QString head;
    QString rest;
    if (full && !state.Has(GraphDisplayFlag::HideAxisDevice))
        rest = GetChannelDeviceName(channel);
    if (full && withChannel) {
        head = NumberAndUnit(channel);
        if (rest != GetSourceName(channel))
            rest += (rest.isEmpty() ? "" : "/") + GetSourceName(channel);
    } else if (withChannel) {
        head = Format("%02d:%s ", channel.number, namedByTag ? settings.tag : settings.inputName);
    }
    if (!state.Has(GraphDisplayFlag::HideAxisComment) && !settings.comment.isEmpty())
        rest += u' ' + settings.comment;
    if (!state.Has(GraphDisplayFlag::HideAxisTag) && !namedByTag)
        rest += u' ' + settings.tag;
    return head + rest;
}

QString FormatShortAxisDescription(const GraphState& state, const Channel& channel)
{
    const ChannelSettings& settings = channel.settings;
    QString name = state.Has(GraphDisplayFlag::HideAxisTag) ? QString() : settings.tag;
    if (name.isEmpty() && !state.Has(GraphDisplayFlag::HideAxisComment))
        name = settings.comment;
    if (name.isEmpty())
        return {};
    return state.Has(GraphDisplayFlag::HideAxisChannel) ? name : NumberAndUnit(channel) + name;
}

QString FormatXAxisDescription(const Channel& channel, bool withTag)
{
    const ChannelSettings& settings = channel.settings;
    const QString source =
        channel.IsMath() ? GetSourceName(channel) : GetChannelDeviceName(channel) + u'/' + settings.inputName;
    const bool byTag = withTag || settings.comment.isEmpty();
    return NumberAndUnit(channel) + source + u' ' + (byTag ? settings.tag : settings.comment);
}

void DrawInfoBar(const GraphState& state, QPainter& painter)
{
    const Rect& bar = state.layout.headlineRect;
    if (state.infoBar.text.isEmpty() || bar.IsEmpty())
        return;
    const PainterState saved(painter);
    FillRectColor(painter, bar, state.infoBar.backColor);
    painter.setFont(state.layout.infoBarFont);
    painter.setPen(ToQColor(state.infoBar.textColor));
    QString text = state.infoBar.text;
    EvaluateTextTokens(text, &state.project);
    TextOutClipped(painter, bar, text, GetTextWidth(painter, text) < bar.Width() ? Qt::AlignHCenter : Qt::AlignLeft);
}

void DrawAlteredMark(const GraphState& state, QPainter& painter)
{
    constexpr Color Red = Rgb(192, 0, 0);
    const Rect& plot = state.screens[state.screenCount - 1].Plot();
    const PainterState saved(painter);
    painter.setFont(state.layout.descriptionFont);
    const QString text = ' ' + LoadResourceText(text::RecordModified) + ' ';
    const int width = GetTextWidth(painter, text);
    const int left = plot.left + std::max(plot.Width() - width, 0) / 2;
    FillRectColor(painter, {left, plot.top + 1, left + width, plot.top + 1 + GetTextHeight(painter)}, Red);
    painter.setPen(Qt::white);
    TextOutString(painter, left, plot.top + 1, text);
}

void DrawCompareLegend(const GraphState& state, QPainter& painter, std::optional<int> readoutRight)
{
    constexpr int TopGap = 2;
    if (!state.compareMode)
        return;
    const PainterState saved(painter);
    painter.setFont(state.layout.labelFont);
    const CharCell cell = GetCharCellSize(painter);
    const Rect& band = state.layout.cursorReadoutRect;
    int x = state.cursors[1].on && readoutRight ? *readoutRight : band.left + 2 * cell.width;
    const int y = band.top + (state.cursors[0].on ? cell.height : TopGap);
    const auto write = [&](const QString& text, Color color) {
        painter.setPen(ToQColor(state.MainChart().PrintColor(color)));
        TextOutString(painter, x, y, text);
        x += GetTextWidth(painter, text);
    };

    if (const ReferenceFile& reference = state.project.settings.referenceFile;
        reference.shown && !reference.name.isEmpty())
        write(GetFileTitleAfterTilde(reference.name, false), reference.color);
    QString titles;
    for (const GraphicCompareInfo& file : state.compareFiles) {
        if (file.shown)
            titles += "  " + GetFileTitleAfterTilde(file.fileName, false);
    }
    write(titles, state.compareLegendColor);
}
