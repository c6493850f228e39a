#include "features/scripting/stop_offer.h"

#include "common/connector.h"
#include "common/format.h"
#include "common/system/gui_call.h"
#include "features/scripting/script_runner.h"
#include "features/scripting/script_windows.h"

#include <QScopedValueRollback>

bool StopOffer::IsDue()
{
    if (!m_hasPosted.exchange(true))
        QMetaObject::invokeMethod(
            &m_guiThread, [this] { NoteEvents(); }, Qt::QueuedConnection);
    return std::chrono::duration<double>(GetPerformanceSeconds() - m_lastEvents) >= m_patience;
}

bool StopOffer::Update()
{
    const QScopedValueRollback updating(m_updating, true);
    m_awaitsUser = false;
    const WorkForOthers::Interruption forUser;
    if (!m_window) {
        // What waits for the script, such as a start, must not be begun once more meanwhile.
        Connected<ScriptWindows>().LockCommands(true);
        m_window.emplace(Format("Script '%s'", m_script.fileName), 1, BusyFlag::NoProgressBar);
    }
    return m_window->Update(0, "The script is running and holds up the windows. Cancel ends it.");
}

void StopOffer::NoteEvents()
{
    m_hasPosted = false;
    // While the script waits for a device, the windows are painted, but take no Cancel.
    const bool worksOn = OnlyPainting::IsOn() || m_updating;
    const bool isInterrupted = &ScriptRunner::Running().Current() != &m_script;
    m_awaitsUser = isInterrupted || (!worksOn && Connected<ScriptWindows>().AwaitUser());
    if (worksOn || ScriptRunner::Running().HasQuit())
        return;
    m_lastEvents = GetPerformanceSeconds();
    CloseWindow();
}

void StopOffer::CloseWindow()
{
    m_window.reset();
    Connected<ScriptWindows>().LockCommands(false);
}
