#pragma once

#include <exception>

/// What the exception that is being handled says of itself. Only inside a catch block.
inline const char* CaughtExceptionText()
{
    try {
        throw;
    } catch (const std::exception& exception) {
        return exception.what();
    } catch (...) {
        return "unknown exception";
    }
}
