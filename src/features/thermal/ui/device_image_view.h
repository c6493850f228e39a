#pragma once

#include "engine/devices/commands/device_command.h"
#include "features/thermal/ui/thermo_view.h"
#include "toolkit/frames/window_registry.h"

class ZoneEditor;

/// The live image of one camera, opened from its settings to edit its measuring zones. GUI thread only.
class DeviceImageView : public ThermoView {
public:
    explicit DeviceImageView(int device);
    ~DeviceImageView() override;

    ZoneEditor& Zones() { return *m_zones; }
    bool IsStarted() const { return m_started; }

    void OnInitialUpdate() override;
    void Shutdown() override;

protected:
    FrameTitle StandardTitle() const override;
    bool StandsStill() const override { return m_started && Canvas_().renderer.frozen; }
    void OnDraw(QPainter& painter) override;

private:
    const ImageCanvas& Canvas_() const { return const_cast<DeviceImageView*>(this)->Canvas(); }
    void AddZoneCommands();
    void Connect();
    void OnTick();
    void Start();
    void GiveUp();
    void Disconnect();
    void SaveZones();
    void CloseOtherWindows() const;
    DeviceStatus Send(DeviceCommand code, int parameter = 0);

    const int m_device;
    ZoneEditor* m_zones;
    QWidget* m_content;
    QTimer m_imageTimer{this};
    QElapsedTimer m_connecting;
    bool m_connected = false;
    bool m_started = false;
    bool m_saved = false;
};

/// With a `ThermalRequest` as its parameters. Null for a device that is no camera.
std::unique_ptr<MDIFrame> MakeDeviceImageFrame(const WindowRequest& request);
