#include "features/web/gui_calls.h"

#include "common/log/guarded.h"
#include "common/system/gui_call.h"
#include "common/system/program_state.h"
#include "engine/project/model/open_projects.h"
#include "engine/project/model/project.h"

#include <QTimer>

namespace {

constexpr std::chrono::milliseconds BusyPause{10};

bool IsAnyProjectBusy()
{
    return OnlyPainting::IsOn() ||
           std::ranges::any_of(ProjectDocuments(), [](const auto& project) { return project->edit.takingOver.load(); });
}

} // namespace

struct GuiCalls::Call {
    enum Stage {
        Waiting,
        Running,
        Done,
        Withdrawn
    };

    const std::function<void()>* work = nullptr; ///< the caller's, who stays until it is done or withdrawn
    Stage stage = Waiting;
};

void GuiCalls::Run(const std::function<void()>& work)
{
    if (IsUserInterfaceThread())
        return work();
    const auto call = std::make_shared<Call>();
    call->work = &work;
    QMetaObject::invokeMethod(
        &m_receiver, [this, call] { Perform(call); }, Qt::QueuedConnection);
    std::unique_lock lock(m_mutex);
    m_changed.wait(lock, [&] { return call->stage == Call::Done || (call->stage == Call::Waiting && !m_open); });
    if (call->stage == Call::Done)
        return;
    call->stage = Call::Withdrawn;
    throw Cancelled();
}

void GuiCalls::Perform(const std::shared_ptr<Call>& call)
{
    if (IsAnyProjectBusy())
        return QTimer::singleShot(BusyPause, &m_receiver, [this, call] { Perform(call); });
    std::unique_lock lock(m_mutex);
    if (call->stage != Call::Waiting)
        return;
    call->stage = Call::Running;
    lock.unlock();
    const WorkForOthers browser;
    Guarded("WebServer::GuiCall", *call->work);
    lock.lock();
    call->stage = Call::Done;
    m_changed.notify_all();
}

void GuiCalls::SetOpen(bool open)
{
    const std::scoped_lock lock(m_mutex);
    m_open = open;
    m_changed.notify_all();
}

void GuiCalls::ThrowIfClosed() const
{
    const std::scoped_lock lock(m_mutex);
    if (!m_open)
        throw Cancelled();
}
