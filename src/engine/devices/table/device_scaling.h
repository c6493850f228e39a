#pragma once

#include <QString>

#include <vector>

/// A linear scaling of one of a device's channels. As in all tables with these headings, X1 to Y1 is the raw range, and
/// X2 to Y2 what it stands for.
struct DeviceScalingInfo {
    static constexpr int MaxDecimals = 6;

    QString name = {};
    float x1 = 0;
    float y1 = 0;
    float x2 = 0;
    float y2 = 0;
    int decimals = 2;
    int driverValue = -1; ///< only carried along
    QString unit = {};

    bool operator==(const DeviceScalingInfo&) const = default;
};

/// Shifts the scalings from the 1-based `position` on down by `count` rows, or up for a negative count. A row into
/// which nothing moves stays as it is.
void MoveScalings(std::vector<DeviceScalingInfo>& scalings, int position, int count, bool moveNames);
