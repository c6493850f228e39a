#include "drivers/dias/dias_cameras.h"

#include "common/busy.h"
#include "common/format.h"
#include "common/log/log.h"
#include "common/log/service_message.h"
#include "common/strings/stored_text.h"
#include "common/texts.h"
#include "common/time/clock.h"
#include "drivers/dias/dias_library.h"
#include "drivers/dias/texts.h"
#include "drivers/kit/function_table.h"
#include "engine/acquisition/engine/device_control.h"
#include "engine/devices/commands/device_wide_commands.h"
#include "platform/path_mapper.h"

#include <QFile>

#include <map>

using namespace std::chrono_literals;

namespace {

constexpr auto LongestSearch = 60s;
constexpr auto LongestCall = 10s;
constexpr int NameSize = 200;

using Functions = ZelkDiasFunctions;

template <class Value>
bool Read(const Functions& library, int camera, ZelkDiasParameter parameter, Value& value)
{
    return library.readParameter(camera, parameter, sizeof(value), &value) == 0;
}

template <class Value>
bool Write(const Functions& library, int camera, ZelkDiasParameter parameter, Value value)
{
    return library.writeParameter(camera, parameter, sizeof(value), &value) == 0;
}

bool Command(const Functions& library, int camera, ZelkDiasParameter command)
{
    return library.writeParameter(camera, command, 0, nullptr) == 0;
}

struct OpenCamera {
    int device = NoDevice;
    double lastImage = 0;
};

struct Cameras {
    template <class Work>
    auto Call(std::chrono::milliseconds longest, Work work)
    {
        std::optional<std::invoke_result_t<Work&, const Functions&>> result;
        if (const Functions* const functions = library.Load())
            result = thread->Call(longest, [functions, work = std::move(work)] { return work(*functions); });
        return result;
    }

    FunctionTable<Functions> library{"diascam.so", "ZelkDiasGetFunctions", ZELK_DIAS_INTERFACE};
    const std::shared_ptr<LibraryThread> thread = std::make_shared<LibraryThread>("DiasThread");

    std::mutex mutex;
    std::map<int, OpenCamera> open; ///< by number
    std::atomic<int> count = 0;     ///< found by the last search

    PassThread watchdog{"DiasTimeoutThread", 1000ms, [](const std::stop_token&) { CheckDiasCameras(); }};
};

Cameras& TheCameras()
{
    static Cameras cameras;
    return cameras;
}

/// Nothing for a camera that is not open.
std::optional<OpenCamera> NoteImage(int camera)
{
    const std::scoped_lock lock(TheCameras().mutex);
    const auto found = TheCameras().open.find(camera);
    if (found == TheCameras().open.end())
        return std::nullopt;
    found->second.lastImage = GetPerformanceSeconds();
    return found->second;
}

bool AnnouncesImages(const DeviceInterfaceData& device)
{
    return device.trigger || device.combiningDevice >= 0;
}

void OnDiasFrameReady(std::int32_t camera)
{
    const std::optional<OpenCamera> noted = NoteImage(camera);
    if (noted && AnnouncesImages(GetDevice(noted->device)))
        NotifyImageReady(noted->device, GetDevice(noted->device).combiningDevice);
}

/// Leaves out those that do not answer.
std::vector<DiasCameraName> NameCameras(const Functions& library, int count)
{
    std::vector<DiasCameraName> cameras;
    for (int camera = 1; camera <= count; ++camera) {
        std::array<char, NameSize> name = {};
        if (!Read(library, camera, ZELK_DIAS_NAME, name))
            continue;
        name.back() = '\0';
        cameras.push_back({camera, FromStoredText(name.data())});
    }
    return cameras;
}

/// Nothing when the library cannot look for them.
std::optional<std::vector<DiasCameraName>> ListCameras(const Functions& library)
{
    std::int32_t count = 0;
    if (!Read(library, 0, ZELK_DIAS_CAMERA_COUNT, count))
        return std::nullopt;
    TheCameras().count = count;
    return NameCameras(library, count);
}

int NumberOf(const std::vector<DiasCameraName>& cameras, const QString& name)
{
    const auto found = std::ranges::find(cameras, name, &DiasCameraName::name);
    return found == cameras.end() ? 0 : found->camera;
}

/// For a recording, which gets a number as if it were a camera.
int FreeNumber()
{
    const std::scoped_lock lock(TheCameras().mutex);
    int number = 1;
    while (TheCameras().open.contains(number))
        ++number;
    return number;
}

/// Without the calibration its images would have no meaning.
std::optional<ThermalCalibration> SendDiasParameters(const Functions& library, const DiasSettings& settings)
{
    const int camera = settings.camera;
    Write(library, camera, ZELK_DIAS_FRAMES, settings.frames);
    Write(library, camera, ZELK_DIAS_RANGE, settings.image.rangeIndex);
    Write(library, camera, ZELK_DIAS_AVERAGING, settings.averaging);
    Write(library, camera, ZELK_DIAS_SINGLE_TRIGGER, settings.singleTrigger);
    Write(library, camera, ZELK_DIAS_SEQUENCE_TRIGGER, settings.sequenceTrigger);
    Write(library, camera, ZELK_DIAS_AMBIENT_TEMPERATURE, settings.ambientTemperature);
    Write(library, camera, ZELK_DIAS_CALIBRATION_KIND, settings.image.calibrationKind);
    Write<ZelkDiasOnFrame>(library, camera, ZELK_DIAS_ON_FRAME, OnDiasFrameReady);
    if (!settings.isLineCamera || !settings.window)
        Write(library, camera, ZELK_DIAS_OPTION, std::int32_t{0});

    ThermalCalibration calibration = settings.image;
    std::array<std::int32_t, ThermalCalibration::TableSize> table = {};
    Read(library, camera, ZELK_DIAS_RANGE_MIN, calibration.rangeMin);
    Read(library, camera, ZELK_DIAS_RANGE_MAX, calibration.rangeMax);
    const bool isCalibrated = Read(library, camera, ZELK_DIAS_CALIBRATION_BASE, calibration.calibrationBase) &&
                              Read(library, camera, ZELK_DIAS_CALIBRATION_STEP, calibration.calibrationStep) &&
                              Read(library, camera, ZELK_DIAS_CALIBRATION_TABLE, table);
    std::ranges::transform(table, calibration.calibrationTable.begin(),
                           [](std::int32_t count) { return static_cast<std::uint16_t>(count); });
    return isCalibrated && Command(library, camera, ZELK_DIAS_START) ? std::optional(calibration) : std::nullopt;
}

DeviceStatus FetchFrame(const Functions& library, int camera, DiasValues& values, std::span<std::byte> frame)
{
    std::int32_t isReady = 0;
    Read(library, camera, ZELK_DIAS_FRAME_READY, isReady);
    if (isReady == 0)
        return DEV_STATUS_BUSY;
    if (library.readParameter(camera, ZELK_DIAS_FRAME, static_cast<std::int32_t>(frame.size()), frame.data()) != 0)
        return DEV_STATUS_ERROR;
    values = {};
    Read(library, camera, ZELK_DIAS_CT, values.ct);
    Read(library, camera, ZELK_DIAS_CT_OK, values.ctOk);
    Read(library, camera, ZELK_DIAS_ST, values.st);
    Read(library, camera, ZELK_DIAS_ST_OK, values.stOk);
    NoteImage(camera);
    return DEV_STATUS_DONE;
}

} // namespace

bool LoadDiasLibrary()
{
    if (TheCameras().library.Load()) {
        TheCameras().watchdog.Start();
        return true;
    }
    ServiceMessage(text::DiasLibraryMissing);
    return false;
}

std::optional<std::vector<DiasCameraName>> SearchDiasCameras()
{
    const WaitCursor cursor;
    const MessageWindow window(text::ZelkMessage, text::SearchingDevices);
    return TheCameras().Call(LongestSearch, ListCameras).value_or(std::nullopt);
}

int FindDiasCamera(const QString& name)
{
    // It may have been unplugged, or another have got its number.
    const auto nameKnown = [](const Functions& library) { return NameCameras(library, TheCameras().count); };
    const auto known = TheCameras().Call(LongestCall, nameKnown).value_or(std::vector<DiasCameraName>());
    if (const int camera = NumberOf(known, name); camera != 0)
        return camera;
    return NumberOf(SearchDiasCameras().value_or(std::vector<DiasCameraName>()), name);
}

bool OpenDiasCamera(int device, DiasSettings& settings)
{
    const int camera = settings.simulates ? FreeNumber() : FindDiasCamera(GetDevice(device).serial);
    if (camera == 0)
        return false;
    const auto open = [camera, simulates = settings.simulates,
                       path = QFile::encodeName(platform::MapPath(settings.simulationFile))](const Functions& library) {
        return simulates ? library.writeParameter(camera, ZELK_DIAS_OPEN_FILE,
                                                  static_cast<std::int32_t>(path.size()) + 1, path.constData())
                         : library.writeParameter(camera, ZELK_DIAS_OPEN, 0, nullptr);
    };
    const std::optional<int> result = TheCameras().Call(LongestCall, open);
    if (result != 0) {
        WriteTrace(Format("Dias Open Error %d", result.value_or(-1)));
        return false;
    }
    settings.camera = camera;
    const std::scoped_lock lock(TheCameras().mutex);
    TheCameras().open[camera] = {device, GetPerformanceSeconds()};
    return true;
}

void CloseDiasCamera(DiasSettings& settings)
{
    const int camera = std::exchange(settings.camera, 0);
    if (camera == 0)
        return;
    TheCameras().Call(LongestCall, [camera](const Functions& library) {
        Command(library, camera, ZELK_DIAS_STOP);
        return Command(library, camera, ZELK_DIAS_CLOSE);
    });
    const std::scoped_lock lock(TheCameras().mutex);
    TheCameras().open.erase(camera);
}

bool ReadDiasCamera(DiasSettings& settings)
{
    struct Layout {
        std::int32_t width = 0;
        std::int32_t height = 0;
        float rangeMin = 0;
        float rangeMax = 0;
    };
    const auto read = [camera = settings.camera](const Functions& library) {
        Layout layout;
        const bool isRead = Read(library, camera, ZELK_DIAS_WIDTH, layout.width) &&
                            Read(library, camera, ZELK_DIAS_HEIGHT, layout.height) && layout.width > 0 &&
                            layout.height > 0;
        Read(library, camera, ZELK_DIAS_RANGE_MIN, layout.rangeMin);
        Read(library, camera, ZELK_DIAS_RANGE_MAX, layout.rangeMax);
        return isRead ? std::optional(layout) : std::nullopt;
    };
    const std::optional<Layout> layout = TheCameras().Call(LongestCall, read).value_or(std::nullopt);
    if (!layout)
        return false;
    settings.width = layout->width;
    settings.height = layout->height;
    settings.image.rangeMin = layout->rangeMin;
    settings.image.rangeMax = layout->rangeMax;
    settings.UpdateImageSize();
    return settings.image.FrameSize() > 0;
}

std::unique_ptr<DiasFrames> DiasFrames::Start(DiasSettings& settings)
{
    const auto setUp = [settings](const Functions& library) { return SendDiasParameters(library, settings); };
    const std::optional<ThermalCalibration> calibration = TheCameras().Call(LongestCall, setUp).value_or(std::nullopt);
    if (!calibration)
        return nullptr;
    ThermoViewSettings& image = settings.image;
    static_cast<ThermalCalibration&>(image) = *calibration;
    image.scaleMin = image.rangeMin;
    image.scaleMax = image.rangeMax;
    image.displayFlags.Clear(
        {ThermalDisplayFlag::HideColorBar, ThermalDisplayFlag::ScaleGiven, ThermalDisplayFlag::AutomaticScaling});
    settings.UpdateImageSize();
    return std::unique_ptr<DiasFrames>(new DiasFrames(settings, std::make_shared<DiasValues>()));
}

DiasFrames::DiasFrames(const DiasSettings& settings, std::shared_ptr<DiasValues> values)
    : FetchedFrames(TheCameras().thread, settings.image.FrameSize(),
                    [library = TheCameras().library.Loaded(), camera = settings.camera,
                     values](std::span<std::byte> frame) { return FetchFrame(*library, camera, *values, frame); }),
      m_values(values), m_timeout(settings.window ? std::numeric_limits<double>::infinity() : 5)
{
}

void ExpectDiasImages(const DiasSettings& settings)
{
    NoteImage(settings.camera);
}

void CheckDiasCameras()
{
    std::unique_lock lock(TheCameras().mutex);
    const std::map<int, OpenCamera> open = TheCameras().open;
    lock.unlock();
    for (const auto& [number, camera] : open) {
        const DeviceInterfaceData& device = GetDevice(camera.device);
        if (!device.inUse || !AnnouncesImages(device))
            continue;
        const double timeout = device.trigger ? device.timeout : GetDevice(device.combiningDevice).timeout;
        if (GetPerformanceSeconds() - camera.lastImage > timeout)
            ReportDeviceError(camera.device);
    }
}
