#include "app/core/program_requests.h"

#include "app/core/application.h"
#include "app/core/documents.h"
#include "app/core/shutdown.h"
#include "common/system/gui_call.h"
#include "toolkit/style/toolkit_context.h"

#include <QTimer>

namespace {

constexpr std::chrono::milliseconds StartPollInterval{100};

} // namespace

void ProgramRequests::SetQuietExit()
{
    TheApp().Closing().SetQuietExit();
}

void* ProgramRequests::MainWindowHandle()
{
    return TheToolkitContext().mainFrame.data();
}

void ProgramRequests::PostQuietExit()
{
    Post([] {
        TheApp().Closing().SetQuietExit();
        TheApp().Closing().OnClose();
    });
}

void ProgramRequests::PostNewProject()
{
    Post([] {
        if (!TheApp().Closing().IsClosingProjects())
            CreateNewProject(std::nullopt);
    });
}

void ProgramRequests::Post(void (*work)())
{
    // Start-up handles events too, and is not ready for either request.
    const auto run = [this, work] {
        if (TheApp().GetStartPhase() == StartPhase::Started)
            work();
        else
            QTimer::singleShot(StartPollInterval, &m_receiver, [this, work] { Post(work); });
    };
    PostToGuiThread(m_receiver, run);
}
