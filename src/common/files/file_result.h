#pragma once

#include <cstdint>

/// No value is zero: compare with FILE_OK.
enum class FileResult : std::uint8_t {
    FILE_NO_DIRECTORY = 249,
    FILE_ERROR = 251,
    FILE_OK = 255,
};
using enum FileResult;

/// Whether a failing file operation tells the user.
enum class ErrorMode {
    Silent = 0,
    ShowCopyErrors = 1, ///< only CopyFileRange reports
    Show = 5,           ///< the system's error text and the path
};
