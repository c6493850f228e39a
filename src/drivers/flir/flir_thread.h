#pragma once

#include "drivers/flir/flir_camera.h"
#include "drivers/kit/thermal/fetched_frames.h"

/// One camera and its thread. Only there is the camera touched, so that nobody else ever waits for it. Any thread.
class FlirThread {
public:
    enum class AfterLoss {
        Reconnect, ///< every ten seconds
        StayClosed
    };

    FlirThread(std::unique_ptr<FlirCamera> camera, AfterLoss afterLoss);
    FlirThread(const FlirThread&) = delete;
    FlirThread& operator=(const FlirThread&) = delete;
    ~FlirThread() { Disconnect(); }

    // These wait for the camera, but not for ever.
    bool Connect();
    /// Tells the size of the images and the measuring range. Null when there are none.
    std::unique_ptr<FrameSource> StartImages(ThermoViewSettings& image);
    QString ReadSerial();
    /// For good.
    void Disconnect();

    // These never wait.
    void MoveFocus(FlirFocus focus);
    /// The camera sends no more images. Until it is back, its source fails at once.
    void GiveUp();
    bool IsLost() const;
    void ReconnectNow();

private:
    struct Camera;

    const std::shared_ptr<LibraryThread> m_thread = std::make_shared<LibraryThread>("FlirThread");
    const std::shared_ptr<Camera> m_camera;
    std::atomic<bool> m_hasEnded = false;
};
