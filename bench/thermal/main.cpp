// From the scan of a camera to its image on a window: 640 x 480 temperatures under ten zones that take their mean.
//   bench-thermal [IMAGES]

#include "drivers/kit/thermal/camera_session.h"
#include "features/thermal/paint/thermal_image_renderer.h"
#include "toolkit/paint/qt_geometry.h"
#include "toolkit/style/toolkit_context.h"

#include <QApplication>
#include <QElapsedTimer>
#include <QImage>
#include <QPainter>

#include <cmath>
#include <cstdio>
#include <cstring>

namespace {

constexpr int Columns = 640;
constexpr int Rows = 480;
constexpr int Zones = 10;
constexpr int DefaultImages = 200;
constexpr int CopiesAllowed = 100;
constexpr QSize WindowSize(1280, 1024);

std::vector<float> MakeTemperatures()
{
    std::vector<float> pixels(std::size_t{Columns} * Rows);
    for (std::size_t pixel = 0; pixel < pixels.size(); ++pixel)
        pixels[pixel] = 60 + 40 * std::sin(static_cast<float>(pixel) / 5000);
    return pixels;
}

class StillCamera : public FrameSource {
public:
    explicit StillCamera(const std::vector<float>& pixels) : m_pixels(pixels) {}

    DeviceStatus Take(std::span<std::byte> frame) override
    {
        std::memcpy(frame.data(), m_pixels.data(), frame.size());
        return DEV_STATUS_DONE;
    }

private:
    const std::vector<float>& m_pixels;
};

ThermoViewSettings MakeSettings()
{
    ThermoViewSettings settings;
    settings.bytesPerPixel = sizeof(float);
    settings.pixelFormat = PixelFormat::Celsius;
    settings.SetImageSize(Columns, Rows);
    settings.frameBuffer = std::make_shared<FrameBuffer>();
    settings.scaleMin = 20;
    settings.scaleMax = 100;
    settings.displayFlags = {ThermalDisplayFlag::ScaleGiven, ThermalDisplayFlag::FitToWindow};
    constexpr int Width = Columns / Zones;
    for (int zone = 0; zone < Zones; ++zone)
        settings.zones.emplace_back().SetRect(zone * Width, 0, (zone + 1) * Width - 1, Rows - 1);
    return settings;
}

template <class Work>
double MillisecondsOf(int times, Work work)
{
    work();
    QElapsedTimer timer;
    timer.start();
    for (int time = 0; time < times; ++time)
        work();
    return static_cast<double>(timer.nsecsElapsed()) / 1e6 / times;
}

} // namespace

int main(int argc, char** argv)
{
    QApplication application(argc, argv);
    InstallToolkitStyle();
    const int images = argc > 1 ? std::max(std::atoi(argv[1]), 1) : DefaultImages;
    const std::vector<float> pixels = MakeTemperatures();
    const ThermoViewSettings settings = MakeSettings();
    CameraSession camera(settings, std::make_unique<StillCamera>(pixels));
    ThermoImageRenderer renderer;
    renderer.record = settings;
    renderer.Init();
    QImage window(WindowSize, QImage::Format_RGB32);
    window.fill(Qt::white);
    QPainter painter(&window);

    const double scan = MillisecondsOf(images, [&] {
        camera.Request();
        camera.Take(1);
        camera.ZoneValues();
    });
    const double whole = MillisecondsOf(images, [&] {
        camera.Request();
        camera.Take(1);
        camera.ZoneValues();
        renderer.Draw(painter, ToRect(window.rect()));
    });

    std::vector<float> copy(pixels.size());
    const double copying = MillisecondsOf(images, [&] {
        std::memcpy(copy.data(), pixels.data(), pixels.size() * sizeof(float));
        asm volatile("" : : "r"(copy.data()) : "memory"); // or the compiler leaves it out
    });
    QImage plain(Columns, Rows, QImage::Format_RGB32);
    plain.fill(Qt::gray);
    const double drawing = MillisecondsOf(images, [&] { painter.drawImage(ToQRect(renderer.imageRect), plain); });

    const double allowed = CopiesAllowed * copying + drawing;
    std::printf("Scan %.2f ms, scan to painted image %.2f ms\n", scan, whole);
    std::printf("Aim: %.2f ms, %d copies of %.3f ms and Qt's scaled image of %.2f ms\n", allowed, CopiesAllowed,
                copying, drawing);
    return whole <= allowed ? 0 : 1;
}
