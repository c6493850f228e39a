#pragma once

// What a QORN controller computes: a list of function blocks. It comes from a text file, which is written by hand or
// compiled from a program of the PLC editor.

#include "drivers/w750/w750_markers.h"

#include <QByteArrayView>
#include <QString>

#include <optional>
#include <vector>

/// What a block's pin is connected to, by the numbers in the file and in the controller.
enum class QornOperand : int {
    AnalogInput = 0,
    Wire = 1, ///< To another block, over a marker of its own kind.
    Marker = 2,
    Constant = 3,
    AnalogOutput = 4,
    Digital = 5, ///< An input, or on the other side of the block an output.
    Modbus = 6,  ///< "U" as an input, "MBO" as an output.
    Current = 7, ///< The quantities of the power modules follow each other.
    Power = 8,
    Energy = 9,
    ReactivePower = 10,
    ApparentPower = 11,
    Frequency = 12,
    PowerFactor = 13,
    Step = 14,
    Error = 98,
    StoredAnalog = 99,
    Discarded = 255
};

struct QORNModuleInput {
    QornOperand type = QornOperand::Constant;
    float value = 0; ///< The constant, or the operand's number.
};

struct QORNModuleOutputTarget {
    QornOperand type = QornOperand::Discarded;
    int number = 0;
};

struct QORNModuleOutput {
    std::vector<QORNModuleOutputTarget> targets;
};

struct QORNPLCFunction {
    int code = 0;
    int instance = 0; ///< Counts the blocks with this code.
    std::vector<QORNModuleInput> inputs;
    std::vector<QORNModuleOutput> outputs;
    std::vector<int> steps; ///< In which it runs; empty for all.
};

struct QORNConfiguration {
    std::vector<QORNMarker> markers; ///< The values that they start with.
    std::vector<QORNPLCFunction> functions;
};

/// Nothing for a text that is no configuration, or ends too early.
std::optional<QORNConfiguration> ParseQornConfiguration(QByteArrayView text);
/// Reads a configuration or compiles a program. Tells the user when that fails. GUI thread.
std::optional<QORNConfiguration> ReadQornConfiguration(const QString& path);
