#pragma once

// Where a pyrometer keeps its values.

#include "drivers/pyro_spot/pyro_spot_settings.h"

#include <QByteArrayView>

enum class PyroSpotUnit {
    Celsius,
    Ratio
};

struct PyroSpotChannel {
    const char* name;
    PyroSpotUnit unit;
    int inputRegister;
};

/// In the order of the scan record. A standard pyrometer has the first four.
inline constexpr std::array PyroSpotChannels{
    PyroSpotChannel{"Device", PyroSpotUnit::Celsius, 22},  PyroSpotChannel{"MaxDev", PyroSpotUnit::Celsius, 23},
    PyroSpotChannel{"Target", PyroSpotUnit::Celsius, 257}, PyroSpotChannel{"Em", PyroSpotUnit::Ratio, 258},
    PyroSpotChannel{"Flame", PyroSpotUnit::Celsius, 269},  PyroSpotChannel{"Soot", PyroSpotUnit::Ratio, 270},
    PyroSpotChannel{"OT", PyroSpotUnit::Ratio, 271},       PyroSpotChannel{"Chn1", PyroSpotUnit::Celsius, 264},
    PyroSpotChannel{"Chn2", PyroSpotUnit::Celsius, 311},
};
inline constexpr int StandardPyroSpotChannels = 4;

/// The channel's value in the data of a reply.
float DecodePyroSpotValue(const PyroSpotChannel& channel, QByteArrayView data, int firstRegister);

struct PyroSpotIdentity {
    QString name;
    QString serialNumber;
};

/// Waits for an open device.
std::optional<PyroSpotIdentity> ReadPyroSpotIdentity(int index);

struct PyroSpotSetting {
    int holdingRegister = 0;
    int value = 0;
};
/// What the pyrometer has to be told.
std::vector<PyroSpotSetting> ListPyroSpotSettings(const PyroSpotSettings& settings);
