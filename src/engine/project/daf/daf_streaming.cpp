#include "engine/project/daf/daf_streaming.h"

#include "common/connector.h"
#include "common/log/guarded.h"
#include "engine/project/daf/daf_file.h"
#include "engine/project/model/interfaces/measurement_control.h"
#include "engine/project/model/interfaces/project_views.h"
#include "engine/project/model/project.h"
#include "engine/project/model/state/daf_state.h"
#include "engine/project/model/state/scan_history.h"
#include "engine/project/recording/reading/recorded_data_reader.h"
#include "engine/project/scan/daf_buffers.h"

namespace {

/// What is to be read next. The files are read without the lock, so that no scan waits for the disk.
struct StretchRequest {
    QStringList files;
    std::vector<int> positions; ///< by column
    int set = 0;
    int capacity = 0;
    std::int64_t firstRecord = 0;

    bool operator==(const StretchRequest&) const = default;
};

struct CurveStretch {
    std::vector<double> times;
    std::vector<std::uint8_t> values;
    std::int64_t nextRecord = 0;
    bool isLast = true;
};

std::optional<StretchRequest> NextRequest(CProject& project)
{
    const std::scoped_lock lock(project.history.lock);
    const DAFState& daf = project.daf;
    const int index = project.settings.alarms.dynamicAlarmFileIndex;
    if (daf.capacity == 0 || daf.endMark != 0 || daf.setToFill == daf.setInUse || index < 0 ||
        index >= std::ssize(project.settings.dynamicAlarmFiles))
        return std::nullopt;

    const DAFInfo& entry = project.settings.dynamicAlarmFiles[index];
    StretchRequest request{.files = {entry.referenceFile},
                           .positions = std::vector<int>(daf.channelCount),
                           .set = daf.setToFill,
                           .capacity = daf.capacity,
                           .firstRecord = daf.streamedRecords};
    if (entry.twoReferenceCurves)
        request.files += entry.secondReferenceFile;
    for (const Channel& channel : project.channels) {
        if (channel.run.inDAF && channel.run.dafSlot < daf.channelCount)
            request.positions[channel.run.dafSlot] = channel.number - 1;
    }
    return request;
}

CurveStretch ReadCurve(CProject& project, const QString& file, const StretchRequest& request)
{
    CurveStretch stretch;
    stretch.values.resize(request.capacity * request.positions.size() * ValueSlotSize);
    if (file.isEmpty())
        return stretch;
    RecordedDataReader reader(project, {.file = file, .channels = request.positions});
    if (!reader.SeekBlock(request.firstRecord))
        return stretch;
    std::uint8_t* slot = stretch.values.data();
    while (std::ssize(stretch.times) < request.capacity && reader.Next()) {
        stretch.times.push_back(reader.Time());
        for (const int position : request.positions) {
            StoreValueSlot(slot, reader.Value(position).AsSlot());
            slot += ValueSlotSize;
        }
        stretch.nextRecord = reader.BlockNumber() + 1;
    }
    stretch.isLast = std::ssize(stretch.times) < request.capacity || stretch.nextRecord >= reader.Blocks().Count();
    return stretch;
}

bool StoreStretch(CProject& project, std::vector<CurveStretch>& curves)
{
    DAFState& daf = project.daf;
    std::size_t count = daf.capacity;
    for (const CurveStretch& curve : curves) {
        count = std::min(count, curve.times.size());
        if (curve.isLast)
            daf.endMark = daf.setToFill + 1;
    }
    if (count == 0)
        return daf.streamedRecords > 0;

    const CurveStretch& first = curves.front();
    if (daf.streamedRecords == 0)
        daf.baseTime = first.times.front();
    DAFBufferSet& set = daf.sets[daf.setToFill];
    set.times.assign(daf.capacity, DAFBufferSet::NoSampleTime);
    for (std::size_t sample = 0; sample < count; ++sample)
        set.times[sample] = first.times[sample] - daf.baseTime;
    for (std::size_t curve = 0; curve < curves.size(); ++curve)
        set.values[curve] = std::move(curves[curve].values);
    set.filled = true;

    daf.streamedRecords = first.nextRecord;
    // The first stretch must not be overwritten before the alarm pass has come to it.
    if (daf.setInUse < 0)
        daf.setInUse = daf.setToFill;
    daf.setToFill = 1 - daf.setToFill;
    project.run.jobs.Set(ProjectJob::AlarmBandsChanged);
    return true;
}

bool LoadNextStretch(CProject& project)
{
    const auto request = NextRequest(project);
    if (!request)
        return true;
    std::vector<CurveStretch> curves;
    for (const QString& file : request->files)
        curves.push_back(ReadCurve(project, file, *request));

    const std::scoped_lock lock(project.history.lock);
    // A file change may have started the curves anew meanwhile.
    return NextRequest(project) != request || StoreStretch(project, curves);
}

/// A measurement that was resumed in the alternative folder has begun without the file.
void LoadMissingFile(CProject& project)
{
    const AlarmSettings& alarms = project.settings.alarms;
    if (!project.IsMeasuring() || !alarms.useDynamicAlarmFile || project.daf.capacity != 0)
        return;
    const ProjectLock lock(project);
    if (LoadDAF(project, alarms.dynamicAlarmFileIndex))
        InitDAFBuffers(project);
}

} // namespace

bool CheckDAFReload(CProject& project, bool force)
{
    const bool requested = project.run.jobs.Take(ProjectJob::ReloadDAF);
    if (requested)
        LoadMissingFile(project);
    if (!force && !requested && !project.IsMeasuring())
        return true;
    return Guarded("CProject::CheckDAFReload", [&] { return LoadNextStretch(project); });
}

bool DeleteDAFields(CProject& project, bool force)
{
    if ((project.IsRemoteView() && !force) || project.IsMeasuring() || Connected<ProjectViews>().HasLiveView(project))
        return false;
    FreeDAFBuffers(project);
    return true;
}
