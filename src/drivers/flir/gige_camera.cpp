#include "drivers/flir/flir_camera.h"

#include "common/format.h"
#include "common/log/log.h"

#undef signals // a field's name in GLib
#include <arv.h>

namespace {

constexpr int BufferCount = 4;
constexpr std::uint64_t ImageWaitMicroseconds = 200'000;

template <class Object>
using GPointer = std::unique_ptr<Object, decltype([](Object* object) { g_object_unref(object); })>;

/// Collects the first error of several calls.
class ArvError {
public:
    ArvError() = default;
    ArvError(const ArvError&) = delete;
    ArvError& operator=(const ArvError&) = delete;
    ~ArvError() { g_clear_error(&m_error); }

    template <class Function, class... Arguments>
    auto Call(Function function, Arguments... arguments)
    {
        return function(arguments..., m_error ? nullptr : &m_error);
    }
    /// True when there was none. The trace tells of it.
    bool IsClear() const
    {
        if (m_error)
            WriteTrace(Format("Flir Connect error %d: %s", m_error->code, QString::fromUtf8(m_error->message)));
        return !m_error;
    }

private:
    GError* m_error = nullptr;
};

/// Of the image that the camera has sent, which can be smaller than the buffer. 0 for other pixels than ours.
std::size_t PixelCount(ArvBuffer* buffer)
{
    if (arv_buffer_get_payload_type(buffer) != ARV_BUFFER_PAYLOAD_TYPE_IMAGE ||
        arv_buffer_get_image_pixel_format(buffer) != ARV_PIXEL_FORMAT_MONO_16)
        return 0;
    return std::size_t(arv_buffer_get_image_width(buffer)) * arv_buffer_get_image_height(buffer);
}

/// Delivers tenths of a Kelvin in 16 bits.
class GigECamera final : public FlirCamera {
public:
    explicit GigECamera(const FlirCameraSettings& settings) : m_settings(settings) {}

    bool Connect() override
    {
        ArvError error;
        ArvInterface* const network = arv_gv_interface_get_instance();
        const QByteArray address = m_settings.connectionText.toLatin1();
        const GPointer<ArvDevice> device(error.Call(arv_interface_open_device, network, address.constData()));
        if (device)
            m_camera.reset(error.Call(arv_camera_new_with_device, device.get()));
        return error.IsClear() && m_camera;
    }

    void Disconnect() override
    {
        if (m_stream)
            arv_camera_stop_acquisition(m_camera.get(), nullptr);
        m_stream.reset();
        m_camera.reset();
    }

    bool StartImages(ThermoViewSettings& image) override
    {
        if (!m_camera || m_stream)
            return false;
        ArvError error;
        ArvCamera* const camera = m_camera.get();
        // What the numbers mean is a choice of these cameras alone.
        ArvDevice* const device = arv_camera_get_device(camera);
        if (arv_device_is_feature_available(device, "IRFormat", nullptr))
            error.Call(arv_device_set_string_feature_value, device, "IRFormat", "TemperatureLinear100mK");
        error.Call(arv_camera_set_pixel_format, camera, ArvPixelFormat{ARV_PIXEL_FORMAT_MONO_16});
        error.Call(arv_camera_set_acquisition_mode, camera, ARV_ACQUISITION_MODE_CONTINUOUS);
        int column = 0;
        int row = 0;
        int width = 0;
        int height = 0;
        error.Call(arv_camera_get_region, camera, &column, &row, &width, &height);
        const unsigned payload = error.Call(arv_camera_get_payload, camera);
        if (!error.IsClear())
            return false;
        m_stream.reset(error.Call(arv_camera_create_stream, camera, nullptr, nullptr));
        if (!error.IsClear() || !m_stream)
            return false;
        for (int buffer = 0; buffer < BufferCount; ++buffer)
            arv_stream_push_buffer(m_stream.get(), arv_buffer_new(payload, nullptr));
        error.Call(arv_camera_start_acquisition, camera);
        image.SetImageSize(width, height);
        return error.IsClear();
    }

    bool ReadImage(std::span<std::byte> frame) override
    {
        if (!m_stream)
            return false;
        // Those that nobody asked for are old.
        while (ArvBuffer* const old = arv_stream_try_pop_buffer(m_stream.get()))
            arv_stream_push_buffer(m_stream.get(), old);
        ArvBuffer* const buffer = arv_stream_timeout_pop_buffer(m_stream.get(), ImageWaitMicroseconds);
        if (!buffer)
            return false;
        const std::size_t pixels = frame.size() / sizeof(std::uint16_t);
        std::size_t size = 0;
        const void* const data = arv_buffer_get_data(buffer, &size);
        const bool isImage = arv_buffer_get_status(buffer) == ARV_BUFFER_STATUS_SUCCESS && data &&
                             size >= frame.size() && PixelCount(buffer) == pixels;
        if (isImage) {
            ConvertFlirRawFrame({static_cast<const std::uint16_t*>(data), pixels},
                                {reinterpret_cast<std::int16_t*>(frame.data()), pixels}, m_settings.unitCode);
        }
        arv_stream_push_buffer(m_stream.get(), buffer);
        return isImage;
    }

    QString ReadSerial() override
    {
        return m_camera ? QString::fromLatin1(arv_camera_get_device_serial_number(m_camera.get(), nullptr)) : QString();
    }

private:
    const FlirCameraSettings m_settings;
    GPointer<ArvCamera> m_camera;
    GPointer<ArvStream> m_stream;
};

} // namespace

std::unique_ptr<FlirCamera> MakeGigECamera(const FlirCameraSettings& settings)
{
    return std::make_unique<GigECamera>(settings);
}
