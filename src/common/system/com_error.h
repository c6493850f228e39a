#pragma once

#include <QString>

#include <cstdint>

/// The text for the failure code of a connection to a remote server object. Any thread.
QString FormatComError(std::uint32_t code);
