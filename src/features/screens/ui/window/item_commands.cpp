#include "features/screens/ui/window/item_commands.h"

#include "common/format.h"
#include "engine/project/model/project.h"
#include "engine/project/model/screen_items.h"
#include "engine/project/tokens/text_tokens.h"
#include "features/screens/item_files.h"
#include "features/screens/ui/window/item_windows.h"

#include <bit>

namespace {

/// Between the values that stand for "no alarm" and "alarm".
constexpr float AlarmThreshold = 0.5f;
constexpr int MostDecimals = 6;

bool IsTextOutputActive(const Channel& channel)
{
    return channel.settings.display.Has(DisplayFlag::Text) &&
           (channel.IsStored() || !channel.prepared.compiledFormula.isEmpty());
}

std::vector<SWItemListInfo> ValueListOf(const SWItemInfo& item)
{
    std::vector<SWItemListInfo> entries;
    for (int row = 0; row < std::ssize(item.thresholds); ++row)
        entries.push_back(
            {item.thresholds[row], row < std::ssize(item.colors) ? item.colors[row] : 0, item.strings.value(row)});
    return entries;
}

/// Of a multi-bitmap or a video.
int WatchedLevelOf(const SWItemInfo& item)
{
    if (item.style.Has(SWStyle::ByValue))
        return SWProjectLinkInfo::ShowsValue;
    return item.alarmLevel == AllLevelsOfPicture ? AllLevelsOfLed : item.alarmLevel;
}

QString BarHeaderOf(const SWItemInfo& item, const Channel& channel)
{
    constexpr int Shift = std::countr_zero(static_cast<unsigned>(SWFlag::BarHeader));
    switch (static_cast<SWBarHeader>((item.flags & SWFlag::BarHeader).Raw() >> Shift)) {
    case SWBarHeader::ChannelNumber:
        return QString::number(channel.number);
    case SWBarHeader::Tag:
        return channel.settings.tag;
    case SWBarHeader::Comment:
        return channel.settings.comment;
    case SWBarHeader::Text:
        return item.text;
    default:
        return {};
    }
}

} // namespace

QString DesignTextOf(const SWItemInfo& item)
{
    switch (item.TextSource()) {
    case SWTextSource::Channel:
        return Format("#%03d", item.channel);
    case SWTextSource::Register:
        return u'R' + item.text;
    case SWTextSource::Dynamic:
        return item.strings.value(0, QStringLiteral("???"));
    default:
        return item.text;
    }
}

SWPicture ItemCommandBuilder::PictureOf(const SWItemInfo& item, int index)
{
    const std::pair key(FileNamesOf(item).value(index), EmbeddedFileOf(item, index));
    SWPicture& picture = m_pictures[key];
    if (!picture)
        picture = LoadPicture(key.first, key.second);
    return picture;
}

SWProjectLinkInfo ItemCommandBuilder::LinkTo(int channel, int alarmLevel) const
{
    return {m_project.weak_from_this(), channel, alarmLevel};
}

SWCommandInfo* ItemCommandBuilder::BuildStatusWindowItem(SWCmdArrayInfo& list, const SWItemInfo& item)
{
    SWCommandInfo command{.type = item.type,
                          .page = item.page,
                          .x = item.left,
                          .y = item.top,
                          .width = item.width,
                          .height = item.height,
                          .text = item.text,
                          .color = item.color,
                          .backgroundColor = item.fillColor,
                          .frameColor = item.frameColor,
                          .flags = item.flags,
                          .offset = item.lineWidth,
                          .ownActions = true,
                          .actions = item.actions,
                          .accessGroups = item.accessGroups};
    command.flags.Assign(SWFlag::DesignForm, m_designForm);
    return Add(list, std::move(command), item);
}

SWCommandInfo* ItemCommandBuilder::Add(SWCmdArrayInfo& list, SWCommandInfo command, const SWItemInfo& item)
{
    switch (item.type) {
    case SWItemType::Text:
        FillText(command, item);
        break;
    case SWItemType::Led:
        FillLed(command, item);
        break;
    case SWItemType::MultiBitmap:
        FillMultiBitmap(command, item);
        break;
    case SWItemType::Bitmap:
        command.picture = PictureOf(item);
        return &m_bar.AddBitmap(list, std::move(command));
    case SWItemType::BarGraph:
    case SWItemType::AnalogMeter:
        return AddGauge(list, std::move(command), item);
    case SWItemType::Button:
        command.picture = PictureOf(item);
        command.look = static_cast<SWButtonLook>(item.style.Raw());
        return &m_bar.AddButton(list, std::move(command));
    case SWItemType::Video:
        return AddVideo(list, std::move(command), item);
    case SWItemType::Slider:
        return &m_bar.AddSlider(list, std::move(command), item);
    case SWItemType::Trend:
        return &m_bar.AddCommand(list, std::move(command),
                                 m_designForm ? nullptr : std::make_unique<SWTrendView>(m_project, item.trend));
    case SWItemType::Report:
        if (const ResourceAnalysisInfo* analysis = FindAnalysis(m_project, item.text)) {
            command.report = std::make_unique<RAReportRenderer>(m_project, *analysis);
            break;
        }
        return nullptr;
    case SWItemType::TabControl:
        return nullptr;
    default:
        break;
    }
    return &m_bar.AddCommand(list, std::move(command));
}

void ItemCommandBuilder::FillText(SWCommandInfo& command, const SWItemInfo& item) const
{
    command.SetFont(item.fontFace, item.fontHeight, item.fontAngle, item.fontStyle);
    command.textMode = item.TextSource();
    command.text = DesignTextOf(item);
    command.offset = static_cast<int>(
        std::clamp<float>(item.values[SWItemInfo::PointOffset], -MaxScreenCoordinate, MaxScreenCoordinate));
    command.decimals = std::clamp(item.option, 0, MostDecimals);
    command.itemList = ValueListOf(item);
    if (ShowsRegister(item))
        command.registerIndex = RegisterNumberOf(item.text) - 1;
    if (ShowsChannel(item))
        command.link = LinkTo(item.channel);
    if (m_designForm)
        return;

    if (command.textMode == SWTextSource::Channel) {
        if (const Channel* channel = m_project.channels.Find(item.channel); !channel || !IsTextOutputActive(*channel)) {
            command.text.clear();
            command.link = {};
        }
    } else if (EvaluateTextTokens(command.text, &m_project) && command.textMode == SWTextSource::Fixed) {
        command.textTemplate = item.text;
    }
}

void ItemCommandBuilder::FillLed(SWCommandInfo& command, const SWItemInfo& item) const
{
    command.rectangular = item.option == 1;
    command.itemList = ValueListOf(item);
    if (item.LedKind() == SWLedKind::DigitalOutput) {
        command.textTemplate = item.text;
        command.UpdateLedFromValue(0);
    } else if (item.LedKind() == SWLedKind::CollectiveAlarm) {
        command.link = LinkTo(item.channels.empty() ? 0 : item.channels.front(), item.alarmLevel);
        command.link.channels = item.channels;
        command.link.idleColor = item.color;
    } else {
        command.link = item.style.Has(SWStyle::ByValue) ? LinkTo(item.channel) : LinkTo(item.channel, item.alarmLevel);
        if (item.flags.Has(SWFlag::LedUserColor))
            command.link.idleColor = item.color;
        else if (const Channel* channel = m_project.channels.Find(item.channel))
            command.color = channel->settings.color;
    }
}

void ItemCommandBuilder::FillMultiBitmap(SWCommandInfo& command, const SWItemInfo& item)
{
    command.itemList = ValueListOf(item);
    for (int row = 0; row < std::ssize(command.itemList); ++row)
        command.itemList[row].picture = PictureOf(item, row);
    command.UpdateMultiBitmap(item.thresholds.empty() ? 0 : item.thresholds.front());
    command.link = LinkTo(item.channel, WatchedLevelOf(item));
}

SWCommandInfo* ItemCommandBuilder::AddGauge(SWCmdArrayInfo& list, SWCommandInfo command, const SWItemInfo& item)
{
    const Channel* channel = m_project.channels.Find(item.channel);
    if (!channel)
        return nullptr;
    command.text = BarHeaderOf(item, *channel);
    command.link = LinkTo(item.channel);
    command.link.followsScale = true;
    if (item.flags.Has(SWFlag::BarChannelColor))
        command.color = channel->settings.color;
    else
        command.link.idleColor = item.color;

    const auto low = static_cast<float>(channel->settings.displayLow);
    const auto high = static_cast<float>(channel->settings.displayHigh);
    SWCommandInfo& added = item.type == SWItemType::BarGraph
                               ? m_bar.AddBarGraph(list, std::move(command), low, high)
                               : m_bar.AddAnalogMeter(list, std::move(command), low, high);
    const std::scoped_lock lock(m_project.history.lock);
    added.FollowScale(m_project, *channel);
    if (m_designForm)
        added.UpdateAnalogMeter(low, 0);
    return &added;
}

SWCommandInfo* ItemCommandBuilder::AddVideo(SWCmdArrayInfo& list, SWCommandInfo command, const SWItemInfo& item)
{
    if (m_designForm)
        command.flags.Clear(SWFlag::VideoHiddenWhileStopped);
    const bool byValue = item.style.Has(SWStyle::ByValue) && !item.thresholds.empty();
    command.videoThreshold = byValue ? item.thresholds.front() : AlarmThreshold;
    command.link = LinkTo(item.channel, WatchedLevelOf(item));
    return m_bar.AddVideo(list, std::move(command), item.text, EmbeddedFileOf(item, 0));
}
