#pragma once

// What a SensoTorq measures, and its replies.

#include <QByteArray>
#include <QByteArrayView>

#include <array>
#include <optional>

struct SensoTorqQuantity {
    char letter; ///< Precedes its value in a reply.
    const char* name;
    const char* unit;
    float scale;
    int decimals = 1;
};

inline constexpr std::array SensoTorqQuantities{
    SensoTorqQuantity{'M', "M", "Nm", 0.01f},   SensoTorqQuantity{'n', "n", "1/min", 0.1f},
    SensoTorqQuantity{'f', "f", "Hz", 0.1f},    SensoTorqQuantity{'S', "S", "kVA", 0.0001f},
    SensoTorqQuantity{'P', "P", "kW", 0.0001f}, SensoTorqQuantity{'Q', "Q", "kvar", 0.0001f},
    SensoTorqQuantity{'y', "PF", "", 0.01f, 2}, SensoTorqQuantity{'L', "Pmech", "kW", 0.0001f},
    SensoTorqQuantity{'w', "ETA", "", 0.1f},    SensoTorqQuantity{'U', "U", "V", 0.1f},
    SensoTorqQuantity{'I', "I", "A", 0.01f},    SensoTorqQuantity{'s', "STH", "", 1},
    SensoTorqQuantity{'r', "RTH", "", 1},
};

/// What lies before the checksum of a line; nothing when that is missing or wrong.
std::optional<QByteArrayView> CheckSensoTorqLine(QByteArrayView line);
/// Nothing when the reply lacks the quantity.
std::optional<float> FindSensoTorqValue(QByteArrayView reply, const SensoTorqQuantity& quantity);
