#pragma once

// Setups of the instruments that are set up by a program of their maker. GUI thread.

#include "common/text.h"
#include "drivers/kit/driver_call.h"
#include "drivers/kit/management/setup_transfer.h"

/// A setup consists of a base part, with the equipment, and a standard part.
enum class SetupPart {
    None,
    Complete,
    Standard,
    Base
};

/// `None` when cancelled.
SetupPart AskSetupPart();
DeviceStatus ToDeviceStatus(TransferResult result);

struct MakerProgram {
    QString path;
    Text notFound;     ///< The path follows it.
    QString extension; ///< Of its files.
    QString patterns;  ///< The same, to be offered beside this program's own: ";*.pdl".
};

/// The answer to `DEV_CMD_SETUP_EDIT`: starts the program with the file that the block names or the user chooses.
DeviceStatus EditInMakerProgram(const DriverCall& call, DeviceType type, const MakerProgram& program);
