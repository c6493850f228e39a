#pragma once

#include "features/vbscript/language/program.h"

namespace vbs {

enum class TextKind {
    Script,
    Statements, ///< of Execute
    Expression, ///< of Eval
};

/// Throws the first fault of the text.
std::unique_ptr<Program> Compile(const QString& text, TextKind kind);

} // namespace vbs
