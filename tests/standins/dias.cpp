// Stands in for the library of DIAS cameras. Camera 1 has an area, as have recordings, 2 does not tell its name, and 3
// has a single line.

#include "drivers/dias/dias_library.h"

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

constexpr int NamelessCamera = 2;
constexpr int LineCamera = 3;

std::atomic<ZelkDiasOnFrame> onFrame = nullptr;

CameraStandIn& Cameras()
{
    return *TheCameraStandIn();
}

template <class Value>
int32_t Give(Value value, int32_t size, void* target)
{
    if (size != int32_t{sizeof(Value)})
        return 1;
    std::memcpy(target, &value, sizeof(Value));
    return 0;
}

int32_t GiveName(int32_t camera, int32_t size, void* target)
{
    if (camera == NamelessCamera)
        return 1;
    std::strncpy(static_cast<char*>(target), camera == LineCamera ? "PYROLINE 16" : "PYROVIEW 192", size);
    return 0;
}

/// Ten counts for each degree, from 1000 on.
int32_t GiveFrame(int32_t size, void* target)
{
    while (Cameras().hangs)
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
    auto* const counts = static_cast<uint16_t*>(target);
    for (int pixel = 0; pixel < size / 2; ++pixel)
        counts[pixel] = static_cast<uint16_t>(1000 + 10 * CameraStandIn::Temperature(pixel));
    if (Cameras().firstPixel >= 0)
        counts[0] = static_cast<uint16_t>(Cameras().firstPixel);
    return 0;
}

int32_t GiveTable(int32_t size, void* target)
{
    int32_t table[256];
    for (int entry = 0; entry < 256; ++entry)
        table[entry] = 1000 + 10 * entry;
    if (size != int32_t{sizeof(table)})
        return 1;
    std::memcpy(target, table, sizeof(table));
    return 0;
}

int32_t ReadParameter(int32_t camera, int32_t parameter, int32_t size, void* value)
{
    if (!Cameras().isPresent && camera > 0)
        return 5;
    switch (parameter) {
    case ZELK_DIAS_CAMERA_COUNT:
        return Give(Cameras().isPresent ? int32_t{3} : int32_t{0}, size, value);
    case ZELK_DIAS_NAME:
        return GiveName(camera, size, value);
    case ZELK_DIAS_WIDTH:
        return Give(int32_t{CameraStandIn::Width}, size, value);
    case ZELK_DIAS_HEIGHT:
        return Give(camera == LineCamera ? int32_t{1} : int32_t{CameraStandIn::Height}, size, value);
    case ZELK_DIAS_CT:
        return Give(31.5f, size, value);
    case ZELK_DIAS_CT_OK:
        return Give(uint32_t{7}, size, value);
    case ZELK_DIAS_ST:
        return Give(99.0f, size, value);
    case ZELK_DIAS_ST_OK:
        return Give(uint32_t{0}, size, value);
    case ZELK_DIAS_FRAME_READY:
        return Give(int32_t{Cameras().sendsImages}, size, value);
    case ZELK_DIAS_FRAME:
        return GiveFrame(size, value);
    case ZELK_DIAS_CALIBRATION_BASE:
    case ZELK_DIAS_RANGE_MIN:
        return Give(0.0f, size, value);
    case ZELK_DIAS_CALIBRATION_STEP:
        return Give(1.0f, size, value);
    case ZELK_DIAS_RANGE_MAX:
        return Give(255.0f, size, value);
    case ZELK_DIAS_CALIBRATION_TABLE:
        return GiveTable(size, value);
    default:
        return 1;
    }
}

int32_t WriteParameter(int32_t camera, int32_t parameter, int32_t size, const void* value)
{
    if (parameter == ZELK_DIAS_ON_FRAME) {
        ZelkDiasOnFrame handler = nullptr;
        std::memcpy(&handler, value, sizeof(handler));
        onFrame = handler;
        return 0;
    }
    Cameras().Note(std::to_string(parameter) + ':' + std::to_string(camera));
    const std::scoped_lock lock(Cameras().mutex);
    if (parameter == ZELK_DIAS_OPEN || parameter == ZELK_DIAS_OPEN_FILE)
        return Cameras().isPresent && Cameras().open.insert(camera).second ? 0 : 5;
    if (parameter == ZELK_DIAS_CLOSE)
        Cameras().open.erase(camera);
    if (int32_t number = 0; size == int32_t{sizeof(number)}) {
        std::memcpy(&number, value, sizeof(number));
        Cameras().numbers[parameter] = number;
    }
    return 0;
}

} // namespace

/// As the library does with every new image.
extern "C" void AnnounceImage(int32_t camera)
{
    onFrame.load()(camera);
}

extern "C" const ZelkDiasFunctions* ZelkDiasGetFunctions()
{
    static constexpr ZelkDiasFunctions Functions = {ZELK_DIAS_INTERFACE, WriteParameter, ReadParameter};
    return &Functions;
}
