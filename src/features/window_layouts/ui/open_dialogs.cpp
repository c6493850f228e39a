#include "features/window_layouts/ui/open_dialogs.h"

#include "common/log/service_message.h"
#include "engine/project/lifecycle/project_lookup.h"
#include "engine/project/model/channels/channel_renumbering.h"
#include "engine/project/model/project.h"
#include "engine/project/queues/command_queue.h"
#include "features/trend/ui/window/graph_view.h"
#include "features/window_layouts/layout_format.h"
#include "features/window_layouts/ui/layout_windows.h"
#include "toolkit/frames/mdi_frame.h"
#include "toolkit/frames/x_view.h"

#include <QApplication>
#include <QEvent>
#include <QPointer>
#include <QTimer>

namespace {

constexpr std::chrono::seconds RetryPause{1};
/// The server's project and then its windows take their time to come back.
constexpr int Tries = 60;

struct EditedWindow {
    PWMBaseInfo window;
    std::ptrdiff_t place;        ///< among those of its kind
    std::vector<int> channelIds; ///< of the project as the window knew it
    int triesLeft = Tries;
};

QByteArray TextOf(const PWMBaseInfo& window)
{
    return FormatWindowLayouts(std::vector{PWMLayoutInfo{.windows = {window}}});
}

void TakeContent(PWMBaseInfo& window, const PWMBaseInfo& from)
{
    window.headlines = from.headlines;
    window.settings = from.settings;
}

/// While a layout is yet to be shown, the windows are not the last ones.
bool AwaitsLayout(const CProject& project)
{
    return std::ranges::any_of(TheCommandQueue().Commands(), [&](const MainFrameCommandInfo& command) {
        return command.code == MF_CMD_SHOW_LAYOUT && command.projectGuid == project.settings.guid;
    });
}

/// In the order in which they come back; with those that have just been closed.
std::vector<MDIFrame*> KeptWindows(const CProject& project, WindowKind kind)
{
    std::vector<MDIFrame*> frames;
    for (XView* view : FindViews(&project, kind)) {
        MDIFrame* frame = view->ParentFrame();
        if (frame && frame->View() == view && CaptureWindow(*view, *frame))
            frames.push_back(frame);
    }
    return frames;
}

/// Null while there is none, or while it has a dialog of its own.
MDIFrame* FindSuccessor(const CProject& project, const EditedWindow& edited)
{
    const std::vector<MDIFrame*> frames = KeptWindows(project, edited.window.kind);
    MDIFrame* frame = edited.place < std::ssize(frames) ? frames[edited.place] : nullptr;
    return frame && !frame->IsClosed() && frame->testAttribute(Qt::WA_DeleteOnClose) ? frame : nullptr;
}

/// What the user has chosen when the window came back, and is not to be asked again.
std::optional<TimeRange> ChosenRange(const MDIFrame& window)
{
    auto* trend = dynamic_cast<GraphView*>(window.View());
    return trend ? std::optional<TimeRange>({trend->State().requestedStart, trend->State().requestedEnd})
                 : std::nullopt;
}

void PassOn(EditedWindow edited)
{
    const auto project = FindProjectOf(edited.window);
    const bool isReady = project && !project->document.closing && !AwaitsLayout(*project);
    const QPointer<MDIFrame> successor = isReady ? FindSuccessor(*project, edited) : nullptr;
    if (!successor) {
        if (--edited.triesLeft > 0)
            QTimer::singleShot(RetryPause, qApp, [edited] { PassOn(edited); });
        else
            ServiceMessageText("The project was closed while you were changing the settings of a window.\n"
                               "The window has not come back, and your changes are lost!");
        return;
    }
    if (const auto renumber = FollowChannels(edited.channelIds, *project))
        RenumberChannels(edited.window, *renumber);
    PWMBaseInfo window = *CaptureWindow(*successor->View(), *successor);
    TakeContent(window, edited.window);
    const std::size_t before = FindViews(project.get(), window.kind).size();
    ShowLayout({.closing = LayoutClosing::Nothing, .windows = {window}},
               {.project = project.get(), .range = ChosenRange(*successor)});
    if (successor && FindViews(project.get(), window.kind).size() > before)
        successor->ForceClose();
}

/// Waits for the end of the dialog, after which the closed frame is deleted.
class DialogEnd : public QObject {
public:
    DialogEnd(MDIFrame& frame, EditedWindow closed) : QObject(&frame), m_frame(frame), m_closed(std::move(closed))
    {
        frame.installEventFilter(this);
    }

    bool eventFilter(QObject* /*watched*/, QEvent* event) override
    {
        const bool hasEnded = event->type() == QEvent::DeferredDelete && m_frame.View();
        if (const auto now = hasEnded ? CaptureWindow(*m_frame.View(), m_frame) : std::nullopt) {
            EditedWindow edited = m_closed;
            TakeContent(edited.window, *now);
            if (TextOf(edited.window) != TextOf(m_closed.window))
                QTimer::singleShot(0, qApp, [edited] { PassOn(edited); });
        }
        return false;
    }

private:
    MDIFrame& m_frame;
    const EditedWindow m_closed;
};

} // namespace

void PassOnOpenDialog(MDIFrame& closed)
{
    const bool isInUse = !closed.testAttribute(Qt::WA_DeleteOnClose);
    const std::shared_ptr<CProject> project = closed.View() ? closed.View()->Project() : nullptr;
    if (!isInUse || !project || !project->IsRemoteView() || !project->document.closing)
        return;
    const std::vector<MDIFrame*> kept = KeptWindows(*project, closed.View()->viewKind);
    if (const auto place = std::ranges::find(kept, &closed); place != kept.end())
        new DialogEnd(closed, {*CaptureWindow(*closed.View(), closed), place - kept.begin(), ChannelIds(*project)});
}
