#pragma once

#include "app/service/service_operations.h"
#include "toolkit/dialogs/x_dialog.h"

/// "ZELK Service operations". A button that reaches its aim closes it with IdOk.
class DialogZELKService : public XDialog {
public:
    enum ControlId {
        IdPicture = 4420,
        IdStatus = 3193,
        IdStart = 2971,
        IdStop = 2974,
        IdRestart = 2975,
        IdInstall = 3995,
        IdInstallAndStart = 3062,
        IdStopAndUninstall = 2701,
        IdUninstall = 3990,
    };

    explicit DialogZELKService(ServiceOperations operations, QWidget* parent = nullptr);

private:
    enum class State {
        NotInstalled,
        Installed,
        Running
    };

    void AddOperation(Form form, int id, const char* caption, State from, State to, std::function<bool()> operation,
                      Icon icon = Icon::None);
    void Refresh();

    ServiceOperations m_operations;
    State m_state = State::NotInstalled;
    XStatic* m_picture;
    XStatic* m_status;
};
