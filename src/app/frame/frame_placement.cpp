#include "app/frame/frame_placement.h"

#include "common/files/files.h"
#include "common/files/paths.h"
#include "common/system/program_folders.h"
#include "engine/settings/program/settings.h"
#include "engine/settings/startup/last_settings.h"
#include "toolkit/controls/window_helpers.h"
#include "toolkit/frames/mdi_client.h"

#include <QScreen>

namespace {

constexpr Color BackgroundTop = 0xFEFEFE;
constexpr Color BackgroundBottom = 0xDEDEDE;
constexpr double StandardShare = 0.9;

QRect StandardRect(const QScreen& screen)
{
    QRect rect(QPoint(), screen.availableSize() * StandardShare);
    rect.moveCenter(screen.availableGeometry().center());
    return rect;
}

} // namespace

void ShowInStartPlacement(QWidget& frame)
{
    const WindowPlacement saved = LastSettings()->mainWindow;
    const bool everSaved = saved.normalRect.left != 0 || saved.normalRect.right != 0;
    const StartupWindowSize mode = everSaved ? Settings()->start.windowSize : StartupWindowSize::PrimaryMonitor;
    const bool restored = mode == StartupWindowSize::LastPosition;
    if (restored && !saved.normalRect.IsEmpty())
        frame.setGeometry(FitRectToMonitor(saved.normalRect.ToQRect(), MonitorFit::MoveInside));
    else if (mode == StartupWindowSize::AllMonitors)
        frame.setGeometry(frame.screen()->virtualGeometry());
    else
        frame.setGeometry(StandardRect(*frame.screen()));

    if (mode == StartupWindowSize::PrimaryMonitor || (restored && saved.showState == WindowShowState::Maximized))
        frame.showMaximized();
    else
        frame.show();
    frame.raise();
    frame.activateWindow();
}

void StoreFramePlacement(const QWidget& frame)
{
    const WindowShowState state = frame.isMaximized()   ? WindowShowState::Maximized
                                  : frame.isMinimized() ? WindowShowState::Minimized
                                                        : WindowShowState::Normal;
    const QRect normal = frame.normalGeometry().isValid() ? frame.normalGeometry() : frame.geometry();
    ChangeLastSettings(
        [&](LastSettingsInfo& last) { last.mainWindow = {.showState = state, .normalRect = Rect::FromQRect(normal)}; });
}

void SetUpBackground(CMDIClient& client)
{
    client.SetSaveSettings(false);
    client.SetDisplayMode(CMDIClient::DisplayMode::Center);
    client.SetBackgroundColors(BackgroundTop, BackgroundBottom);
    if (const QString picture = FindProgramPicture("#background"); !picture.isEmpty())
        client.LoadBackgroundPicture(picture);
}

QString FindProgramPicture(const QString& name)
{
    for (const char* extension : {".png", ".jpg"}) {
        if (const QString path = JoinPath(GetProgramFolders().program, name + extension); FileExists(path))
            return path;
    }
    return {};
}
