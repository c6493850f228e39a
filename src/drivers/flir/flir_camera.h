#pragma once

#include "drivers/flir/flir_settings.h"

enum class FlirFocus : std::int32_t {
    Nearer = 0,
    Farther = 1,
    Automatic = 2,
};

/// One camera, as its own thread sees it. All functions may wait.
class FlirCamera {
public:
    virtual ~FlirCamera() = default;

    virtual bool Connect() = 0;
    virtual void Disconnect() = 0;
    /// Sets the camera up and begins its images. Puts their size, and the measuring range if it tells it, into `image`.
    virtual bool StartImages(ThermoViewSettings& image) = 0;
    /// Takes an image that begins after the call. False when none has come for a moment, or one of another size.
    virtual bool ReadImage(std::span<std::byte> frame) = 0;
    /// Empty when it does not tell.
    virtual QString ReadSerial() = 0;
    virtual void MoveFocus(FlirFocus) {}
};

/// Over GigE Vision.
std::unique_ptr<FlirCamera> MakeGigECamera(const FlirCameraSettings& settings);
/// Through the library of flir_library.h. `timeout` is that of a ping, in seconds; `forWindow`: a window shows the
/// images.
std::unique_ptr<FlirCamera> MakeControlledCamera(const FlirCameraSettings& settings, int range, double timeout,
                                                 bool forWindow);
bool IsFlirLibraryThere();
