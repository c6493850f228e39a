#include "engine/project/daf/daf_list.h"

#include "common/connector.h"
#include "common/files/file_content.h"
#include "common/files/files.h"
#include "engine/project/daf/daf_editing.h"
#include "engine/project/daf/daf_file.h"
#include "engine/project/file/file_names.h"
#include "engine/project/file/project_file.h"
#include "engine/project/model/interfaces/measurement_control.h"
#include "engine/project/model/interfaces/project_views.h"
#include "engine/project/model/project.h"
#include "engine/project/recording/format/data_file_index.h"

namespace {

bool BuildReference(CProject& project, int index, const QStringList& dataFiles)
{
    MakeAFReferenceNames(project, index);
    const DAFInfo entry = project.settings.dynamicAlarmFiles[index];
    // A reference file holds fixed blocks whatever the project records.
    const bool isPlainCopy = !entry.twoReferenceCurves && project.settings.format.saveMode != SaveMode::ChangedValues;
    const QStringList sources = entry.twoReferenceCurves ? dataFiles : dataFiles.first(1);
    const bool built = isPlainCopy
                           ? CopyFileRange(dataFiles.first(), entry.referenceFile) == FILE_OK
                           : BuildDAFBandFiles(project, sources, entry.secondReferenceFile, entry.referenceFile);
    if (!built)
        return false;
    const DataFileTimes times = GetDataFileTimes(project, entry.referenceFile);
    return times.blockCount > 0 && SplitDAFZone(project, index, times.range.last - times.range.first) &&
           SaveDAF(project, index);
}

void EraseEntry(CProject& project, int index)
{
    std::vector<DAFInfo>& entries = project.settings.dynamicAlarmFiles;
    // The name comes from the project file, and must not lead to the files of others.
    if (IsValidDAFName(entries[index].name)) {
        MakeAFReferenceNames(project, index);
        for (const QString& file : {entries[index].referenceFile, entries[index].secondReferenceFile,
                                    MakeDAFFileName(project, entries[index].name)})
            RemoveFile(file);
    }
    const ProjectLock lock(project);
    entries.erase(entries.begin() + index);
}

} // namespace

std::optional<int> CreateDAFEntry(CProject& project, const QString& name, DAFReference reference,
                                  const QStringList& dataFiles)
{
    if (!IsValidDAFName(name) || dataFiles.isEmpty() || FindDAFEntry(project, name, false) >= 0)
        return std::nullopt;
    const int index = static_cast<int>(project.settings.dynamicAlarmFiles.size());
    {
        const ProjectLock lock(project);
        DAFInfo& entry = project.settings.dynamicAlarmFiles.emplace_back();
        entry.name = name;
        entry.twoReferenceCurves = reference == DAFReference::Envelope;
    }
    if (!BuildReference(project, index, dataFiles)) {
        EraseEntry(project, index);
        return std::nullopt;
    }
    if (project.settings.alarms.dynamicAlarmFileIndex < 0)
        project.settings.alarms.dynamicAlarmFileIndex = 0;
    SaveConfiguration(project);
    return index;
}

void RemoveDAFEntry(CProject& project, int index)
{
    {
        const ProjectLock lock(project);
        EraseEntry(project, index);
        AlarmSettings& alarms = project.settings.alarms;
        if (index == alarms.dynamicAlarmFileIndex)
            alarms.dynamicAlarmFileIndex = 0;
        else if (index < alarms.dynamicAlarmFileIndex)
            --alarms.dynamicAlarmFileIndex;
        if (project.settings.dynamicAlarmFiles.empty())
            alarms.useDynamicAlarmFile = false;
    }
    SaveConfiguration(project);
    Connected<ProjectViews>().UpdateViewsOfKind(project, WindowKind::Graph, ProjectViewHint::DataChanged);
}
