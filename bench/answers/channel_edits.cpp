#include "answers/channel_edits.h"

#include "answers/measure.h"
#include "engine/project/model/channels/channel_ops.h"
#include "features/project_editor/block_operations.h"
#include "features/project_editor/channel_insertion.h"
#include "features/project_editor/channel_table_export.h"
#include "features/project_editor/ui/grid/config_frame.h"
#include "features/project_editor/ui/grid/config_view.h"
#include "workbench/main/window_openers.h"

#include <QCoreApplication>
#include <QTemporaryDir>

namespace {

void Mark(ConfigSession& session, int every)
{
    for (int position = 0; position < session.Channels().Count(); ++position)
        session.SetMark(position, position % every == 0);
}

} // namespace

void MeasureChannelEdits(CProject& project)
{
    auto* const frame = dynamic_cast<ConfigFrame*>(OpenProjectWindow(project, WindowKind::Configuration));
    if (!frame)
        return;
    ConfigView& view = frame->Configuration();
    const QByteArray channels = QLocale::c().toString(project.channels.Count()).toLatin1() + " channels: ";
    const auto measure = [&](const char* name, int marked, const std::function<void(ConfigSession&)>& edit) {
        Mark(view.Session(), marked);
        Measure(channels + name, [&] {
            view.Edit(edit);
            QCoreApplication::processEvents();
        });
    };
    constexpr int All = 1;
    constexpr int Half = 2;
    const QTemporaryDir folder;
    const DeviceId device = DeviceOf(project.channels[0]);
    measure("table export", All, [&](ConfigSession& edited) { ExportChannelTable(edited, folder.filePath("table")); });
    measure("device of all", All, [&](ConfigSession& edited) { SetMarkedDevices(edited, device); });
    measure("a new first one", All, [](ConfigSession& edited) { InsertChannels(edited, InsertPosition::Top); });
    measure("copying all", All, [](ConfigSession& edited) { CopyChannels(edited); });
    measure("pasting them", All, [](ConfigSession& edited) { PasteChannels(edited, InsertPosition::Top); });
    measure("deleting half", Half, DeleteChannels);
    frame->CloseFrame();
}
