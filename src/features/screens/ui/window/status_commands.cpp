#include "features/screens/ui/window/status_window_bar.h"

#include "engine/project/model/channels/channel.h"
#include "features/screens/button_actions.h"
#include "features/screens/ui/window/animate_ctrl.h"
#include "features/screens/ui/window/item_windows.h"
#include "features/screens/ui/window/status_view.h"

namespace {

constexpr float BarStartValue = 1.23f;

/// A window may be removed by what it has itself set off, and may go first with its parent.
std::shared_ptr<QWidget> KeepUntilIdle(QWidget* window)
{
    return {window, [guard = QPointer<QWidget>(window)](QWidget*) {
                if (!guard)
                    return;
                if (auto* trend = dynamic_cast<GraphView*>(guard.data()))
                    trend->OnWindowClosed();
                guard->blockSignals(true);
                guard->hide();
                guard->deleteLater();
            }};
}

CAnimateCtrl* VideoOf(const SWCommandInfo& command)
{
    return dynamic_cast<CAnimateCtrl*>(command.window.get());
}

} // namespace

SWCommandInfo& StatusWindowBar::AddCommand(SWCmdArrayInfo& list, SWCommandInfo command, std::unique_ptr<QWidget> window)
{
    command.id = m_nextCommandId++;
    for (int* coordinate : {&command.x, &command.y, &command.width, &command.height})
        *coordinate = std::clamp(*coordinate, -MaxScreenCoordinate, MaxScreenCoordinate);
    if (window) {
        window->setParent(&m_view.PageArea());
        window->setGeometry(command.Bounds());
        if (command.flags.Has(SWFlag::DesignForm)) {
            window->setAttribute(Qt::WA_TransparentForMouseEvents);
            window->setFocusPolicy(Qt::NoFocus);
        } else if (command.type == SWItemType::Button || command.type == SWItemType::Slider) {
            window->setEnabled(MayOperate(command.accessGroups, list.owner.lock().get()));
        }
        command.window = KeepUntilIdle(window.release());
        ShowWindow(list, command);
    }
    return list.commands.emplace_back(std::move(command));
}

void StatusWindowBar::ShowWindow(const SWCmdArrayInfo& list, const SWCommandInfo& command) const
{
    if (!command.window)
        return;
    const CAnimateCtrl* video = VideoOf(command);
    const bool resting = video && !video->IsPlaying() && command.flags.Has(SWFlag::VideoHiddenWhileStopped);
    command.window->setVisible(IsShown(list) && command.page == list.currentPage && !resting);
}

SWCommandInfo& StatusWindowBar::AddBitmap(SWCmdArrayInfo& list, SWCommandInfo command)
{
    if (command.picture && command.width == 0)
        command.width = command.picture->GetWidth();
    if (command.picture && command.height == 0)
        command.height = command.picture->GetHeight();
    return AddCommand(list, std::move(command));
}

SWCommandInfo& StatusWindowBar::AddBarGraph(SWCmdArrayInfo& list, SWCommandInfo command, float minimum, float maximum)
{
    using enum SWFlag;
    const Flags<SWFlag> ofGauge{BarNoHeader, BarNoValue, BarNoFrame, BarNoLimits, BarTransparent, BarFromZero};
    SWCommandInfo& added = AddCommand(list, std::move(command));
    BarGauge& gauge = *(added.barGauge = std::make_unique<BarGauge>());
    gauge.rect = Rect::FromQRect(added.Bounds());
    gauge.flags = Flags<BarGaugeFlag>::FromRaw(static_cast<int>((added.flags & ofGauge).Raw()));
    gauge.name = added.text;
    gauge.scaleMin = minimum;
    gauge.scaleMax = maximum;
    gauge.barColor = added.color;
    gauge.backgroundColor = added.backgroundColor;
    gauge.value = BarStartValue;
    return added;
}

SWCommandInfo& StatusWindowBar::AddAnalogMeter(SWCmdArrayInfo& list, SWCommandInfo command, float minimum,
                                               float maximum)
{
    SWCommandInfo& added = AddCommand(list, std::move(command));
    AnalogMeter& meter = *(added.meter = std::make_unique<AnalogMeter>());
    meter.rect = Rect::FromQRect(added.Bounds());
    meter.minimum = minimum;
    meter.maximum = maximum;
    meter.flags.Assign(AnalogMeterFlag::NoAlarmBands, added.flags.Has(SWFlag::MeterNoLimits));
    return added;
}

SWCommandInfo& StatusWindowBar::AddButton(SWCmdArrayInfo& list, SWCommandInfo command)
{
    if (command.flags.Has(SWFlag::DesignForm))
        return AddCommand(list, std::move(command));
    auto window = std::make_unique<SWButton>(command);
    SWButton* button = window.get();
    SWCommandInfo& added = AddCommand(list, std::move(command), std::move(window));
    connect(button, &SWButton::pressed, this,
            [this, handle = list.handle, id = added.id] { OnButtonClicked(handle, id); });
    return added;
}

SWCommandInfo& StatusWindowBar::AddTabControl(SWCmdArrayInfo& list, SWCommandInfo command)
{
    auto window = std::make_unique<SWTabs>(m_view.PageArea());
    SWTabs* tabs = window.get();
    SWCommandInfo& added = AddCommand(list, std::move(command), std::move(window));
    tabs->PlaceAt(added.Bounds());
    connect(tabs, &QTabBar::currentChanged, this, [this, id = added.id](int index) { RaiseEvent(id, index + 1); });
    return added;
}

bool StatusWindowBar::AddTab(SWCommandInfo& command, const QString& caption, int position)
{
    auto* tabs = dynamic_cast<XTabCtrl*>(command.window.get());
    if (!tabs)
        return false;
    const QSignalBlocker quiet(tabs);
    tabs->insertTab(std::max(position, 1) - 1, caption);
    return true;
}

SWCommandInfo& StatusWindowBar::AddSlider(SWCmdArrayInfo& list, SWCommandInfo command, const SWItemInfo& item)
{
    auto window = std::make_unique<SWSlider>(item);
    SWSlider* slider = window.get();
    SWCommandInfo& added = AddCommand(list, std::move(command), std::move(window));
    connect(slider, &SWSlider::valueChanged, this,
            [this, handle = list.handle, id = added.id] { OnSliderMoved(handle, id); });
    return added;
}

SWCommandInfo* StatusWindowBar::AddVideo(SWCmdArrayInfo& list, SWCommandInfo command, const QString& file,
                                         const QByteArray& content)
{
    auto video = std::make_unique<CAnimateCtrl>();
    if (!video->Open(file, content, command.flags.Has(SWFlag::VideoTransparent)))
        return nullptr;
    command.width = video->width();
    command.height = video->height();
    return &AddCommand(list, std::move(command), std::move(video));
}

bool StatusWindowBar::PlayVideo(const SWCmdArrayInfo& list, SWCommandInfo& command, bool play)
{
    CAnimateCtrl* video = VideoOf(command);
    if (!video)
        return false;
    video->Play(play);
    ShowWindow(list, command);
    return true;
}

void StatusWindowBar::UpdateCommandFromChannel(const SWCmdArrayInfo& list, SWCommandInfo& command,
                                               const CProject& project, const Channel& channel,
                                               std::optional<float> value)
{
    if (command.type != SWItemType::Video)
        command.UpdateFromChannel(project, channel, value);
    else if (value || channel.run.current.IsValid())
        PlayVideo(list, command, value.value_or(channel.run.current.value) >= command.videoThreshold);
}

void StatusWindowBar::RemoveItem(SWCmdArrayInfo& list, int id)
{
    std::erase_if(list.commands, [id](const SWCommandInfo& command) { return command.id == id; });
}
