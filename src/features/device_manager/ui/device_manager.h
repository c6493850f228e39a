#pragma once

#include "toolkit/menus/command_set.h"

#include <QRect>

#include <memory>
#include <optional>

class MDIFrame;

/// The commands of the device manager window.
struct DeviceCmd {
    enum : CommandId {
        LargeIcons = 33060,
        Details = 33061,
        Add = 33062,
        Remove = 33077,
        Copy = 33464,
        ReceiveSetup = 33110,
        SendSetup = 33111,
        EditSetup = 33112,
        LockSetup = 33424,
        Test = 33151,
        SendCommands = 33270,
        QornEditor = 33548,
        ListProjects = 33618,
    };
};

/// Opens the one window, without a placement where it was last, or brings it to the front. GUI thread.
MDIFrame* OpenDeviceManager(std::optional<QRect> placement = {});

/// Enters `WindowKind::DeviceManager` and the dialogs of the drivers. Keep the result. GUI thread.
std::shared_ptr<void> RegisterDeviceManager();
