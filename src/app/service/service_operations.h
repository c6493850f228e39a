#pragma once

#include "app/service/service_unit.h"

#include <functional>

/// Installing, starting, stopping and removing the service, with all that this program must give up or take back for
/// it. Each operation reports its own failure. GUI thread.
class ServiceOperations {
public:
    /// `setFolderOwner` takes the working folder for this program, or with false leaves it to the service.
    ServiceOperations(ServiceUnit unit, std::function<bool(bool)> setFolderOwner);

    const ServiceUnit& Unit() const { return m_unit; }

    bool Install();
    bool Start();
    bool Stop();
    bool Restart();
    bool Uninstall();

private:
    bool OpenServiceManager() const;
    bool CheckInstalled() const;
    bool WaitForState(ServiceUnit::State state, int attempts) const;
    /// Closes what this program shows of the service before it gives the order.
    bool EndService(ServiceUnit::Result (ServiceUnit::*order)() const, const char* operation);
    void NoteStopped();
    void ReleaseForService();
    void TakeBack();

    ServiceUnit m_unit;
    std::function<bool(bool)> m_setFolderOwner;
};
