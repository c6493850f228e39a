#pragma once

// Dialogues with a controller outside its poll. The device has to be open: by an `OpenedDevice` of the caller, or in a
// job (device_jobs.h). All wait. A missing, damaged or exception reply is a failure.

#include "drivers/modbus/modbus_exchange.h"
#include "drivers/w750/w750_settings.h"

#include <QByteArray>

#include <optional>

inline constexpr int W750RegistersPerRequest = 64;
/// Where the output process image begins.
inline constexpr int W750OutputImageRegister = 0x200;

/// Two bytes for each register, the high one first.
std::optional<QByteArray> W750ReadInputRegisters(int index, int start, int count, int chunk = W750RegistersPerRequest);
/// Several requests write the last registers first, so that a command, which begins the area, takes effect when all its
/// data are there. An odd last byte is followed by 0.
bool W750WriteRegisters(int index, QByteArrayView bytes, int start);

/// Finds out which program the controller runs, and sets the register map.
void W750DetectRegisterMap(int index, W750DeviceInfo& settings);

/// The commands of a QORN controller.
enum class QornCommand : int {
    None = 0,
    LoadConfiguration = 1,
    Backup = 2,
    ChangePassword = 3,
    Identify = 4,
    LoadSetup = 5,
    SaveSetup = 6,
    EndTransfer = 7,
    AlarmParameters = 8
};

inline constexpr int QornCommandHeaderSize = 10;

/// The header of a command, with the password. The command's data follow.
QByteArray W750BuildAccessCommand(QornCommand code, const W750DeviceInfo& settings);

struct QornAnswer {
    static constexpr int None = 0;
    static constexpr int Done = 1;
    static constexpr int FirstError = 0x80;
    static constexpr int CardError = 254;
    static constexpr int AccessDenied = 255;

    int code = None;
    QByteArray bytes; ///< With the status in the first. Only of an answer.

    bool IsDone() const { return code == Done; }
    bool IsError() const { return code >= FirstError; }
};

/// Waits for the answer to a command that has been written, and confirms it.
QornAnswer W750AwaitCommandReply(int index, const W750DeviceInfo& settings, int registers, double timeoutSeconds);
/// Writes a command and waits for its answer. There is none when the command could not be written.
QornAnswer W750RunCommand(int index, const W750DeviceInfo& settings, QByteArrayView command, int registers,
                          double timeoutSeconds);

/// The frames for modules with registers of their own: on the network they belong to unit 0, which on a serial line
/// would address every device.
ModbusFraming W750ModuleFraming(ModbusFraming framing);

// Modules with registers of their own. The offsets are those of `W750ModuleInfo`.

std::optional<int> W750ReadModuleRegister(int index, int outputOffset, int inputOffset, int moduleRegister);
std::optional<int> W750Read494Register(int index, int outputOffset, int inputOffset, int moduleRegister);
/// Sets up the counters and the power modules for a measurement, or again after a lost connection, and learns how the
/// latter scale their values. The settings are the measurement's own copy. False when a module did not take it.
bool W750InitSpecialModules(int index, W750DeviceInfo& settings);
/// Sets a counter to 0, if its module can do that. The number counts those of all modules from 1. False when the module
/// did not take it.
bool W750ResetCounter(int index, const W750DeviceInfo& settings, int number);
