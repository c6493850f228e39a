#pragma once

#include "drivers/w750/program/plc_program.h"

#include <QByteArray>

#include <optional>

/// The text that configures the controller: the blocks of every module by step, and what each pin is connected to.
/// Free pins get a constant or are discarded. Nothing for a program with a block that the catalogue lacks.
std::optional<QByteArray> ExportQornConfiguration(const PLCProgram& program);
