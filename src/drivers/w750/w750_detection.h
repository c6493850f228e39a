#pragma once

// What is at the other end: a plain coupler, a controller, or one with the QORN program; and its row of modules. The
// device has to be open, as for w750_transport.h.

#include "drivers/w750/w750_settings.h"

/// What the QORN program tells of itself. The settings are those of its own recording.
struct QORNIdentity {
    float version = 0;
    bool backupActive = false;
    bool usesModules = true; ///< The program has the modules; otherwise they
                             ///< cannot confirm their type.
    // From version 1.39 on
    int markerCount = 0;
    float sampleInterval = 0; ///< Seconds.
    int lowDiskMode = 0;      ///< 0: the oldest files make room. Otherwise the recording stops.
    int fileHours = 0;
    bool ftpEnabled = false;
    int ftpPort = 0;
    QString ftpServer;
    QString ftpDirectory;
};

struct QornDetection {
    bool found = false;
    int errorCode = 0;     ///< The controller's answer, if it refused; 255 for a wrong password.
    bool isSilent = false; ///< It may have the program, and does not answer.
    QORNIdentity identity;

    /// Otherwise nobody knows where the controller's values and outputs lie.
    bool IsCertain() const { return errorCode == 0 && !isSilent; }
};

/// Asks the controller for the QORN program. Sets the register map, and the program's version and modules in the
/// settings.
QornDetection DetectQornController(int index, W750DeviceInfo& settings);

struct W750ModuleListResult {
    bool succeeded = false;
    int errorCode = 0; ///< As in `QornDetection`.
};

/// A PFC controller without the QORN program cannot list its modules: `ReadModuleList` finds none.
bool ListsW750Modules(const W750DeviceInfo& found);

// `found` is from `ReadModuleList`. Both are also true when nobody needs the modules or the device cannot list them.
/// Whether a device has the modules of its settings.
bool IsEquippedAsConfigured(const W750DeviceInfo& configured, const W750DeviceInfo& found);
/// Whether the values and outputs of these modules are where they were, though there may be further ones behind them.
bool KeepsModulesInPlace(const W750DeviceInfo& configured, const W750DeviceInfo& found);

/// Reads the controller's code, its hardware address and its modules, and lays them out.
W750ModuleListResult ReadModuleList(int index, W750DeviceInfo& settings);
