#include "features/web/paint/image_kinds.h"

#include "common/numbers/number_scanner.h"
#include "common/strings/string_lists.h"
#include "engine/acquisition/engine/zel.h"
#include "engine/project/change/channel_watch.h"
#include "engine/project/groups/channel_groups.h"
#include "engine/project/model/project.h"
#include "engine/project/recording/reading/data_file_state.h"
#include "engine/settings/program/settings.h"
#include "features/consumption/paint/ra_chart.h"
#include "features/trend/paint/output/trend_export.h"

#include <numeric>

namespace {

constexpr int PresetSpanSeconds = 90;
/// The window of a live trend moves in these steps.
constexpr int WindowStepSeconds = 10;
/// An earlier year asks for the end of the recorded data.
constexpr int FirstRealYear = 2000;

enum TrendField {
    Span,
    AxisGroups,
    Options,
    ScaleLists,
    ViewFlags,
    StartTime = ScaleLists,
    EndTime = ViewFlags
};

enum TrendOption {
    AutoScaleTime = 0x1,
    Grid = 0x2
};

/// "24.12.2024 13:05:09"; what is missing is 0.
TimeFields ReadTimeField(const QString& field)
{
    const QByteArray text = field.toLatin1();
    TimeFields time{.day = 0, .month = 0, .year = 0};
    NumberScanner scanner(text);
    if (scanner.ReadList('.', time.day, time.month, time.year) == 3)
        scanner.ReadList(':', time.hour, time.minute, time.second);
    return time;
}

std::vector<int> AllChannels(const CProject& project)
{
    std::vector<int> numbers(project.channels.Count());
    std::iota(numbers.begin(), numbers.end(), 1);
    return numbers;
}

std::vector<int> OnlyVisible(std::vector<int> numbers, CProject& project, const WebUser& user)
{
    std::erase_if(numbers, [&](int number) { return !FindWebChannel(project, number, user); });
    return numbers;
}

/// For recorded data an empty group is every channel, and "0" with a path is a channel group.
std::vector<int> ChannelsOfAxisGroup(const QString& group, const CProject& project, bool recorded)
{
    if (recorded && group.isEmpty())
        return AllChannels(project);
    if (!recorded || !group.startsWith(u'0'))
        return ParseChannelList(group, project);
    std::vector<int> numbers = GetGroupChannels(project, group.sliced(1));
    std::ranges::for_each(numbers, [](int& position) { ++position; });
    return numbers;
}

/// Fills in the size and the channels. False when channels go by group and the user is left with none, since an empty
/// first list would show them all.
bool SetUpTarget(TrendImageTarget& target, const PageImage& image, int field, CProject& project, const WebUser& user)
{
    const bool recorded = image.kind == PageImageKind::Graphic || image.kind == PageImageKind::BatchGraphic;
    const bool byGroup = Settings()->web.channelAccessByGroup;
    std::vector<std::vector<int>> groups;
    if (field < image.fields.size()) {
        for (const QString& group : SplitString(image.fields[field], u'#', false, 1).mid(0, MaxGraphScreens))
            groups.push_back(ChannelsOfAxisGroup(group, project, recorded));
    } else if (byGroup) {
        groups.push_back(AllChannels(project));
    }
    for (std::size_t screen = 0; screen < groups.size(); ++screen) {
        for (const int number : OnlyVisible(groups[screen], project, user))
            target.channels[screen].push_back(number - 1);
    }
    target.width = image.width;
    target.height = image.height;
    return !byGroup || !target.channels.front().empty();
}

TimeValue EndOfRecording(CProject& project)
{
    UpdateDataFileInfo(project);
    return RecordedRange(project, true).last;
}

int OptionsOf(const PageImage& image)
{
    return image.fields.size() > Options ? LeadingInt(image.fields[Options]) : AutoScaleTime;
}

int SpanOf(const PageImage& image)
{
    return image.fields.isEmpty() ? PresetSpanSeconds : LeadingInt(image.fields[Span]);
}

/// A server may have another time zone.
TimeValue ClockOf(const CProject& project)
{
    return TheEngine().PublishedClock() + project.remote.clockLead;
}

/// The request names channels by position. The project is in use until the painting, which sees to that itself, has
/// begun, so that it can close while a picture is encoded.
template <class Request, class Save>
PicturePainting PaintChart(CProject& project, const Request& asked, Save save)
{
    const auto use = std::make_shared<std::optional<ProjectUse>>(std::in_place, project);
    return [&project, use, channels = ChannelWatch(project), asked, save](GuiCalls& gui) {
        std::optional<QByteArray> picture(std::in_place);
        bool replaced = false;
        Request request = asked;
        request.buffer = &*picture;
        request.onGuiThread = [&](const std::function<void()>& work) {
            gui.Run([&] {
                replaced = channels.WereReplaced();
                if (!replaced)
                    work();
                use->reset();
            });
        };
        save(project, request);
        return replaced ? std::nullopt : picture;
    };
}

} // namespace

PicturePainting PaintOnlineTrend(const PageImage& image, CProject& project, const WebUser& user)
{
    TrendImageRequest request;
    if (!SetUpTarget(request, image, AxisGroups, project, user))
        return nullptr;
    request.end = (std::floor(ClockOf(project) / WindowStepSeconds) + 1) * WindowStepSeconds;
    request.start = request.end - SpanOf(image);
    request.xAutoScale = (OptionsOf(image) & AutoScaleTime) != 0;
    request.grid = (OptionsOf(image) & Grid) != 0;
    request.displayFlags = Flags<GraphDisplayFlag>::FromRaw(ReadHexField(image.fields.value(ViewFlags)).value_or(0));
    const QStringList scaleLists = SplitString(image.fields.value(ScaleLists), u'#').mid(0, MaxGraphScreens);
    for (int screen = 0; screen < scaleLists.size(); ++screen) {
        request.axisChannels[screen] = OnlyVisible(ParseChannelList(scaleLists[screen], project), project, user);
        request.axisCounts[screen] = std::min(static_cast<int>(request.axisChannels[screen].size()), MaxValueAxes);
    }
    return PaintChart(project, request, SaveOnlineTrend);
}

PicturePainting PaintRecordedTrend(const PageImage& image, CProject& project, const WebUser& user)
{
    TrendImageRequest request;
    if (!SetUpTarget(request, image, AxisGroups, project, user))
        return nullptr;
    request.end = image.kind == PageImageKind::BatchGraphic ? EndOfRecording(project) : ClockOf(project);
    request.start = request.end - SpanOf(image);
    if (image.fields.size() > EndTime) {
        request.start = MakeTimeValue(ReadTimeField(image.fields[StartTime]));
        request.end = MakeTimeValue(ReadTimeField(image.fields[EndTime]));
    }
    request.xAutoScale = (OptionsOf(image) & AutoScaleTime) != 0;
    return PaintChart(project, request, SaveTrend);
}

PicturePainting PaintProfile(const PageImage& image, CProject& project, const WebUser& user)
{
    enum Field {
        Groups,
        ProfileOptions,
        AxisValue,
        Minimum,
        Maximum,
        Reference
    };
    enum Option {
        Bars = 0x1,
        Baseline = 0x2,
        Limits = 0x4
    };
    SaveProfileTrendRequest request;
    if (!SetUpTarget(request, image, Groups, project, user))
        return nullptr;
    const auto number = [&](Field field) {
        const QString text = image.fields.value(field);
        const auto value = static_cast<float>(LeadingDouble(text));
        return text.isEmpty() || !std::isfinite(value) ? std::nullopt : std::optional(value);
    };
    const int options = LeadingInt(image.fields.value(ProfileOptions));
    request.bars = (options & Bars) != 0;
    request.baseline = (options & Baseline) != 0;
    request.limits = (options & Limits) != 0;
    request.ownBarColors = number(AxisValue).value_or(1) != 0;
    request.minimum = number(Minimum);
    request.maximum = number(Maximum);
    const QString reference = image.fields.value(Reference);
    if (!reference.startsWith(u'C', Qt::CaseInsensitive))
        request.reference = number(Reference).value_or(0);
    else if (const Channel* channel = FindWebChannel(project, LeadingInt(reference.sliced(1)), user))
        request.referenceChannel = channel->number;
    return PaintChart(project, request, SaveProfileTrend);
}

PicturePainting PaintAnalysis(const PageImage& image, CProject& project, const WebUser&)
{
    if (image.fields.isEmpty())
        return nullptr;
    RAImageRequest request{
        .name = image.fields.front(), .time = ClockOf(project), .width = image.width, .height = image.height};
    if (const TimeFields time = ReadTimeField(image.fields.value(1)); time.day != 0 && time.year >= FirstRealYear) {
        request.time = MakeTimeValue(time);
    } else if (time.day != 0) {
        request.time = EndOfRecording(project);
    }
    return PaintChart(project, request,
                      [isLive = image.kind == PageImageKind::Analysis](CProject& shown, const RAImageRequest& asked) {
                          return SaveRAChartImage(shown, asked, isLive);
                      });
}
