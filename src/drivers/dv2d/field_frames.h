#pragma once

#include "drivers/dv2d/dv2d_settings.h"
#include "drivers/dv2d/field_computation.h"
#include "drivers/kit/thermal/camera_session.h"

#include <deque>

/// The image of a measuring 2-D field device. Measurement thread.
class CombinedFrames : public FrameSource {
public:
    /// Some pixels of the last image got no temperature. They have one above `InvalidFrom`.
    virtual bool HasGaps() const { return false; }
    static float InvalidFrom(PixelFormat format);
};

enum class FieldResult {
    Failed,
    Computed,
    Skipped, ///< the image is empty
};

struct FieldImage {
    std::vector<float> pixels; ///< as a camera would deliver them
    std::vector<IsoInfo> isolines;
    bool hasGaps = false;
};

/// `values` are those of the inputs, in their order; not a number for none. The custom library may replace them.
FieldResult ComputeField(const DV2DSettings& settings, std::vector<float> values, bool isReplay, FieldImage& field);

/// The mean of the last scans of each point, as far as they have a value. A point whose last scan has none has none.
class PointAverages {
public:
    std::vector<float> Add(std::vector<float> values, int scans);

private:
    std::deque<std::vector<float>> m_scans;
};

/// A field between single values of other devices. Takes over what the user changes in the device's record meanwhile.
std::unique_ptr<FrameSource> MeasureField(int device, const DV2DSettings& settings);

/// What an input device has for the present scan.
enum class InputState {
    Waiting, ///< it has yet to answer
    Delivered,
    Missing,
    NotMeasured, ///< and the custom library does not accept that
};

/// `field` is the device that combines it.
InputState StateOfInput(int device, int field);
