// Stands in for the library of InfraTec cameras. It knows one, and a simulator.

#include "drivers/infratec/infratec_library.h"

#include "../support/camera_stand_in.h"

#include <chrono>
#include <cstring>
#include <thread>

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

int32_t GetSources(char* names, int32_t size)
{
    constexpr char Names[] = "VarioCAM 7\r\nir Simulator\r\n";
    constexpr int32_t Length = sizeof(Names) - 1;
    if (!Cameras().isPresent)
        return 0;
    if (names && size >= Length)
        std::memcpy(names, Names, Length);
    return Length;
}

int32_t InitSource(int32_t source)
{
    Cameras().Note("init" + std::to_string(source));
    // It needs several attempts.
    return ++Cameras().numbers[source] < 3 ? -1 : 0;
}

int32_t CloseSource(int32_t source)
{
    Cameras().Note("close" + std::to_string(source));
    return 0;
}

int32_t Grab(int32_t, float* kelvin, int32_t size, int32_t* width, int32_t* height)
{
    constexpr int Pixels = CameraStandIn::Width * CameraStandIn::Height;
    while (kelvin && Cameras().hangs)
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
    *width = CameraStandIn::Width;
    *height = CameraStandIn::Height;
    if (!Cameras().sendsImages || (kelvin && size != Pixels * int{sizeof(float)}))
        return 0;
    for (int pixel = 0; kelvin && pixel < Pixels; ++pixel)
        kelvin[pixel] = CameraStandIn::Temperature(pixel) + 273.15f;
    return 1;
}

} // namespace

extern "C" const ZelkInfraTecFunctions* ZelkInfraTecGetFunctions()
{
    static constexpr ZelkInfraTecFunctions Functions = {ZELK_INFRATEC_INTERFACE, GetSources, InitSource, CloseSource,
                                                        Grab};
    return &Functions;
}
