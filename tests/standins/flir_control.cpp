// Stands in for the maker's control of FLIR cameras. Its cameras send 32 x 24 images: pixel (x, y) has 300 + x + y /
// 100 Kelvin. A test reads and changes it through StandInFlir.

#include "drivers/flir/flir_library.h"

#include "../support/flir_stand_in.h"

#include <cstring>

struct ZelkFlirCamera {
    ZelkFlirOnEvent onEvent;
    void* owner;
};

namespace {

FlirStandIn standIn;

void Note(const std::string& call)
{
    const std::scoped_lock lock(standIn.mutex);
    standIn.calls.push_back(call);
}

} // namespace

extern "C" FlirStandIn* StandInFlir()
{
    return &standIn;
}

extern "C" const ZelkFlirFunctions* ZelkFlirGetFunctions()
{
    static const ZelkFlirFunctions functions = {
        .interfaceVersion = ZELK_FLIR_INTERFACE,
        .create =
            [](ZelkFlirOnEvent onEvent, void* owner) {
                return new ZelkFlirCamera{onEvent, owner};
            },
        .destroy = [](ZelkFlirCamera* camera) { delete camera; },
        .connect =
            [](ZelkFlirCamera* camera, int32_t model, int32_t interfaceCode, int32_t mode, const char* address) {
                Note("connect " + std::to_string(model) + ' ' + std::to_string(interfaceCode) + ' ' +
                     std::to_string(mode) + ' ' + address);
                if (!standIn.present)
                    return int32_t{7};
                camera->onEvent(camera->owner, ZELK_FLIR_RANGES_AVAILABLE);
                return int32_t{0};
            },
        .disconnect = [](ZelkFlirCamera*) { Note("disconnect"); },
        .readNumber =
            [](ZelkFlirCamera*, int32_t property, double* value) {
                const std::scoped_lock lock(standIn.mutex);
                *value = standIn.numbers[property];
                return int32_t{0};
            },
        .writeNumber =
            [](ZelkFlirCamera* camera, int32_t property, double value) {
                {
                    const std::scoped_lock lock(standIn.mutex);
                    standIn.numbers[property] = value;
                }
                if (property == ZELK_FLIR_RANGE) {
                    camera->onEvent(camera->owner, ZELK_FLIR_RANGE_CHANGED);
                    camera->onEvent(camera->owner, ZELK_FLIR_INIT_COMPLETED);
                }
                return int32_t{0};
            },
        .readText =
            [](ZelkFlirCamera*, int32_t property, char* text, int32_t size) {
                std::strncpy(text, property == ZELK_FLIR_SERIAL ? "4711" : "A320-1", size);
                return int32_t{0};
            },
        .writeText =
            [](ZelkFlirCamera*, int32_t property, const char* text) {
                Note("text " + std::to_string(property) + ' ' + text);
                return int32_t{0};
            },
        .readImage =
            [](ZelkFlirCamera*, float* temperatures, int32_t size) {
                constexpr int Width = FlirStandIn::Width;
                constexpr int Pixels = Width * FlirStandIn::Height;
                if (!standIn.sendsImages)
                    return int32_t{0};
                const bool isEmpty = standIn.emptyImages > 0 && standIn.emptyImages-- > 0;
                for (int pixel = 0; size >= Pixels && pixel < Pixels; ++pixel) {
                    const int row = pixel / Width;
                    temperatures[pixel] =
                        isEmpty ? 0 : 300 + static_cast<float>(pixel % Width) + static_cast<float>(row) / 100;
                }
                return int32_t{Pixels};
            },
        .act =
            [](ZelkFlirCamera*, int32_t action) {
                Note("act " + std::to_string(action));
                return int32_t{0};
            },
        .resultText = [](int32_t result) { return result == 0 ? "OK" : "no camera"; },
    };
    return &functions;
}
