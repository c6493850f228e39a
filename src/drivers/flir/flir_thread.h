#pragma once

#include "common/system/pass_thread.h"
#include "drivers/flir/flir_camera.h"
#include "engine/devices/commands/device_command.h"

#include <functional>

/// The thread of one camera. Only there is the camera touched, so that nobody else ever waits for it. Any thread.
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
    /// Tells the size of the images and the measuring range.
    bool StartImages(ThermoViewSettings& image);
    QString ReadSerial();
    /// For good.
    void Disconnect();

    // These never wait.
    void MoveFocus(FlirFocus focus);
    void RequestImage();
    /// `DEV_STATUS_BUSY` until the requested image is there, `DEV_STATUS_ERROR` while the camera is lost.
    DeviceStatus TakeImage(std::span<std::byte> frame);
    /// The camera sends no more images.
    void GiveUp();
    bool IsLost() const;
    void ReconnectNow();

private:
    using Work = std::function<bool(FlirCamera&)>;
    struct State;

    bool Do(Work work, std::chrono::seconds longest);

    std::shared_ptr<State> m_state; ///< shared with the thread, which a camera that hangs keeps alive
    PassThread m_thread;
    std::atomic<bool> m_hasEnded = false;
};
