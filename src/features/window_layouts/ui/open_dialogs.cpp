#include "features/window_layouts/ui/open_dialogs.h"

#include "common/log/service_message.h"
#include "engine/project/lifecycle/project_lookup.h"
#include "engine/project/model/channels/channel_renumbering.h"
#include "engine/project/model/project.h"
#include "engine/project/queues/command_queue.h"
#include "features/window_layouts/layout_format.h"
#include "features/window_layouts/ui/layout_windows.h"
#include "toolkit/frames/mdi_frame.h"
#include "toolkit/frames/x_view.h"
#include "workbench/main/view_closing.h"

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
    QPoint place;
    std::vector<int> channelIds; ///< of the project as the window knew it
    int triesLeft = Tries;
};

QByteArray TextOf(const PWMBaseInfo& window)
{
    return FormatWindowLayouts(std::vector{PWMLayoutInfo{.windows = {window}}});
}

/// While a layout is yet to be shown, the windows are not the last ones.
bool AwaitsLayout(const CProject& project)
{
    return std::ranges::any_of(TheCommandQueue().Commands(), [&](const MainFrameCommandInfo& command) {
        return command.code == MF_CMD_SHOW_LAYOUT && command.projectGuid == project.settings.guid;
    });
}

/// Null while there is none, or while it has a dialog of its own.
MDIFrame* FindSuccessor(const CProject& project, const EditedWindow& edited)
{
    constexpr int Tolerance = 2 * MDIFrame::GridStep;
    for (const XView* view : FindViews(&project, edited.window.kind)) {
        MDIFrame* frame = OwnFrameOf(*view);
        if (frame && frame->testAttribute(Qt::WA_DeleteOnClose) &&
            (frame->RestoredGeometry().topLeft() - edited.place).manhattanLength() <= Tolerance)
            return frame;
    }
    return nullptr;
}

void PassOn(EditedWindow edited)
{
    const auto project = FindProjectDocument(edited.window.projectGuid, GuidMatch::OnServer);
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
    const std::size_t before = FindViews(project.get(), edited.window.kind).size();
    ShowLayout({.closing = LayoutClosing::Nothing, .windows = {edited.window}}, {.project = project.get()});
    if (successor && FindViews(project.get(), edited.window.kind).size() > before)
        successor->ForceClose();
}

/// Waits for the end of the dialog, after which the closed frame is deleted.
class DialogEnd : public QObject {
public:
    DialogEnd(MDIFrame& frame, std::shared_ptr<CProject> project, PWMBaseInfo window)
        : QObject(&frame), m_frame(frame), m_project(std::move(project)), m_window(std::move(window)),
          m_place(frame.RestoredGeometry().topLeft())
    {
        frame.installEventFilter(this);
    }

    bool eventFilter(QObject* watched, QEvent* event) override
    {
        if (watched == &m_frame && event->type() == QEvent::DeferredDelete && m_frame.View())
            Compare(*m_frame.View());
        return false;
    }

private:
    void Compare(XView& view)
    {
        const std::optional<PWMBaseInfo> now = CaptureWindow(view, m_frame);
        if (!now)
            return;
        PWMBaseInfo edited = m_window;
        edited.headlines = now->headlines;
        edited.settings = now->settings;
        if (TextOf(edited) != TextOf(m_window))
            QTimer::singleShot(0, qApp,
                               [edited = EditedWindow{edited, m_place, ChannelIds(*m_project)}] { PassOn(edited); });
    }

    MDIFrame& m_frame;
    const std::shared_ptr<CProject> m_project;
    const PWMBaseInfo m_window;
    const QPoint m_place;
};

} // namespace

void PassOnOpenDialog(MDIFrame& closed)
{
    const bool isEdited = QApplication::activeModalWidget() && !closed.testAttribute(Qt::WA_DeleteOnClose);
    const std::shared_ptr<CProject> project = closed.View() ? closed.View()->Project() : nullptr;
    if (!isEdited || !project || !project->IsRemoteView() || !project->document.closing)
        return;
    if (std::optional<PWMBaseInfo> window = CaptureWindow(*closed.View(), closed))
        new DialogEnd(closed, project, std::move(*window));
}
