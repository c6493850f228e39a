#pragma once

#include "drivers/kit/opened_device.h"

#include <map>
#include <memory>
#include <set>

/// The devices with which scripts, or automation clients, exchange texts of their own. GUI thread.
class ScriptDevices {
public:
    /// `Busy` while a download has it.
    OpenResult Open(int index);
    /// Before each transfer: a device that is being measured need not be opened for it.
    bool IsReady(int index);
    void Close(int index);
    /// Once nobody talks to them. The projects would wait for ever for a device that was not closed.
    void GiveBackMeasured();

private:
    std::map<int, std::unique_ptr<OpenedDevice>> m_measured;
    std::set<int> m_others; ///< Not measured when they were opened.
};

ScriptDevices& TheScriptDevices();
