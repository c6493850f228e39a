#pragma once

#include "drivers/dias/dias_settings.h"
#include "drivers/kit/thermal/fetched_frames.h"

// The cameras that the maker's library knows, by its numbers. One thread calls it for all of them. These functions wait
// for it, but not for ever.

struct DiasCameraName {
    int camera = 0;
    QString name;
};

/// False, after telling the user, without the library.
bool LoadDiasLibrary();
/// Looks for them. Nothing when the library cannot.
std::optional<std::vector<DiasCameraName>> SearchDiasCameras();
/// 0 when none of that name answers. Looks for cameras only when it is not among those found before.
int FindDiasCamera(const QString& name);

/// Opens the camera, or the recording, of a device and notes the number in the settings.
bool OpenDiasCamera(int device, DiasSettings& settings);
void CloseDiasCamera(DiasSettings& settings);
/// Takes over the size of its frames and the measuring range.
bool ReadDiasCamera(DiasSettings& settings);

/// What a camera tells of itself beside its image.
struct DiasValues {
    float ct = 0;
    std::uint32_t ctOk = 0;
    float st = 0;
    std::uint32_t stOk = 0;
};

class DiasFrames : public FetchedFrames {
public:
    /// Sets the camera up, takes its calibration over, and starts it. Null when it refuses.
    static std::unique_ptr<DiasFrames> Start(DiasSettings& settings);

    /// A window waits as long as it takes, since the camera may have a trigger.
    std::optional<double> Timeout() const override { return m_timeout; }
    /// Of the last image.
    const DiasValues& Values() const { return *m_values; }

private:
    DiasFrames(const DiasSettings& settings, std::shared_ptr<DiasValues> values);

    const std::shared_ptr<DiasValues> m_values; ///< written on the library's thread, between a request and its image
    const double m_timeout;
};

// Some projects take a scan with every image that a camera announces, and would not notice its silence.

/// From now on images are expected.
void ExpectDiasImages(const DiasSettings& settings);
/// Reports the devices whose cameras have fallen silent. A thread calls it every second.
void CheckDiasCameras();
