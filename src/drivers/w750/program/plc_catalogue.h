#pragma once

#include <QStringView>

#include <span>

/// A type of function block, as the controller offers it.
struct PLCFunction {
    const char* name;
    int inputs;
    int outputs;
    int code;                ///< the controller's number for it
    const char* inputLabels; ///< one for each pin, with semicolons between them
    const char* outputLabels;
};

/// By type. Program files store the types, so new ones go to the end.
std::span<const PLCFunction> PLCFunctionCatalogue();
/// Null for a type that a file made up.
const PLCFunction* FindPLCFunction(int type);
