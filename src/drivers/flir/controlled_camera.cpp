#include "common/format.h"
#include "common/log/log.h"
#include "common/numbers/numeric.h"
#include "common/strings/stored_text.h"
#include "common/time/clock.h"
#include "drivers/flir/flir_camera.h"
#include "drivers/flir/flir_library.h"
#include "drivers/kit/function_table.h"
#include "engine/devices/ports/network.h"
#include "engine/devices/table/device_types.h"
#include "platform/path_mapper.h"
#include "platform/wait_turns.h"

#include <QFile>

#include <condition_variable>

using namespace std::chrono_literals;

namespace {

constexpr auto ConnectEventWait = 10s;
constexpr auto RangeChangeWait = 30s;
constexpr int RestMilliseconds = 1000;
constexpr int FirstImageReads = 4;
constexpr int LastFocus = 2500;
constexpr int FocusStep = 200;
constexpr double A320FrameInterval = 5;
constexpr char SerialRegister[] = ".version.product.serial";
constexpr int LongestText = 256;

const ZelkFlirFunctions* LoadFunctions()
{
    static FunctionTable<ZelkFlirFunctions> table("flircontrol.so", "ZelkFlirGetFunctions", ZELK_FLIR_INTERFACE);
    return table.Load();
}

const char* EventText(int event)
{
    constexpr int FirstEvent = 2;
    static constexpr const char* Texts[] = {"Connected",
                                            "Disconnected",
                                            "Connection broken",
                                            "Reconnected",
                                            "Disconnecting...",
                                            "Auto adjust",
                                            "Start of recalibration",
                                            "End of recalibration",
                                            "Look-up table updated",
                                            "Recording settings updated",
                                            "Image captured",
                                            "Init completed",
                                            "Frame rate table available",
                                            "Frame rate change completed",
                                            "Temperature range table available",
                                            "Temperature range change completed",
                                            "Image size changed"};
    const int position = event - FirstEvent;
    return position >= 0 && position < std::ssize(Texts) ? Texts[position] : nullptr;
}

struct ConnectionCodes {
    int model;
    int interfaceCode;
    int mode;
};

ConnectionCodes CodesOf(const FlirCameraSettings& settings)
{
    constexpr ConnectionCodes Kinds[] = {{0, 4, 2}, {0, 3, 3}, {0, 2, 0}};
    ConnectionCodes codes = Kinds[static_cast<int>(settings.connectionKind)];
    switch (settings.model) {
    case DeviceType::A320:
        return {11, 6, codes.mode};
    case DeviceType::A325:
        return {12, 6, codes.mode};
    case DeviceType::SC640:
        codes.model = 10;
        return codes;
    default:
        codes.model = 5;
        return codes;
    }
}

/// A camera behind the maker's control, whose events it awaits.
class CamInfo final : public FlirCamera {
public:
    CamInfo(const FlirCameraSettings& settings, int range, double timeout, bool forWindow)
        : m_settings(settings), m_range(range), m_timeout(timeout), m_forWindow(forWindow)
    {
    }
    CamInfo(const CamInfo&) = delete;
    CamInfo& operator=(const CamInfo&) = delete;
    ~CamInfo() override
    {
        if (m_handle)
            m_library->destroy(m_handle);
    }

    bool Connect() override
    {
        if (!m_library)
            return false;
        if (m_settings.connectionKind == FlirConnection::Ethernet && !Ping(m_settings.connectionText, m_timeout))
            return false;
        if (!m_handle)
            m_handle = m_library->create(OnCameraEvent, this);
        if (!m_handle)
            return false;
        {
            const std::scoped_lock lock(m_mutex);
            m_events.clear();
        }
        const ConnectionCodes codes = CodesOf(m_settings);
        const bool isFile = m_settings.connectionKind == FlirConnection::File;
        const QByteArray address = isFile ? QFile::encodeName(platform::MapPath(m_settings.connectionText))
                                          : ToStoredText(m_settings.connectionText);
        const int result =
            m_library->connect(m_handle, codes.model, codes.interfaceCode, codes.mode, address.constData());
        if (result != 0) {
            TraceResult("Flir Connect error", result);
            return false;
        }
        if (isFile) {
            m_library->writeText(m_handle, ZELK_FLIR_FILE, address.constData());
            m_library->writeNumber(m_handle, ZELK_FLIR_REPLAY, 1);
        }
        AwaitEvents({ZELK_FLIR_RANGES_AVAILABLE}, ConnectEventWait);
        return true;
    }

    void Disconnect() override
    {
        if (m_handle)
            m_library->disconnect(m_handle);
    }

    bool StartImages(ThermoViewSettings& image) override
    {
        if (!m_handle || !ChooseRange())
            return false;
        Exchange(image);
        if (m_forWindow)
            m_library->writeNumber(m_handle, ZELK_FLIR_LIVE_WINDOW, 2);
        return m_forWindow || AwaitFirstImage(image.FrameSize() / sizeof(float));
    }

    bool ReadImage(std::span<std::byte> frame) override
    {
        const std::span<float> pixels(reinterpret_cast<float*>(frame.data()), frame.size() / sizeof(float));
        if (!m_handle || !ReadPixels(pixels))
            return false;
        for (float& pixel : pixels)
            pixel = ToUnit(pixel);
        return true;
    }

    QString ReadSerial() override
    {
        if (!m_handle)
            return {};
        const bool hasRegisters = m_settings.model == DeviceType::A320;
        if (hasRegisters)
            m_library->writeText(m_handle, ZELK_FLIR_QUERY, SerialRegister);
        char text[LongestText] = {};
        const int property = hasRegisters ? ZELK_FLIR_QUERY_REPLY : ZELK_FLIR_SERIAL;
        if (m_library->readText(m_handle, property, text, LongestText) != 0)
            return {};
        text[LongestText - 1] = '\0';
        return FromStoredText(text);
    }

    void MoveFocus(FlirFocus focus) override
    {
        double position = 0;
        if (!m_handle)
            return;
        if (focus == FlirFocus::Automatic) {
            m_library->act(m_handle, ZELK_FLIR_AUTO_FOCUS);
        } else if (m_library->readNumber(m_handle, ZELK_FLIR_FOCUS, &position) == 0) {
            const int before = TruncateToInt(position);
            const int wanted = std::clamp(before + (focus == FlirFocus::Nearer ? -FocusStep : FocusStep), 0, LastFocus);
            if (wanted != before)
                m_library->writeNumber(m_handle, ZELK_FLIR_FOCUS, wanted);
        }
    }

private:
    static void OnCameraEvent(void* owner, std::int32_t event)
    {
        auto& camera = *static_cast<CamInfo*>(owner);
        const char* const text = EventText(event);
        WriteTrace(text ? QString(text) : Format("Unknown event %d", event), "flir");
        const std::scoped_lock lock(camera.m_mutex);
        camera.m_events.insert(event);
        camera.m_eventCame.notify_all();
    }

    /// In any order. When they do not come, the camera is used all the same.
    void AwaitEvents(const std::set<int>& wanted, std::chrono::seconds longest)
    {
        platform::WaitInTurns(longest, [&](auto part) {
            std::unique_lock lock(m_mutex);
            return m_eventCame.wait_for(lock, part, [&] { return std::ranges::includes(m_events, wanted); });
        });
    }

    void TraceResult(const char* what, int result) const
    {
        const char* const text = m_library->resultText(result);
        WriteTrace(Format("%s %d %s", what, result, text ? text : ""));
    }

    float ToUnit(float kelvin) const { return m_valuesInUnit ? kelvin : KelvinToUnit(kelvin, m_settings.unitCode); }

    double ReadNumber(int property, double otherwise) const
    {
        double value = otherwise;
        return m_library->readNumber(m_handle, property, &value) == 0 ? value : otherwise;
    }

    /// A camera takes another range only with its next connection.
    bool ChooseRange()
    {
        if (TruncateToInt(ReadNumber(ZELK_FLIR_RANGE, m_range)) == m_range)
            return true;
        TraceResult("Flir range", m_library->writeNumber(m_handle, ZELK_FLIR_RANGE, m_range));
        AwaitEvents({ZELK_FLIR_INIT_COMPLETED, ZELK_FLIR_RANGE_CHANGED}, RangeChangeWait);
        Disconnect();
        SleepMilliseconds(RestMilliseconds);
        return Connect();
    }

    void Exchange(ThermoViewSettings& image)
    {
        m_valuesInUnit = ReadNumber(ZELK_FLIR_VALUES_IN_UNIT, 0) != 0;
        m_library->writeNumber(m_handle, ZELK_FLIR_AMBIENT_TEMPERATURE, m_settings.ambientTemperature);
        m_library->writeNumber(m_handle, ZELK_FLIR_EMISSIVITY, m_settings.objectEmissivity);
        m_library->writeNumber(m_handle, ZELK_FLIR_DISTANCE, m_settings.objectDistance);
        image.SetImageSize(TruncateToInt(ReadNumber(ZELK_FLIR_WIDTH, image.sensorWidth)),
                           TruncateToInt(ReadNumber(ZELK_FLIR_HEIGHT, image.sensorHeight)));
        image.rangeMin = ToUnit(static_cast<float>(ReadNumber(ZELK_FLIR_RANGE_MIN, 0)));
        image.rangeMax = ToUnit(static_cast<float>(ReadNumber(ZELK_FLIR_RANGE_MAX, 0)));
        if (m_settings.model == DeviceType::A320)
            m_library->writeNumber(m_handle, ZELK_FLIR_FRAME_INTERVAL, A320FrameInterval);
    }

    bool ReadPixels(std::span<float> pixels) const
    {
        const int size = static_cast<int>(pixels.size());
        return size > 0 && m_library->readImage(m_handle, pixels.data(), size) == size;
    }

    /// Now and then a camera begins with empty images. A new connection helps.
    bool AwaitFirstImage(std::size_t size)
    {
        std::vector<float> pixels(size);
        for (int read = 0; read < FirstImageReads; ++read) {
            if (!ReadPixels(pixels))
                continue;
            if (std::ranges::any_of(pixels, [](float pixel) { return pixel != 0; }))
                return true;
            Disconnect();
            if (!Connect())
                return false;
        }
        return true;
    }

    const FlirCameraSettings m_settings;
    const int m_range;
    const double m_timeout;
    const bool m_forWindow;
    const ZelkFlirFunctions* const m_library = LoadFunctions();
    ZelkFlirCamera* m_handle = nullptr;
    bool m_valuesInUnit = false;

    std::mutex m_mutex;
    std::condition_variable m_eventCame;
    std::set<int> m_events; ///< since the last connect
};

} // namespace

bool IsFlirLibraryThere()
{
    return LoadFunctions() != nullptr;
}

std::unique_ptr<FlirCamera> MakeControlledCamera(const FlirCameraSettings& settings, int range, double timeout,
                                                 bool forWindow)
{
    return std::make_unique<CamInfo>(settings, range, timeout, forWindow);
}
