// What one refresh of a process screen costs: new values for all of its items, and the repaint.
//   bench-screens [ITEMS]

#include "engine/project/model/project.h"
#include "features/screens/design_editor.h"
#include "features/screens/ui/window/project_pages.h"
#include "features/screens/ui/window/status_view.h"
#include "toolkit/frames/mdi_client.h"
#include "toolkit/paint/shared_fonts.h"
#include "toolkit/style/toolkit_context.h"

#include <QApplication>
#include <QElapsedTimer>
#include <QMainWindow>

#include <cstdio>

namespace {

constexpr int DefaultItems = 500;
constexpr int Refreshes = 100;
constexpr int Columns = 25;
constexpr QSize Cell(75, 50);
constexpr QSize WindowSize(1920, 1080);

/// Of ten items six are values, two lamps, one a bar and one a meter.
SWItemInfo MakeItem(int index)
{
    using enum SWItemType;
    constexpr std::array Types{SWItemType::Text, SWItemType::Text, SWItemType::Text, Led, BarGraph,
                               SWItemType::Text, SWItemType::Text, SWItemType::Text, Led, AnalogMeter};
    const SWItemType type = Types[index % Types.size()];
    const QPoint corner(index % Columns * Cell.width(), index / Columns * Cell.height());
    SWItemInfo item = MakeNewItem(type, {corner, type == Led ? QSize(30, 30) : QSize(80, 80)}, 0);
    item.channel = index + 1;
    item.mode = type == SWItemType::Text ? static_cast<int>(SWTextSource::Channel) : 0;
    return item;
}

} // namespace

int main(int argc, char** argv)
{
    qputenv("QT_QPA_PLATFORM", "offscreen");
    QApplication application(argc, argv);
    ApplyStartUpLook(true);
    InstallToolkitStyle();
    const int items = argc > 1 ? std::atoi(argv[1]) : DefaultItems;
    const auto project = MakeProject();
    for (int index = 0; index < items; ++index) {
        project->channels.Append({});
        project->settings.screens.items.push_back(MakeItem(index));
    }

    QMainWindow frame;
    frame.setCentralWidget(new CMDIClient);
    frame.resize(WindowSize);
    StatusWindowBar bar(frame);
    bar.SetSize(WindowSize.height(), 0, false);
    ProjectPages pages(bar);
    pages.OpenStatusBarLinks(*project);
    frame.show();
    QApplication::processEvents();

    QElapsedTimer timer;
    timer.start();
    for (int refresh = 0; refresh < Refreshes; ++refresh) {
        for (Channel& channel : project->channels)
            channel.run.current = {0, static_cast<float>((refresh * 7 + channel.number) % 1000) / 10};
        pages.UpdateStatusWindowLinks(*project, true);
        QApplication::processEvents();
    }
    std::printf("%d items: %.1f ms for each refresh (aim: 25 ms for 500)\n", items,
                static_cast<double>(timer.elapsed()) / Refreshes);
}
