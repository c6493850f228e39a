#include "features/user_admin/ui/login/automatic_logout.h"

#include "common/connector.h"
#include "common/time/clock.h"
#include "common/time/time_zone.h"
#include "toolkit/dialogs/auto_logout.h"
#include "toolkit/dialogs/dismiss_dialog.h"
#include "toolkit/frames/frame_host.h"

#include <QWidget>

#include <algorithm>

namespace {

constexpr double StepSeconds = 2;
/// A window that will not close must not keep somebody logged in for good.
constexpr int MaxRefusals = 3;
constexpr int MaxDismissals = 20;

} // namespace

void AutomaticLogout::NoteActivity()
{
    m_activityTime = GetStandardTime();
}

bool AutomaticLogout::Check(int idleSeconds)
{
    const double now = GetPerformanceSeconds();
    if (m_phase == Phase::Idle) {
        // A clock that is set back would add that much to the idle time allowed.
        m_activityTime = std::min(m_activityTime, GetStandardTime());
        if (GetStandardTime() - m_activityTime <= idleSeconds)
            return false;
        m_phase = Phase::ClosingWindows;
        m_deadline = now + StepSeconds;
    }
    AutoLogoutState() = AutoLogout::Expired;

    if (QWidget* window = NextWindow()) {
        if (now - m_deadline > StepSeconds || (m_forced && !m_refusals.contains(window))) {
            m_deadline = now;
            ++m_refusals[window];
            if (window->close())
                m_refusals[window] = MaxRefusals; // it may be a while before it is deleted
        }
        return false;
    }
    if (std::exchange(m_phase, Phase::LogoutPending) == Phase::ClosingWindows)
        m_deadline = now;
    if (now - m_deadline <= StepSeconds && !m_forced)
        return false;
    // A dialog that has not cancelled itself would be handed to the next user, with this one's rights.
    return ++m_dismissals > MaxDismissals || !DismissDialog();
}

void AutomaticLogout::Force()
{
    m_phase = Phase::ClosingWindows;
    m_forced = true;
}

void AutomaticLogout::Reset()
{
    m_phase = Phase::Idle;
    m_forced = false;
    m_refusals.clear();
    m_dismissals = 0;
    NoteActivity();
}

QWidget* AutomaticLogout::NextWindow() const
{
    const QList<QWidget*> windows = Connected<FrameHost>().RegisteredWindows();
    const auto next = std::find_if(windows.rbegin(), windows.rend(),
                                   [this](const QWidget* window) { return m_refusals.value(window) < MaxRefusals; });
    return next != windows.rend() ? *next : nullptr;
}
