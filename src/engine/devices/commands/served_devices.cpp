#include "engine/devices/commands/served_devices.h"

#include <algorithm>
#include <vector>

namespace {

thread_local std::vector<int> served;

} // namespace

ServedDevice::ServedDevice(int index)
{
    served.push_back(index);
}

ServedDevice::~ServedDevice()
{
    served.pop_back();
}

bool IsBeingServed(int index)
{
    return std::ranges::count(served, index) > 0;
}
