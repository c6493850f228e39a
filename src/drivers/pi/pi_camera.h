#pragma once

#include "drivers/kit/library_thread.h"
#include "drivers/kit/thermal/camera_session.h"
#include "drivers/pi/pi_library.h"
#include "drivers/pi/pi_settings.h"

bool IsPILibraryThere();
/// Where the calibration files of the cameras are.
QString PICameraFolder();

/// An open camera. It has a thread of its own, which takes its images one after another, and which opens it again when
/// they fail to come.
class PICamera {
public:
    /// Null when there is no such camera. `slot` tells it from the others that are open.
    static std::shared_ptr<PICamera> Open(const PIDeviceInfo& settings, int slot);
    ~PICamera();
    PICamera(const PICamera&) = delete;
    PICamera& operator=(const PICamera&) = delete;

    int Slot() const;
    QString Serial() const;

    // These wait for the camera, but not for ever.

    /// Begins the images. It is lost when none comes for `timeout` seconds. Nothing when it fails.
    std::optional<QSize> Start(double timeout);
    /// Once, after the start: until the images have settled. False when the camera fails. One that sends nothing may do
    /// so later.
    bool AwaitImages();
    /// Nothing for a camera without a motor.
    std::optional<float> Focus() const;

    // These do not.

    void MoveFocus(float position);
    /// From now on, `Take` wants a new image.
    void Request();
    DeviceStatus Take(std::span<std::byte> frame);
    /// At the time of the image that was taken last.
    ZelkPITemperatures Temperatures() const;

private:
    struct State;

    explicit PICamera(std::shared_ptr<State> state);

    const std::shared_ptr<State> m_state; ///< shared with the thread, which a library that hangs keeps alive
    mutable LibraryThread m_thread;
};
