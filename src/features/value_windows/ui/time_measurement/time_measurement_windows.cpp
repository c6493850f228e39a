#include "features/value_windows/ui/time_measurement/time_measurement_windows.h"

#include "common/files/paths.h"
#include "common/format.h"
#include "engine/project/lifecycle/project_lookup.h"
#include "engine/project/model/project.h"
#include "features/analysis/time_measurement/texts.h"
#include "features/analysis/time_measurement/time_measurement_run.h"
#include "features/value_windows/ui/time_measurement/time_measurement_dialog.h"
#include "toolkit/frames/mdi_client.h"
#include "toolkit/frames/mdi_frame.h"
#include "toolkit/frames/x_view.h"
#include "toolkit/menus/command_ids.h"
#include "toolkit/menus/command_registry.h"
#include "workbench/main/command_lock.h"

#include <QRandomGenerator>
#include <QVBoxLayout>

namespace {

constexpr QSize ResultWindowSize{450, 199};
constexpr int LargestOffset = 32;

class TMResultView : public XView {
public:
    explicit TMResultView(CProject& project)
    {
        SetProject(project.shared_from_this());
        auto* list = new QListWidget;
        SetControlId(*list, IdTMResultList);
        list->addItems(TimeMeasurementResultLines(project));
        auto* layout = new QVBoxLayout(this);
        layout->setContentsMargins({});
        layout->addWidget(list);
    }
};

void RunOnActiveProject()
{
    const std::shared_ptr<CProject> project = GetActiveProject();
    if (!project)
        return;
    const ProjectUse use(*project);
    const QString path = SelectTimeMeasurementFile(FileUse::Open);
    const CommandLock lock;
    if (!path.isEmpty() && RunTimeMeasurement(*project, path) && !project->document.closing)
        OpenTMResultWindow(*project, path);
}

} // namespace

MDIFrame* OpenTMResultWindow(CProject& project, const QString& path)
{
    if (!TheMDIClient())
        return nullptr;
    auto frame = std::make_unique<MDIFrame>();
    frame->setWindowTitle(Format("%s: %s-%s", text::TimeMeasurementResults, project.Name(), GetFileBaseName(path)));
    frame->setWindowIcon(NamedIcon("chronometer"));
    frame->SetView(std::make_unique<TMResultView>(project));
    // Not all in one place, where a window would hide the one before.
    const auto offset = [] { return QRandomGenerator::global()->bounded(LargestOffset + 1); };
    return TheMDIClient()->AddFrame(std::move(frame), QRect(QPoint(offset(), offset()), ResultWindowSize));
}

void RegisterTimeMeasurement()
{
    CommandSet& commands = TheCommandRegistry().Application();
    commands.Handle(Cmd::EditTimeMeasurement, [] { TimeMeasurementDialog().DoModal(); });
    commands.Handle(Cmd::RunTimeMeasurement, RunOnActiveProject);
}
