#include "engine/acquisition/manager/reference_result.h"

#include "common/busy.h"
#include "common/connector.h"
#include "common/log/service_message.h"
#include "common/texts.h"
#include "common/time/clock.h"
#include "engine/acquisition/engine/zel.h"
#include "engine/hooks/remote_server.h"
#include "engine/project/file/project_file.h"
#include "engine/project/math/zero_measurement.h"
#include "engine/project/model/project.h"
#include "engine/project/saving/save_manager.h"

namespace {

constexpr int PollMilliseconds = 50;
constexpr double SaveWaitSeconds = 30;

/// A disk that keeps failing must not freeze the windows for ever.
bool WaitForReferenceData(const CProject& project)
{
    const double end = GetPerformanceSeconds() + SaveWaitSeconds;
    while (TheSaveManager().HasPendingSave(project, SaveKind::ReferenceData)) {
        if (GetPerformanceSeconds() > end)
            return false;
        SleepMilliseconds(PollMilliseconds);
    }
    return true;
}

} // namespace

void FinishReferenceMeasurement(CProject& project)
{
    bool written = false;
    DoLongWork("Saving data...", BusyFlag::NoCancel,
               [&](const WorkReport&) { written = WaitForReferenceData(project); });
    project.run.kind.Clear(RunKind::Reference);
    if (!written) {
        ServiceMessage(text::OperationFailed);
        return;
    }
    ZeroMeasurementSettings& references = project.settings.zeroMeasurement;
    references.records.push_back({.time = 0, .name = project.run.reference.comment}); // the file has its time
    references.selected = static_cast<int>(references.records.size()) - 1;
    ReadZeroMeasurement(project);
    SaveConfiguration(project);
    // Views at clients read it as they open.
    Connected<RemoteServer>().ZServNotifyConfigChanged(project);
    Connected<RemoteServer>().ZServNotifyProjectClosed(project);
}
