#include "app/frame/status_panes.h"

#include "app/core/application.h"
#include "app/core/main_tick.h"
#include "app/frame/texts.h"
#include "common/busy.h"
#include "common/connector.h"
#include "common/format.h"
#include "common/system/program_state.h"
#include "common/system/system_info.h"
#include "common/time/time_text.h"
#include "engine/acquisition/engine/zel.h"
#include "engine/acquisition/manager/service_status.h"
#include "engine/devices/table/device_table.h"
#include "engine/hooks/notification_status.h"
#include "engine/hooks/plugin_hooks.h"
#include "engine/settings/startup/startup_settings.h"
#include "toolkit/paint/qt_geometry.h"

#include <QProgressBar>

#include <limits>

namespace {

constexpr int StatusPaneId = 33421;
constexpr int StatusPaneCharacters = 91;
constexpr int ClockSeconds = 16;
constexpr int MemorySeconds = 2;
constexpr std::uint64_t Megabyte = 1000000;
constexpr std::uint64_t LowMemory = 20 * Megabyte;

XStatusBar::Indicator IndicatorOf(const Text& text)
{
    return {text.id, LoadResourceText(text)};
}

const char* SmsText(SmsState state)
{
    switch (state) {
    case SmsState::Idle:
        return "";
    case SmsState::Starting:
        return "SMS:.";
    case SmsState::Connecting:
        return "SMS:..";
    case SmsState::CallAborted:
        return "SMS: *";
    case SmsState::Sending:
        break;
    case SmsState::Sent:
        return "SMS:OK";
    case SmsState::Failed:
        return "SMS:ERR";
    }
    return "SMS: |";
}

const char* EmailText(EmailState state)
{
    switch (state) {
    case EmailState::Idle:
        return "";
    case EmailState::Starting:
        return "  Email:.";
    case EmailState::Sending:
        break;
    case EmailState::Sent:
        return " Email:OK";
    case EmailState::Failed:
        return " Email:ERR";
    }
    return "  Email: |";
}

QColor AlarmColor(Flags<AlarmPresence> alarms)
{
    if (alarms.Has(AlarmPresence::ActiveUnacknowledged))
        return Qt::red;
    return alarms.Has(AlarmPresence::ActiveAcknowledged) ? Qt::blue : Qt::yellow;
}

} // namespace

QString GetDownloadStatusText(double now)
{
    int pending = 0;
    double earliest = std::numeric_limits<double>::max();
    const DeviceInterfaceData* running = nullptr;
    for (const DeviceInterfaceData& device : ConfiguredDevices()) {
        if (device.gapCount <= 0)
            continue;
        pending += device.gapCount;
        earliest = std::min<double>(earliest, device.firstGapTime);
        if (!running && device.downloadProgress != 0)
            running = &device;
    }
    if (running)
        return Format("%s-Downloading...%d%%   1/%d", running->name, running->downloadProgress.load(), pending);
    return pending == 0
               ? QString()
               : Format("Downloads: %d (Start in %ds)", pending, static_cast<int>(std::max(0.0, earliest - now)));
}

QString GetMessagingStatusText()
{
    const NotificationStatus& status = TheNotificationStatus();
    return QString(SmsText(status.sms)) + (status.centralServerError ? "KRS: ERR!" : EmailText(status.email));
}

StatusPanes::StatusPanes(QWidget* parent) : XStatusBar(parent)
{
    SetIndicators({{},
                   {StatusPaneId, QString(StatusPaneCharacters, u' ')},
                   IndicatorOf(text::ProgressPane),
                   IndicatorOf(text::AlarmPane),
                   IndicatorOf(text::RunPane),
                   IndicatorOf(text::MessagingPane),
                   IndicatorOf(text::MemoryPane)});
    SetPaneType(Progress, XPANE_PROGRESS);
    for (const Pane pane : {Status, Alarm, Run, Messaging})
        SetPaneType(pane, {XPANE_TEXT, XPANE_CENTER, XPANE_VCENTER});
    SetPaneType(Clock, {XPANE_TEXT, XPANE_RIGHT, XPANE_VCENTER});
    SetPaneBkColor(Run, Qt::green);
    SetPaneBkColor(Messaging, Qt::yellow);
    SetPaneTextColor(Clock, Qt::red);
    for (const Pane pane : {Status, Progress, Messaging, Clock})
        SetText(pane, {});
    SetPaneTexts(Alarm, LoadResourceText(text::AlarmPane), " ");
    SetPaneTexts(Run, LoadResourceText(text::RunPane), " ");
    for (const Pane pane : {Alarm, Run, Messaging})
        EnablePane(pane, false);
    HideStatusProgress();
}

void StatusPanes::OnMainTimer(bool fullSecond)
{
    if (fullSecond) {
        UpdateDownloadText();
        UpdateAlarmPane();
        UpdateRunPane();
        UpdateMessagingPane();
        UpdateClockMemoryPane();
    }
    UpdateStatusPane();
}

void StatusPanes::UpdateRunPane()
{
    EnablePane(Run, TheEngine().GetProjectCount() > 0);
}

void StatusPanes::SetStatusText(const QString& text, Color background)
{
    m_statusText = text;
    SetPaneBkColor(Status, ToQColor(background));
    UpdateStatusPane();
}

void StatusPanes::ClearStatusText()
{
    SetStatusText({}, ToColor(XPaneInfo::MenuColor));
}

void StatusPanes::ShowStatusProgress(int range)
{
    if (!IsUserInterfaceThread())
        return;
    EnablePane(Progress, true);
    SetPaneProgressRange(Progress, 0, range);
    GetPaneControl(Progress)->show();
}

void StatusPanes::SetStatusProgress(int position)
{
    if (!IsUserInterfaceThread())
        return;
    SetPaneProgressPos(Progress, position);
    PumpOneMessage();
}

void StatusPanes::HideStatusProgress()
{
    if (!IsUserInterfaceThread())
        return;
    SetPaneProgressPos(Progress, 0);
    EnablePane(Progress, false);
    GetPaneControl(Progress)->hide();
}

/// A pane without a text of its own would show the one that sets its width.
void StatusPanes::SetText(Pane pane, const QString& text)
{
    const QString shown = text.isEmpty() ? QStringLiteral(" ") : text;
    if (GetPane(pane).enabled.string != shown)
        SetPaneTexts(pane, shown, shown);
}

void StatusPanes::UpdateStatusPane()
{
    SetText(Status, m_downloadText.isEmpty() ? Connected<PluginHooks>().IndicatorText().value_or(m_statusText)
                                             : m_downloadText);
}

void StatusPanes::UpdateAlarmPane()
{
    const Flags<AlarmPresence> alarms = TheApp().Tick().Alarms().Summary();
    const bool present = alarms.Raw() != 0;
    m_blink = present && !m_blink;
    const QColor background = m_blink ? AlarmColor(alarms) : XPaneInfo::MenuColor;
    SetPaneBkColor(Alarm, background);
    SetPaneTextColor(Alarm, background == Qt::blue ? Qt::white : Qt::black);
    EnablePane(Alarm, present);
}

void StatusPanes::UpdateMessagingPane()
{
    const QString text = GetMessagingStatusText();
    SetText(Messaging, text);
    EnablePane(Messaging, !text.isEmpty());
}

void StatusPanes::UpdateClockMemoryPane()
{
    const std::uint64_t memory = GetAvailableVirtualMemory();
    if (m_clockPhase < ClockSeconds)
        SetText(Clock, FormatDateTime(TheApp().Tick().TickTime(), TimeLayout::Time) +
                           (IsMasterControlOn() ? " (MC)  " : "  "));
    else if (m_clockPhase == ClockSeconds)
        SetText(Clock, QStringLiteral("Mem: %1 MB").arg(memory / Megabyte));
    m_clockPhase = (m_clockPhase + 1) % (ClockSeconds + MemorySeconds);
    EnablePane(Clock, memory >= LowMemory);
}

void StatusPanes::UpdateDownloadText()
{
    if (IsServiceClient())
        return;
    const QString text = GetDownloadStatusText(TheApp().Tick().TickTime());
    if (std::exchange(m_downloadText, text) != text)
        SetServiceMessageText(text);
}
