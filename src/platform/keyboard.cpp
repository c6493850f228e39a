#include "platform/keyboard.h"

#include "platform/library.h"

namespace platform {

bool IsCapsLockHeld()
{
    constexpr unsigned long CapsLockSymbol = 0xFFE5;
    constexpr int KeysPerByte = 8;
    constexpr int KeyCount = 256;

    // Loaded by name, since the service runs on computers without it.
    Library x11;
    void* (*openDisplay)(const char*) = nullptr;
    int (*closeDisplay)(void*) = nullptr;
    int (*queryKeymap)(void*, char*) = nullptr;
    unsigned char (*keyOfSymbol)(void*, unsigned long) = nullptr;
    const bool usable = x11.Load("libX11.so.6") && x11.Resolve("XOpenDisplay", openDisplay) &&
                        x11.Resolve("XCloseDisplay", closeDisplay) && x11.Resolve("XQueryKeymap", queryKeymap) &&
                        x11.Resolve("XKeysymToKeycode", keyOfSymbol);
    void* display = usable ? openDisplay(nullptr) : nullptr;
    if (!display)
        return false;
    char pressed[KeyCount / KeysPerByte] = {};
    queryKeymap(display, pressed);
    const int key = keyOfSymbol(display, CapsLockSymbol);
    closeDisplay(display);
    return (pressed[key / KeysPerByte] >> (key % KeysPerByte) & 1) != 0;
}

} // namespace platform
