#pragma once

#include "drivers/flir/flir_settings.h"
#include "drivers/kit/thermal/ui/camera_dialog.h"

/// How a FLIR camera is reached and set up. GUI thread.
class DialogFlirDevice : public CameraDialog {
public:
    enum : int {
        IdEthernet = 4307,
        IdAddress = 4177,
        IdFireWire = 4308,
        IdSerial = 4310,
        IdFile = 4309,
        IdPath = 3895,
        IdBrowse = 3965,
        IdEmissivity = 4268,
        IdDistance = 4311,
        IdAmbientTemperature = 4255,
        IdRange = 4132,
        IdUnit = 3021,
        IdFrameRate = 3022,
    };

    explicit DialogFlirDevice(int deviceIndex);

protected:
    bool CheckInterface() override { return true; }
    void StoreCamera() override;
    /// The device keeps what was tested.
    void PrepareTest() override { StoreConnection(); }

private:
    void AddConnection();
    void AddMeasurement();
    void StoreConnection();

    FlirSettings& m_camera;
    FlirConnection m_connection;
    QString m_address = "0.0.0.0";
    QString m_serial;
    QString m_path;
    QString m_emissivity;
    QString m_distance;
    QString m_ambientTemperature;
    int m_range;
    FlirUnit m_unit;
    int m_frameRate;
};

void RegisterFlirDialog();
