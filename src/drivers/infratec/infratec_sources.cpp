#include "drivers/infratec/infratec_sources.h"

#include "common/strings/stored_text.h"
#include "common/system/registry.h"
#include "common/time/clock.h"
#include "drivers/infratec/infratec_library.h"
#include "drivers/kit/function_table.h"
#include "drivers/kit/thermal/fetched_frames.h"

using namespace std::chrono_literals;

namespace {

constexpr auto LongestSearch = 5s;
/// Of each attempt to start a camera, and of a grab.
constexpr auto LongestCall = 10s;
constexpr double SecondsAfterClose = 7;

using Functions = ZelkInfraTecFunctions;

class Sources {
public:
    template <class Work>
    auto Call(std::chrono::milliseconds longest, Work work)
    {
        std::optional<std::invoke_result_t<Work&, const Functions&>> result;
        if (const Functions* const functions = Load())
            result = m_thread->Call(longest, [functions, work = std::move(work)] { return work(*functions); });
        return result;
    }

    const Functions* Load()
    {
        if (const Functions* const functions = m_library.Loaded())
            return functions;
        // The maker's installation may have told where it is.
        const QByteArray folder =
            ReadRegistryValue("Software\\InfraTec\\IRBSDK_v3", "path").value_or(QByteArray()).replace('"', "");
        return m_library.Load(FromStoredText(folder));
    }

    const std::shared_ptr<LibraryThread>& Thread() const { return m_thread; }

    std::atomic<double> lastClose = -SecondsAfterClose;

private:
    FunctionTable<Functions> m_library{"irbgrab.so", "ZelkInfraTecGetFunctions", ZELK_INFRATEC_INTERFACE};
    const std::shared_ptr<LibraryThread> m_thread = std::make_shared<LibraryThread>("InfraTecThread");
};

Sources& TheSources()
{
    static Sources sources;
    return sources;
}

} // namespace

QStringList InfraTecGetSources()
{
    const std::optional<QByteArray> names = TheSources().Call(LongestSearch, [](const Functions& library) {
        QByteArray list(std::max(library.getSources(nullptr, 0), 0), '\0');
        if (!list.isEmpty())
            library.getSources(list.data(), static_cast<std::int32_t>(list.size()));
        return list;
    });
    if (!names || names->isEmpty())
        return {};
    QString text = FromStoredText(names->first(qstrnlen(*names, names->size()))).remove('\r');
    if (text.endsWith('\n'))
        text.chop(1);
    return text.split('\n');
}

bool InfraTecInitSource(int source, int attempts)
{
    for (int attempt = 0; attempt < attempts; ++attempt) {
        const auto result =
            TheSources().Call(LongestCall, [source](const Functions& library) { return library.initSource(source); });
        if (!result)
            return false;
        if (*result >= 0)
            return true;
    }
    return false;
}

void InfraTecCloseSource(int source)
{
    TheSources().Call(LongestCall, [source](const Functions& library) { return library.closeSource(source); });
    TheSources().lastClose = GetPerformanceSeconds();
}

std::optional<QSize> InfraTecQueryImageSize(int source)
{
    const auto query = [source](const Functions& library) {
        std::int32_t width = 0;
        std::int32_t height = 0;
        const bool isTold = library.grab(source, nullptr, 0, &width, &height) == 1;
        return isTold && width > 0 && height > 0 ? std::optional(QSize(width, height)) : std::nullopt;
    };
    return TheSources().Call(LongestCall, query).value_or(std::nullopt);
}

std::unique_ptr<FrameSource> MakeInfraTecFrames(int source, std::size_t frameSize)
{
    const Functions* const library = TheSources().Load();
    if (!library)
        return nullptr;

    class KelvinFrames : public FetchedFrames {
    public:
        using FetchedFrames::FetchedFrames;
        std::optional<PixelFormat> RawFormat() const override { return PixelFormat::Kelvin; }
    };
    const auto grab = [source, library](std::span<std::byte> frame) {
        std::int32_t width = 0;
        std::int32_t height = 0;
        const bool isGrabbed = library->grab(source, reinterpret_cast<float*>(frame.data()),
                                             static_cast<std::int32_t>(frame.size()), &width, &height) == 1;
        const bool fits = std::int64_t{width} * height * std::int64_t{sizeof(float)} == std::ssize(frame);
        return isGrabbed && fits ? DEV_STATUS_DONE : DEV_STATUS_ERROR;
    };
    return std::make_unique<KelvinFrames>(TheSources().Thread(), frameSize, grab);
}

void InfraTecShutdown()
{
    const double rest = SecondsAfterClose - (GetPerformanceSeconds() - TheSources().lastClose);
    if (rest > 0 && rest <= SecondsAfterClose)
        SleepMilliseconds(static_cast<int>(rest * 1000));
}
