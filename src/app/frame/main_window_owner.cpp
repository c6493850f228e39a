#include "app/commands/commands.h"
#include "app/core/application.h"
#include "app/features.h"
#include "app/frame/main_frame.h"
#include "app/frame/measurement_windows.h"
#include "common/connector.h"
#include "toolkit/style/toolkit_context.h"

namespace {

class FrameOwner : public MainWindowOwner {
public:
    FrameOwner()
    {
        InitToolkit(m_frame);
        m_features.emplace();
    }

    ~FrameOwner() override
    {
        m_frame.DestroyWindows();
        m_features.reset();
        ShutdownToolkit();
    }

private:
    CMainFrame m_frame;
    MeasurementWindows m_measurementWindows{m_frame.StatusBar()};
    Connection<MainWindow> m_mainWindow{m_frame};
    Connection<FrameHost> m_frameHost{m_frame};
    Connection<ProjectViews> m_projectViews{m_frame.Windows()};
    Connection<DAManagerWindows> m_managerWindows{m_measurementWindows};
    std::optional<Features> m_features;
};

} // namespace

std::unique_ptr<MainWindowOwner> CreateMainWindow()
{
    DefineMainCommands();
    return std::make_unique<FrameOwner>();
}
