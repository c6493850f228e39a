#pragma once

#include "common/connector.h"
#include "engine/hooks/program_control.h"

#include <QObject>

/// Serves `ProgramControl` while it lives.
class ProgramRequests final : public ProgramControl {
public:
    void SetQuietExit() override;
    void* MainWindowHandle() override;
    void PostQuietExit() override;
    void PostNewProject() override;

private:
    void Post(void (*work)());

    QObject m_receiver;
    Connection<ProgramControl> m_connection{*this};
};
