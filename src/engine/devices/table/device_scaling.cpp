#include "engine/devices/table/device_scaling.h"

#include <cstdint>

void MoveScalings(std::vector<DeviceScalingInfo>& scalings, int position, int count, bool moveNames)
{
    const std::int64_t rows = std::ssize(scalings);
    if (position < 1 || position > rows)
        return;
    const std::vector<DeviceScalingInfo> before = scalings;
    for (std::int64_t row = position - 1; row < rows; ++row) {
        const std::int64_t source = row - count;
        if (source < position - 1 || source >= rows)
            continue;
        scalings[row] = before[source];
        if (!moveNames)
            scalings[row].name = before[row].name;
    }
}
