#include "drivers/pi/pi_camera.h"

#include "common/files/paths.h"
#include "common/time/clock.h"
#include "drivers/kit/function_table.h"
#include "platform/path_mapper.h"
#include "platform/wait_turns.h"

#include <QFile>

using namespace std::chrono_literals;

namespace {

constexpr auto LongestOpen = 20s;
/// For the first images, which take some seconds.
constexpr auto LongestSettling = 30s;
constexpr auto LongestStart = 20s;
constexpr auto LongestCall = 5s;

constexpr int FrameMilliseconds = 200;
constexpr double ReopenSeconds = 20;
constexpr double FlagSeconds = 20;

constexpr float AmbientByLibrary = -999;
constexpr float FirstFlagMilliseconds = 1000;

// Images that begin outside of these come from a camera which is not ready.
constexpr float LowestTemperature = -200;
constexpr float HighestTemperature = 1000;

const ZelkPIFunctions* LoadFunctions()
{
    static FunctionTable<ZelkPIFunctions> table("irimager.so", "ZelkPIGetFunctions", ZELK_PI_INTERFACE);
    return table.Load();
}

float ToCelsius(std::uint16_t value)
{
    constexpr int Offset = 1000;
    constexpr float TenthsPerDegree = 10;
    return static_cast<float>(value - Offset) / TenthsPerDegree;
}

} // namespace

bool IsPILibraryThere()
{
    return LoadFunctions() != nullptr;
}

QString PICameraFolder()
{
    return JoinPath(GetProgramFolders().work, "PI");
}

struct PICamera::State {
    State(const ZelkPIFunctions& functions, const PIDeviceInfo& cameraSettings, int cameraSlot)
        : library(functions), settings(cameraSettings), slot(cameraSlot), focus(cameraSettings.focus)
    {
    }
    State(const State&) = delete;
    State& operator=(const State&) = delete;
    /// One that hung while it was to be closed is closed here.
    ~State() { Destroy(); }

    // All but the last two are called by the camera's thread.

    bool Create()
    {
        const QByteArray folder = QFile::encodeName(platform::MapPath(PICameraFolder()) + '/');
        camera = library.create(settings.serialNumber.toUInt(), slot, folder.constData());
        return camera != nullptr;
    }

    void Destroy()
    {
        if (ZelkPICamera* const old = std::exchange(camera, nullptr)) {
            library.stop(old);
            library.destroy(old);
        }
    }

    bool Begin()
    {
        QSize newSize;
        if (!camera || library.init(camera, &newSize.rwidth(), &newSize.rheight()) != 0 || newSize.isEmpty())
            return false;
        size = newSize;
        values.resize(static_cast<std::size_t>(size.width()) * size.height());
        incoming.resize(values.size());
        library.setFocus(camera, focus);
        library.setRadiation(camera, settings.emissivity, settings.transmissivity,
                             settings.hasAmbientTemperature ? settings.ambientTemperature : AmbientByLibrary);
        library.forceFlag(camera, FirstFlagMilliseconds);
        lastImage = lastFlag = GetPerformanceSeconds();
        return library.start(camera) == 0;
    }

    /// One after another, until the camera is closed.
    bool ReadImages()
    {
        if (hasEnded)
            return true;
        if (phase == Phase::Lost) {
            Reopen();
            return false;
        }
        const int result = library.readFrame(camera, values.data(), FrameMilliseconds);
        if (phase == Phase::Settling) {
            Settle(result);
            return false;
        }
        if (result == ZELK_PI_FRAME)
            Store();
        // Also when all that comes is of no use.
        if (GetPerformanceSeconds() - lastImage > timeout)
            Lose();
        return false;
    }

    /// The first images are of no use. A camera that sends none may do so later.
    void Settle(int result)
    {
        constexpr int LeastReads = 100;
        constexpr int MostReads = 502;
        constexpr int PauseMilliseconds = 40;
        if (result < 0) {
            Lose();
            settled.set_value(false);
            return;
        }
        SleepMilliseconds(PauseMilliseconds);
        hasCome |= result == ZELK_PI_FRAME;
        if (++reads < LeastReads || (!hasCome && reads < MostReads))
            return;
        lastImage = GetPerformanceSeconds();
        phase = Phase::Running;
        settled.set_value(true);
    }

    void Lose()
    {
        Destroy();
        lastAttempt = GetPerformanceSeconds();
        phase = Phase::Lost;
    }

    void Reopen()
    {
        // Nobody has to wait for this thread.
        std::this_thread::sleep_for(10ms);
        if (GetPerformanceSeconds() - lastAttempt <= ReopenSeconds)
            return;
        lastAttempt = GetPerformanceSeconds();
        const QSize before = size;
        if (Create() && Begin() && size == before)
            phase = Phase::Running;
        else
            Destroy();
        size = before;
    }

    void Store()
    {
        const float first = ToCelsius(values.front());
        if (first < LowestTemperature || first > HighestTemperature)
            return;
        std::ranges::transform(values, incoming.begin(), ToCelsius);
        ZelkPITemperatures cameraTemperatures = {};
        library.getTemperatures(camera, &cameraTemperatures);
        lastImage = GetPerformanceSeconds();
        if (lastImage - lastFlag > FlagSeconds) {
            library.forceFlag(camera, 0);
            lastFlag = lastImage;
        }
        const std::scoped_lock lock(mutex);
        newest.resize(incoming.size());
        newest.swap(incoming);
        newestTemperatures = cameraTemperatures;
        hasNew = true;
    }

    void Request()
    {
        const std::scoped_lock lock(mutex);
        hasNew = false;
    }

    DeviceStatus Take(std::span<std::byte> frame)
    {
        const std::scoped_lock lock(mutex);
        if (phase == Phase::Lost)
            return DEV_STATUS_ERROR;
        if (!hasNew)
            return DEV_STATUS_BUSY;
        const std::span<const std::byte> bytes = std::as_bytes(std::span(newest));
        if (bytes.size() != frame.size())
            return DEV_STATUS_ERROR;
        std::ranges::copy(bytes, frame.begin());
        takenTemperatures = newestTemperatures;
        hasNew = false;
        return DEV_STATUS_DONE;
    }

    const ZelkPIFunctions& library;
    const PIDeviceInfo settings;
    const int slot;

    // The thread's own
    ZelkPICamera* camera = nullptr;
    float focus; ///< where the user has moved it
    QSize size;
    double timeout = 0;
    double lastImage = 0;
    double lastFlag = 0;
    double lastAttempt = 0;
    std::vector<std::uint16_t> values;
    std::vector<float> incoming;
    int reads = 0; ///< while it settles
    bool hasCome = false;

    std::atomic<bool> hasEnded = false;
    enum class Phase {
        Settling,
        Running,
        Lost
    };
    std::atomic<Phase> phase = Phase::Settling;
    std::promise<bool> settled;

    std::mutex mutex;
    std::vector<float> newest;
    ZelkPITemperatures newestTemperatures = {};
    bool hasNew = false;
    ZelkPITemperatures takenTemperatures = {}; ///< belongs to who takes the images
    QString serial;                            ///< does not change
};

std::shared_ptr<PICamera> PICamera::Open(const PIDeviceInfo& settings, int slot)
{
    const ZelkPIFunctions* const library = LoadFunctions();
    if (!library)
        return nullptr;
    const auto state = std::make_shared<State>(*library, settings, slot);
    std::shared_ptr<PICamera> camera(new PICamera(state));
    const auto create = [state] { return state->Create() ? state->library.getSerial(state->camera) : 0U; };
    const std::optional<std::uint32_t> serial = camera->m_thread.Call(LongestOpen, create);
    if (!serial || !state->camera)
        return nullptr;
    state->serial = QString::number(*serial);
    return camera;
}

PICamera::PICamera(std::shared_ptr<State> state) : m_state(std::move(state)), m_thread("PIThread") {}

PICamera::~PICamera()
{
    m_state->hasEnded = true;
    m_thread.Call(LongestCall, [state = m_state] {
        state->Destroy();
        return true;
    });
}

int PICamera::Slot() const
{
    return m_state->slot;
}

QString PICamera::Serial() const
{
    return m_state->serial;
}

std::optional<QSize> PICamera::Start(double timeout)
{
    const auto begin = [state = m_state, timeout] {
        state->timeout = timeout;
        return state->Begin() ? std::optional(state->size) : std::nullopt;
    };
    const std::optional<QSize> size = m_thread.Call(LongestStart, begin).value_or(std::nullopt);
    if (size)
        m_thread.Start([state = m_state] { return state->ReadImages(); });
    return size;
}

bool PICamera::AwaitImages()
{
    std::future<bool> settled = m_state->settled.get_future();
    const auto isReady = [&](auto part) { return settled.wait_for(part) == std::future_status::ready; };
    return !platform::WaitInTurns(LongestSettling, isReady) || settled.get();
}

std::optional<float> PICamera::Focus() const
{
    constexpr float NoMotor = -1;
    const std::optional<float> position = m_thread.Call(
        LongestCall, [state = m_state] { return state->camera ? state->library.getFocus(state->camera) : -2.0f; });
    return position && *position >= NoMotor ? std::optional(std::clamp(*position, 0.0f, PIDeviceInfo::LastFocus))
                                            : std::nullopt;
}

void PICamera::MoveFocus(float position)
{
    m_thread.Start([state = m_state, position] {
        state->focus = position;
        if (state->camera)
            state->library.setFocus(state->camera, position);
        return true;
    });
}

void PICamera::Request()
{
    m_state->Request();
}

DeviceStatus PICamera::Take(std::span<std::byte> frame)
{
    return m_state->Take(frame);
}

ZelkPITemperatures PICamera::Temperatures() const
{
    return m_state->takenTemperatures;
}
