#include "features/thermal/ui/replay_view.h"

#include "common/files/paths.h"
#include "common/format.h"
#include "common/log/service_message.h"
#include "common/numbers/number_scanner.h"
#include "common/numbers/number_text.h"
#include "common/prompts.h"
#include "common/time/time_text.h"
#include "engine/devices/table/device_table.h"
#include "engine/project/import/texts.h"
#include "engine/project/lifecycle/project_prompts.h"
#include "engine/project/model/project.h"
#include "engine/project/recording/reading/data_file_state.h"
#include "engine/project/recording/texts.h"
#include "engine/project/thermal/project_images.h"
#include "engine/settings/files/texts.h"
#include "features/thermal/texts.h"
#include "toolkit/controls/x_button.h"
#include "toolkit/controls/x_combo_box.h"
#include "toolkit/dialogs/time_dialog.h"
#include "toolkit/style/icons.h"
#include "workbench/main/window_openers.h"
#include "workbench/texts.h"

#include <QBoxLayout>
#include <QLabel>
#include <QScrollBar>
#include <QSignalBlocker>

namespace {

constexpr int ControlsHeight = 95;

const QStringList Intervals{"50 ms",   "75 ms",   "100 ms",  "200 ms",  "300 ms", "400 ms",
                            "500 ms",  "600 ms",  "700 ms",  "800 ms",  "900 ms", "1000 ms",
                            "1250 ms", "1500 ms", "1750 ms", "2000 ms", "5000 ms"};

XButton* MakeButton(int id, const char* icon, const char* toolTip, int width)
{
    constexpr QSize IconSize(16, 16);
    auto* button = new XButton;
    button->setObjectName(QString::number(id));
    button->SetBitmap(NamedIcon(icon), IconSize);
    button->setToolTip(toolTip);
    button->setFixedWidth(width);
    return button;
}

/// The images that the project has recorded with that camera; none after a message.
std::optional<ThermoViewSettings> OpenImages(CProject& project, const RecordedCamera& camera)
{
    ThermoViewSettings images;
    images.viewKind = ThermalViewKind::Replay;
    images.project = &project;
    images.deviceType = static_cast<int>(camera.device.type);
    images.deviceSpecifier = camera.device.specifier;
    images.deviceName = images.containerEntryName = GetDeviceName(camera.device.type, camera.device.specifier);
    images.sourceKind = camera.sourceKind;
    images.sourcePath = camera.sourceKind == ThermalSourceKind::ImageFile ? FindImageFile(project, images.deviceName)
                                                                          : project.files.dataFile.Get();
    if (images.sourcePath.isEmpty()) {
        ServiceMessage(text::NoDataFiles);
        return std::nullopt;
    }
    const ImageIndexResult result = LoadProjectImages(images);
    if (result == ImageIndexResult::Cancelled)
        return std::nullopt;
    if (images.imageCount == 0) {
        ServiceMessage(text::NoDataAvailable);
        return std::nullopt;
    }
    if (ThermalFrame first; !images.ReadImage(0, first)) {
        ServiceMessage(text::RecordedFileGone);
        return std::nullopt;
    }
    if (result == ImageIndexResult::Failed)
        ServiceMessage(text::ImageDataIncomplete);
    return images;
}

/// The files of several cameras end with their names.
bool IsFileOf(const RecordedCamera& camera, const QString& fileName)
{
    return GetFileBaseName(fileName).endsWith(GetDeviceName(camera.device.type, camera.device.specifier));
}

} // namespace

std::int64_t FindImageAt(const ThermoViewSettings& images, TimeValue time)
{
    if (!images.imageFiles.empty()) {
        std::int64_t best = -1;
        for (std::int64_t number = 0; number < std::ssize(images.imageFiles); ++number) {
            const TimeValue own = images.imageFiles[static_cast<std::size_t>(number)].time;
            if (own <= time && (best < 0 || own >= images.imageFiles[static_cast<std::size_t>(best)].time))
                best = number;
        }
        return std::max<std::int64_t>(best, 0);
    }
    std::int64_t first = 0;
    std::int64_t end = images.imageCount;
    while (end - first > 1) {
        const std::int64_t middle = first + (end - first) / 2;
        (images.ReadImageTime(middle).value_or(0) <= time ? first : end) = middle;
    }
    return first;
}

ReplayView::ReplayView(CProject& project, ThermoViewSettings images)
    : ThermoView(WindowKind::ThermalReplay, std::move(images), project.shared_from_this())
{
    Canvas().renderer.frozen = true;
    SetContent(MakeControls());
    m_timer.callOnTimeout(this, [this] { Advance(); });
    Handle(GotoTime, [this] { GoToTime(); });
    Handle(
        SetAverage, [this] { AskAveraging(); }, [this] { return Record().sourceKind == ThermalSourceKind::FieldData; });
    Commands().optionsMenu = {{Configure, "Window configuration"},
                              {ShowProfiles, "Profile window"},
                              MenuItem::Separator(),
                              {GotoTime, "Goto time scan"},
                              {SetAverage, "Set new average value"},
                              MenuItem::Separator(),
                              {EditHeadlines, "Headlines..."},
                              {Print, "&Print"}};
}

QWidget* ReplayView::MakeControls()
{
    constexpr int ButtonWidth = 50, IntervalWidth = 90, IntervalLength = 5, SideMargin = 15;
    auto* controls = new QWidget;
    controls->setFixedHeight(ControlsHeight);
    auto* rows = new QVBoxLayout(controls);
    rows->setContentsMargins(SideMargin, 8, SideMargin, 4);
    m_slider = new QScrollBar(Qt::Horizontal);
    m_slider->setObjectName(QString::number(IdSlider));
    rows->addWidget(m_slider);

    auto* buttons = new QHBoxLayout;
    rows->addLayout(buttons);
    auto* first = MakeButton(IdFirst, "media-skip-backward", "First image", ButtonWidth);
    m_play = MakeButton(IdPlay, "media-playback-start", "Play", ButtonWidth);
    auto* interval = new XComboBox;
    interval->setObjectName(QString::number(IdInterval));
    interval->setEditable(true);
    interval->setFixedWidth(IntervalWidth);
    interval->addItems(Intervals);
    interval->lineEdit()->setMaxLength(IntervalLength + 2);
    interval->setCurrentText(Format("%d ms", m_interval));
    m_loopButton = MakeButton(IdLoop, "media-playlist-repeat", "Repeat", ButtonWidth);
    m_stop = MakeButton(IdStop, "media-playback-stop", "Stop", ButtonWidth);
    m_stop->setEnabled(false);
    auto* last = MakeButton(IdLast, "media-skip-forward", "Last image", ButtonWidth);
    buttons->addStretch();
    for (QWidget* control : std::initializer_list<QWidget*>{first, m_play, interval, m_loopButton, m_stop, last})
        buttons->addWidget(control);
    buttons->addStretch();
    m_label = new QLabel;
    m_label->setAlignment(Qt::AlignCenter);
    rows->addWidget(m_label);

    connect(m_slider, &QScrollBar::valueChanged, this, [this](int value) { ShowImage(value); });
    connect(first, &QPushButton::clicked, this, [this] { ShowImage(0); });
    connect(last, &QPushButton::clicked, this, [this] { ShowImage(Record().imageCount - 1); });
    connect(m_play, &QPushButton::clicked, this, [this] { StartReplay(); });
    connect(m_stop, &QPushButton::clicked, this, [this] { StopReplay(); });
    connect(m_loopButton, &QPushButton::clicked, this, [this] { ToggleLoop(); });
    connect(interval, &QComboBox::currentTextChanged, this, [this](const QString& text) { SetReplayInterval(text); });
    return controls;
}

FrameTitle ReplayView::StandardTitle() const
{
    return {.windowKind = text::ImageWindow, .bracket = LoadResourceText(text::OfflineDataTitle)};
}

void ReplayView::OnInitialUpdate()
{
    ThermoView::OnInitialUpdate();
    SetUpSlider();
    ShowImage(0);
}

void ReplayView::SetUpSlider()
{
    constexpr std::int64_t MostPositions = std::numeric_limits<int>::max() / 2;
    constexpr int Pages = 50;
    const QSignalBlocker silent(m_slider);
    m_slider->setRange(0, static_cast<int>(std::clamp<std::int64_t>(Record().imageCount - 1, 0, MostPositions)));
    m_slider->setPageStep(std::max(1, m_slider->maximum() / Pages));
}

void ReplayView::ShowImage(std::int64_t number)
{
    m_number = std::clamp<std::int64_t>(number, 0, std::max<std::int64_t>(Record().imageCount - 1, 0));
    Canvas().HidePixelTip();
    ThermalFrame& frame = Canvas().renderer.frame;
    if (!Record().ReadImage(m_number, frame)) {
        StopReplay();
        RunBusy([this] {
            ServiceMessage(text::RecordedFileGone);
            ParentFrame()->ForceClose();
        });
        return;
    }
    // Recordings hold what the camera delivered.
    Record().ApplyZoneEmissivity(frame.pixels);
    {
        const QSignalBlocker silent(m_slider);
        m_slider->setValue(static_cast<int>(std::min<std::int64_t>(m_number, m_slider->maximum())));
    }
    const auto digits = static_cast<int>(QString::number(Record().imageCount).size());
    m_label->setText(Format("%s [%0*d/%lld]", FormatDateTime(frame.time), digits, int(m_number + 1),
                            (long long)Record().imageCount));
    Canvas().update();
}

void ReplayView::StartReplay()
{
    if (IsPlaying())
        return;
    m_play->setEnabled(false);
    m_stop->setEnabled(true);
    m_timer.start(m_interval);
    ShowImage(m_number + 1 >= Record().imageCount ? 0 : m_number);
}

void ReplayView::StopReplay()
{
    m_timer.stop();
    m_play->setEnabled(true);
    m_stop->setEnabled(false);
}

void ReplayView::Advance()
{
    if (m_number + 1 < Record().imageCount)
        ShowImage(m_number + 1);
    else if (m_loop)
        ShowImage(0);
    else
        StopReplay();
}

void ReplayView::ToggleLoop()
{
    constexpr QSize IconSize(16, 16);
    m_loop = !m_loop;
    m_loopButton->SetBitmap(NamedIcon(m_loop ? "media-playlist-repeat" : "media-playlist-normal"), IconSize);
}

void ReplayView::SetReplayInterval(const QString& text)
{
    constexpr int Shortest = 50;
    const int interval = LeadingInt(QStringView(text));
    if (interval < Shortest)
        return;
    m_interval = interval;
    if (IsPlaying())
        m_timer.start(m_interval);
}

void ReplayView::GoToTime()
{
    TimeValue time = m_targetTime != 0 ? m_targetTime : Record().ReadImageTime(0).value_or(0);
    TimeValue end = time;
    if (!RunTimeDialog(time, end, {.flags = TimeDialogFlag::SinglePoint}))
        return;
    m_targetTime = time;
    ShowImage(FindImageAt(Record(), time));
}

void ReplayView::AskAveraging()
{
    constexpr int MostAveraging = 99;
    const std::optional<QString> answer =
        ShowInputWindow({.caption = text::ValueForAveraging, .preset = QString::number(Record().averaging)});
    bool isNumber = false;
    const int value = ParseIntValue(answer.value_or(QString()), &isNumber, 1, MostAveraging);
    if (!answer || answer->isEmpty() || !isNumber)
        return;
    Record().averaging = value;
    ShowImage(m_number);
}

void ReplayView::OnUpdate(Flags<ProjectViewHint> hints)
{
    ThermoView::OnUpdate(hints);
    if (!hints.Has(ProjectViewHint::DataChanged))
        return;
    StopReplay();
    LoadProjectImages(Record());
    Record().ComputeZoneOverlaps();
    SetUpSlider();
    ShowImage(0);
}

void ReplayView::Shutdown()
{
    m_timer.stop();
    ThermoView::Shutdown();
}

std::unique_ptr<MDIFrame> MakeReplayFrame(const WindowRequest& request)
{
    constexpr int LeastWidth = 430, Beside = 155;
    if (!request.project)
        return nullptr;
    CProject& project = *request.project;
    const std::vector<RecordedCamera> cameras = CamerasWithImages(project);
    const auto* layout = std::any_cast<LiveWindowOptions<ThermalWindowSettings>>(&request.parameters);
    const auto* chosen = std::any_cast<RecordedImagesRequest>(&request.parameters);
    auto camera = std::ranges::find_if(cameras, [&](const RecordedCamera& each) {
        return chosen ? each.device == chosen->camera : layout && IsFileOf(each, layout->settings.source);
    });
    if (camera == cameras.end() && layout)
        camera = cameras.begin();
    if (camera == cameras.end())
        return nullptr;
    std::optional<ThermoViewSettings> images = OpenImages(project, *camera);
    if (!images || project.document.closing)
        return nullptr;
    auto view = std::make_unique<ReplayView>(project, std::move(*images));
    if (layout)
        view->Restore(layout->settings, layout->headlines);
    return std::make_unique<ThermoFrame>(std::move(view), Beside, LeastWidth);
}
