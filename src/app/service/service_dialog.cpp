#include "app/service/service_dialog.h"

#include "app/service/texts.h"
#include "engine/acquisition/manager/service_status.h"

namespace {

constexpr int PictureSize = 32;

} // namespace

DialogZELKService::DialogZELKService(ServiceOperations operations, QWidget* parent)
    : XDialog("ZELK Service operations", parent), m_operations(std::move(operations)), m_picture(new XStatic),
      m_status(new XStatic)
{
    using enum State;
    SetHelpContext(text::ServiceTopic.id);
    OkButton().SetVisible(false);
    CancelButton()->setText("Close");
    Form head = Body().Row();
    head.Add(IdPicture, m_picture);
    head.Add(IdStatus, m_status);
    head.Stretch();

    Form columns = Body().Row();
    Form running = columns.Column();
    AddOperation(
        running, IdStart, "Start service", Installed, Running, [this] { return m_operations.Start(); }, Icon::Start);
    AddOperation(
        running, IdStop, "Stop service", Running, Installed, [this] { return m_operations.Stop(); }, Icon::Stop);
    AddOperation(running, IdRestart, "Restart service", Running, Running, [this] { return m_operations.Restart(); });
    running.Stretch();
    Form setUp = columns.Column();
    AddOperation(setUp, IdInstall, "Install service", NotInstalled, Installed,
                 [this] { return m_operations.Install(); });
    AddOperation(setUp, IdInstallAndStart, "Install and start service", NotInstalled, Running,
                 [this] { return m_operations.Install() && m_operations.Start(); });
    AddOperation(setUp, IdStopAndUninstall, "Stop and unistall service", Running, NotInstalled,
                 [this] { return m_operations.Stop() && m_operations.Uninstall(); });
    AddOperation(setUp, IdUninstall, "Uninstall service", Installed, NotInstalled,
                 [this] { return m_operations.Uninstall(); });
    if (m_operations.Unit().IsUserUnit())
        Body().Label("To keep the service running while you are logged out, run \"loginctl enable-linger\" once.");
    Refresh();
}

void DialogZELKService::AddOperation(Form form, int id, const char* caption, State from, State to,
                                     std::function<bool()> operation, Icon icon)
{
    const auto run = [this, to, operation] {
        setEnabled(false); // The waits keep the windows alive.
        const bool done = operation();
        setEnabled(true);
        Refresh();
        if (done && m_state == to)
            EndDialog(IdOk);
    };
    const auto button = form.Button(id, caption, run, icon).EnabledIf([this, from] { return m_state == from; });
    button->setMinimumWidth(210);
    button->setAutoDefault(false);
}

void DialogZELKService::Refresh()
{
    const auto show = [this](State state, const Text& status, Icon lamp) {
        m_state = state;
        m_status->setText(LoadResourceText(status));
        m_picture->setPixmap(LoadIcon(lamp).pixmap(PictureSize));
    };
    if (IsServiceConnectionOpen())
        show(State::Running, text::ServiceIsRunning, Icon::LampGreen);
    else if (m_operations.Unit().IsServiceInstalled())
        show(State::Installed, text::ServiceNotRunning, Icon::LampYellow);
    else
        show(State::NotInstalled, text::ServiceNotInstalled, Icon::LampGrey);
    UpdateRules();
}
