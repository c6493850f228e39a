#include "workbench/main/command_dialogs.h"

#include "common/busy.h"
#include "common/format.h"
#include "common/painted_waits.h"
#include "common/prompts.h"
#include "common/texts.h"
#include "common/time/time_text.h"
#include "engine/acquisition/engine/zel.h"
#include "engine/devices/ports/network.h"
#include "engine/devices/ports/xnet.h"
#include "engine/devices/texts.h"
#include "engine/project/dataops/texts.h"
#include "engine/project/events/event_log.h"
#include "engine/project/model/project.h"
#include "engine/project/windows/window_channels.h"
#include "workbench/dialogs/channel_selection_dialog.h"
#include "workbench/main/texts.h"

#include <limits>

namespace {

constexpr float TestTimeoutSeconds = 3;
constexpr int MaxPort = 65535;
constexpr int MaxReferenceValue = 100;
constexpr int MaxReferenceComment = 100;
constexpr int TextDialogWidth = 460;

struct TestedPort {
    QString host;
    int port = 80;
};

TestedPort& LastTestedPort()
{
    static TestedPort tested;
    return tested;
}

QString ResultLine(const Text& test, bool passed)
{
    QString name = LoadResourceText(test).trimmed();
    if (name.endsWith(u':'))
        name.chop(1);
    return Format("%s: %s\n", name, passed ? text::Ok : text::TestConnectionFailed);
}

QString TestPort(const TestedPort& target)
{
    const WaitCursor waitCursor;
    const PaintedWaits waits("Test IP port");
    const bool answers = Ping(target.host, TestTimeoutSeconds);
    XNet link;
    link.SetTimeout(TestTimeoutSeconds);
    const bool accepts = link.Connect(target.host, target.port, {}) == ConnectResult::Connected;
    return ResultLine(text::PingTestLine, answers) + ResultLine(text::ConnectionTestLine, accepts);
}

} // namespace

DialogManualSaving::DialogManualSaving(int& scans) : XDialog("Manual saving")
{
    Body().Number(IdScans, "Number of scans to save:", scans).Range(0, std::numeric_limits<int>::max());
    OkButton()->setText("Save");
}

DialogTestPort::DialogTestPort() : XDialog("Test IP port")
{
    Body().Edit(IdHost, "IP address / DNS:", LastTestedPort().host).Required();
    Body().Number(IdPort, "Port number:", LastTestedPort().port).Range(1, MaxPort);
    OkButton()->setText("Test");
    CancelButton()->setText("Close");
}

bool DialogTestPort::OnValidate()
{
    ShowMessage(TestPort(LastTestedPort()), PromptIcon::Information);
    return false;
}

DialogLogEvent::DialogLogEvent(const QString& caption) : XDialog(caption), time(TheEngine().PublishedClock())
{
    Body().Edit(IdText, "Text:", eventText).MaxLength(MaxEventTextLength).Required();
    m_time = Body().Display(IdTime, "Time:", FormatDateTime(time));
    Body().Beside(m_time).Button(IdChangeTime, "Change time...", [this] { ChangeTime(); });
    SetInitialSize(TextDialogWidth);
}

void DialogLogEvent::ChangeTime()
{
    if (const auto chosen =
            EditTimeRange({.from = time, .to = time, .options = {.flags = TimeDialogFlag::SinglePoint}})) {
        time = chosen->from;
        m_time->setText(FormatDateTime(time));
    }
}

DialogZM::DialogZM(CProject& project)
    : XDialog("Reference measurement setup"), m_project(project), m_edited(project),
      m_sampleRate(project.settings.zeroMeasurement.scanInterval),
      m_averageCount(project.settings.zeroMeasurement.scanCount), m_comment(project.run.reference.comment)
{
    Body().Number(IdSampleRate, "Sample rate:", m_sampleRate).Range(0, MaxReferenceValue).Unit("seconds");
    Body().Number(IdAverageCount, "Average value over", m_averageCount).Range(1, MaxReferenceValue).Unit("scan(s)");
    Form channels = Body().Group("Channels");
    const auto scope =
        channels.Radios({}, m_scope,
                        {{IdAllChannels, "Set all channels"},
                         {IdSpecificChannels, "Set specific channels (others will hold current values)"}});
    channels
        .Button(IdDefineChannels, "Define channels to calibrate...",
                [this] {
                    FollowChannels();
                    SelectChannels(m_project, m_channels, 0);
                })
        .EnabledIf([scope] { return scope->Index() == SpecificChannels; });
    Body().MultiLine(IdComment, "Comment:", m_comment).MaxLength(MaxReferenceComment);
}

void DialogZM::FollowChannels()
{
    if (const auto renumber = m_edited.TakeRenumbering())
        RenumberPositions(m_channels, *renumber);
}

bool DialogZM::OnValidate()
{
    FollowChannels();
    // None would stand for all of them, and replace the values that the others are to hold.
    if (m_scope == SpecificChannels && m_channels.empty())
        return Refuse(FindControl(*this, IdDefineChannels), text::NoChannelsSelected);
    m_project.settings.zeroMeasurement.scanInterval = m_sampleRate;
    m_project.settings.zeroMeasurement.scanCount = m_averageCount;
    // The project file keeps the comment on one line.
    m_project.run.reference = {m_comment.replace(u'\n', u' '),
                               m_scope == AllChannels ? std::vector<int>() : m_channels};
    return true;
}
