// Stands in for the library of PI imagers.

#include "drivers/pi/pi_library.h"

#include "../support/camera_stand_in.h"

#include <chrono>
#include <cmath>
#include <thread>

struct ZelkPICamera {
    int slot;
};

extern "C" CameraStandIn* TheCameraStandIn()
{
    static CameraStandIn cameras;
    return &cameras;
}

namespace {

CameraStandIn& Cameras()
{
    return *TheCameraStandIn();
}

ZelkPICamera* Create(uint32_t serial, int32_t slot, const char* folder)
{
    Cameras().Note("create" + std::to_string(serial) + std::string(folder).substr(std::string(folder).size() - 4));
    const std::scoped_lock lock(Cameras().mutex);
    return Cameras().isPresent && Cameras().open.insert(slot).second ? new ZelkPICamera{slot} : nullptr;
}

void Destroy(ZelkPICamera* camera)
{
    const std::scoped_lock lock(Cameras().mutex);
    Cameras().open.erase(camera->slot);
    delete camera;
}

int32_t Init(ZelkPICamera*, int32_t* width, int32_t* height)
{
    *width = CameraStandIn::Width;
    *height = CameraStandIn::Height;
    return 0;
}

int32_t ReadFrame(ZelkPICamera*, uint16_t* values, int32_t)
{
    while (Cameras().hangs)
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
    if (!Cameras().isPresent)
        return ZELK_PI_FAILURE;
    if (!Cameras().sendsImages)
        return ZELK_PI_NO_FRAME;
    for (int pixel = 0; pixel < CameraStandIn::Width * CameraStandIn::Height; ++pixel)
        values[pixel] = static_cast<uint16_t>(1000 + 10 * CameraStandIn::Temperature(pixel));
    if (Cameras().firstPixel >= 0)
        values[0] = static_cast<uint16_t>(Cameras().firstPixel);
    return ZELK_PI_FRAME;
}

} // namespace

extern "C" const ZelkPIFunctions* ZelkPIGetFunctions()
{
    static constexpr ZelkPIFunctions Functions = {
        .interfaceVersion = ZELK_PI_INTERFACE,
        .create = Create,
        .destroy = Destroy,
        .getSerial = [](ZelkPICamera*) { return uint32_t{4711}; },
        .init = Init,
        .setRadiation =
            [](ZelkPICamera*, float emissivity, float, float ambient) {
                Cameras().Note("radiation" + std::to_string(std::lround(100 * emissivity)) + ',' +
                               std::to_string(std::lround(ambient)));
            },
        .start = [](ZelkPICamera*) { return int32_t{0}; },
        .stop = [](ZelkPICamera*) {},
        .readFrame = ReadFrame,
        .getTemperatures =
            [](ZelkPICamera*, ZelkPITemperatures* temperatures) {
                *temperatures = {41, 42, 43};
            },
        .forceFlag = [](ZelkPICamera*,
                        float milliseconds) { Cameras().Note("flag" + std::to_string(int(milliseconds))); },
        .getFocus = [](ZelkPICamera*) { return static_cast<float>(Cameras().focus); },
        .setFocus = [](ZelkPICamera*, float position) { Cameras().focus = position; },
    };
    return &Functions;
}
