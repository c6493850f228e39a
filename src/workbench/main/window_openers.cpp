#include "workbench/main/window_openers.h"

#include "common/connector.h"
#include "common/files/files.h"
#include "common/files/paths.h"
#include "common/format.h"
#include "common/log/service_message.h"
#include "common/prompts.h"
#include "common/texts.h"
#include "common/time/time_text.h"
#include "engine/devices/table/device_table.h"
#include "engine/project/dataops/autofiles/auto_file_choice.h"
#include "engine/project/events/channel_events.h"
#include "engine/project/events/event_log.h"
#include "engine/project/lifecycle/project_prompts.h"
#include "engine/project/model/interfaces/window_layouts.h"
#include "engine/project/model/project.h"
#include "engine/project/model/project_locks.h"
#include "engine/project/model/state/auto_file_state.h"
#include "engine/project/model/state/recorded_data.h"
#include "engine/project/recording/autofiles/auto_file_scan.h"
#include "engine/project/recording/reading/data_file_state.h"
#include "engine/project/recording/texts.h"
#include "engine/project/runtime/runtime_support.h"
#include "engine/project/runtime/start_checks.h"
#include "engine/project/thermal/project_images.h"
#include "toolkit/frames/mdi_client.h"
#include "toolkit/frames/mdi_frame.h"
#include "toolkit/frames/x_view.h"
#include "workbench/main/graph_window_options.h"
#include "workbench/main/texts.h"
#include "workbench/main/view_closing.h"

#include <algorithm>

namespace {

bool HasValidData(CProject& project)
{
    return TestInvalidData(project, {DataTest::RecordedData, DataTest::Math}) == InvalidData::None;
}

/// A client that cannot reach its server's folder may have found somebody's copy of it.
void WarnOfOldCopy(const CProject& project)
{
    constexpr double LongestSavingDelay = 60;
    const ProjectSettings& settings = project.settings;
    const bool savesEachScan =
        settings.reduction.type == ReductionType::Off && settings.triggers.empty() && !project.batch.linked;
    if (!project.IsRemoteView() || !project.remote.runsOnServer || !savesEachScan)
        return;
    const TimeValue end = RecordedRange(project, true).last;
    if (end != 0 && end + LongestSavingDelay + 2 * settings.interval.seconds < project.run.scanTime)
        ServiceMessageText(Format("The server's recorded data cannot be reached from this computer.\n"
                                  "What is shown is a copy that ends at %s:\n%s",
                                  FormatDateTime(end), GetFileDirectory(project.files.dataFile)));
}

bool PrepareRecordedData(CProject& project)
{
    if (!HasValidData(project))
        return false;
    UpdateDataFileInfo(project, true);
    WarnOfOldCopy(project);
    return true;
}

std::optional<TimeRange> AskTimeRange(const CProject& project)
{
    std::unique_lock lock(DataFileLock());
    const auto [from, to] = project.recorded.fileRange;
    lock.unlock();
    const bool relative = project.settings.format.indexType == IndexType::Relative;
    const auto chosen = EditTimeRange({.from = from, .to = to, .options = {.relative = relative}});
    return chosen ? std::optional(TimeRange{chosen->from, chosen->to}) : std::nullopt;
}

bool HasRecordedDataLayout(const CProject& project)
{
    return project.settings.offlineLayout.enabled && IsConnected<WindowLayouts>();
}

void OpenTrendOrLayout(CProject& project, const GraphWindowOptions& request, WindowReuse reuse)
{
    ReadChannelEvents(project);
    if (!HasRecordedDataLayout(project) || !Connected<WindowLayouts>().ShowWindowLayout(
                                               project, project.settings.offlineLayout.reference, request.section))
        OpenProjectWindow(
            project, request.windowKind == GraphWindowKind::AlarmGraph ? WindowKind::AlarmGraph : WindowKind::Graph,
            reuse, request);
}

/// Returns the index of the chosen name. A single one is taken without a question.
std::optional<std::size_t> ChooseCamera(const QStringList& names, const PromptText& caption)
{
    const qsizetype row = names.size() > 1 ? RunSelectionWindow(names, caption) : names.size() - 1;
    return row < 0 ? std::nullopt : std::optional(static_cast<std::size_t>(row));
}

bool HasTextOutputChannel(const CProject& project)
{
    for (const Channel& channel : project.channels) {
        if (channel.settings.display.Has(DisplayFlag::Text))
            return true;
    }
    return false;
}

} // namespace

XView* FindViewOfKind(const CProject* project, WindowKind kind)
{
    XView* found = nullptr;
    for (XView* view : FindViews(project, kind)) {
        if (OwnFrameOf(*view))
            found = view;
    }
    return found;
}

MDIFrame* ActivateView(XView& view)
{
    MDIFrame* frame = view.ParentFrame();
    if (frame && TheMDIClient())
        TheMDIClient()->ActivateFrame(*frame);
    return frame;
}

MDIFrame* OpenWindow(const WindowRequest& request, WindowReuse reuse)
{
    XView* open = reuse == WindowReuse::BringBack ? FindViewOfKind(request.project.get(), request.kind) : nullptr;
    return open ? ActivateView(*open) : TheWindowRegistry().Open(request);
}

MDIFrame* OpenProjectWindow(CProject& project, WindowKind kind, WindowReuse reuse, std::any parameters)
{
    return OpenWindow({.kind = kind, .project = project.shared_from_this(), .parameters = std::move(parameters)},
                      reuse);
}

void OpenRecordedTrend(CProject& project, const GraphWindowOptions& options, WindowReuse reuse)
{
    if (!PrepareRecordedData(project))
        return;
    GraphWindowOptions request = options;
    if (HasRecordedDataLayout(project) && project.settings.autoFile.IsOn()) {
        const std::optional<AutoFileSelection> files = SelectAutoFilesToScan(project);
        if (!files)
            return;
        request.section = files->range;
    }
    OpenTrendOrLayout(project, request, reuse);
}

void OpenRecordedTrendOfRange(CProject& project)
{
    if (!PrepareRecordedData(project))
        return;
    if (const std::optional<TimeRange> range = AskTimeRange(project))
        OpenTrendOrLayout(project, {.section = range}, WindowReuse::AlwaysNew);
}

void OpenRecordedNumeric(CProject& project, WindowReuse reuse)
{
    if (PrepareRecordedData(project))
        OpenProjectWindow(project, WindowKind::Numeric, reuse, NumericRequest{});
}

void OpenRecordedProfile(CProject& project, WindowReuse reuse)
{
    if (PrepareRecordedData(project))
        OpenProjectWindow(project, WindowKind::OfflineProfile, reuse,
                          GraphWindowOptions{.windowKind = GraphWindowKind::Profile});
}

void OpenRecordedImage(CProject& project)
{
    if (!PrepareRecordedData(project))
        return;
    const std::vector<RecordedCamera> cameras = CamerasWithImages(project);
    QStringList names;
    for (const RecordedCamera& camera : cameras)
        names += GetDeviceName(camera.device.type, camera.device.specifier);
    if (const auto chosen = ChooseCamera(names, {}))
        OpenProjectWindow(project, WindowKind::ThermalReplay, WindowReuse::AlwaysNew,
                          RecordedImagesRequest{cameras[*chosen].device});
}

void CompareAutoFileRecords(CProject& project)
{
    if (XView* open = FindViewOfKind(&project, ComparisonWindowKind)) {
        ActivateView(*open);
        return;
    }
    const int fileCount = ScanAutoFiles(project);
    if (!HasValidData(project) || fileCount == 0)
        return;
    GraphWindowOptions request{.windowKind = GraphWindowKind::Comparison};
    for (const AFInfo& file : SelectAutoFileRecords(project))
        request.compareFiles += file.path;
    if (!request.compareFiles.empty())
        OpenProjectWindow(project, WindowKind::Graph, WindowReuse::AlwaysNew, request);
}

void OpenEventLog(CProject& project)
{
    if (AwaitEventLog(project, false) == 0)
        ServiceMessage(text::EventLogIsEmpty);
    else
        OpenProjectWindow(project, WindowKind::EventLog);
}

MDIFrame* OpenStatisticsWindow(CProject& project, StatisticsRequest request, WindowReuse reuse)
{
    if (!HasTextOutputChannel(project)) {
        ShowMessage(text::ZelkServiceMessage, text::NoTextOutputChannel);
        return nullptr;
    }
    const bool hadData = project.HasRecordedData();
    UpdateDataFileInfo(project);
    if (hadData && GetFileSize64(request.dataFile) == 0 && !HasAnyData(project)) {
        project.autoFiles.selectedIndex = -1;
        ServiceMessage(text::RecordedFileGone);
        return nullptr;
    }
    if (!HasValidData(project))
        return nullptr;
    WarnOfOldCopy(project);
    return OpenProjectWindow(project, WindowKind::Statistics, request.range ? WindowReuse::AlwaysNew : reuse, request);
}

std::vector<int> ThermalCamerasOf(const CProject& project)
{
    std::vector<int> cameras = ScanDeviceIndexes(project);
    std::erase_if(cameras,
                  [](int index) { return !GetDevice(index).active || !IsThermalCameraType(GetDevice(index).type); });
    return cameras;
}

void OpenLiveImageWindow(CProject& project, bool allCameras)
{
    const auto open = [&](int camera) {
        OpenProjectWindow(project, WindowKind::Thermal, WindowReuse::AlwaysNew, ThermalRequest{camera});
    };
    const std::vector<int> cameras = ThermalCamerasOf(project);
    if (allCameras) {
        std::ranges::for_each(cameras, open);
        return;
    }
    QStringList names;
    for (const int camera : cameras)
        names += GetDevice(camera).name;
    if (const auto chosen = ChooseCamera(names, text::SelectDevice))
        open(cameras[*chosen]);
}
