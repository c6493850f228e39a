#include "engine/project/change/project_copy.h"

#include "engine/hooks/resource_analyses.h"
#include "engine/project/lifecycle/project_lifecycle.h"
#include "engine/project/model/project.h"
#include "engine/project/model/project_locks.h"
#include "engine/project/model/state/auto_file_state.h"
#include "engine/project/model/state/math_state.h"
#include "engine/project/model/state/project_variables.h"
#include "engine/project/model/state/recorded_data.h"
#include "engine/project/model/state/remote_state.h"
#include "engine/project/runtime/runtime_support.h"

namespace {

void CopyChannels(CProject& copy, const CProject& project)
{
    copy.channels = project.channels;
    copy.scanDevices = project.scanDevices;
    copy.shadowDevices = project.shadowDevices;
    copy.layout = project.layout;
    for (Channel*& channel : copy.layout.order)
        channel = copy.channels.Find(channel->number);
    copy.run.usesChannelOutputs = project.run.usesChannelOutputs;
}

void CopyFileState(CProject& copy, const CProject& project)
{
    copy.files = project.files;
    copy.recorded = project.recorded;
    copy.recorded.checkpoints.clear();

    const std::scoped_lock lock(AutoFileListLock());
    const AutoFileState& files = project.autoFiles;
    copy.autoFiles.list = files.list;
    copy.autoFiles.recordedOrder = files.recordedOrder;
    copy.autoFiles.fileBeginnings = files.fileBeginnings;
    copy.autoFiles.selected = files.selected;
    copy.autoFiles.selectedIndex = files.selectedIndex;
    copy.autoFiles.number = files.number;
    copy.autoFiles.currentEntry = files.currentEntry;
    copy.autoFiles.onlineName = files.onlineName;
    copy.autoFiles.nextName = files.nextName;
    copy.autoFiles.fileStartTime = files.fileStartTime.load();
}

void CopyScriptState(CProject& copy, const CProject& project)
{
    {
        const std::scoped_lock lock(project.variables.lock);
        copy.variables.list = project.variables.list;
    }
    // Running formulas refer to these by number.
    const std::scoped_lock lock(project.math.lock);
    copy.math.formulaTexts = project.math.formulaTexts;
    copy.math.scriptRegisters = project.math.scriptRegisters;
}

void SwitchOffLevels(Channel& channel)
{
    for (AlarmLevelSettings& level : channel.settings.levels) {
        level.enabled = false;
        level.flags.Store({});
        level.valueText = AlarmLevelSettings().valueText;
        level.ackOutputDuration = AlarmLevelSettings().ackOutputDuration;
        level.actions = {};
    }
    channel.prepared.levels = {};
    channel.run.levels = {};
}

} // namespace

std::shared_ptr<CProject> CreateCopy(CProject& project)
{
    const std::shared_ptr<CProject> copy = CreateProject(OpenKind::Hidden);
    copy->edit.isWorkingCopy = true;
    {
        const ConfigurationLock lock(project);
        copy->settings = project.settings;
        copy->run.condition = project.run.condition;
        CopyChannels(*copy, project);
        CopyFileState(*copy, project);
    }
    CopyScriptState(*copy, project);
    copy->batch = project.batch;
    copy->document.letter = project.document.letter;
    copy->document.title = project.document.title;
    copy->edit.controlOptions = project.edit.controlOptions;
    copy->remote.serverConnection = project.remote.serverConnection;
    copy->remote.serverPath = project.remote.serverPath;
    Connected<ResourceAnalyses>().TakeOverAnalyses(*copy, project, true);
    return copy;
}

Channel CopyChannel(const Channel& source, Flags<ChannelPart> parts)
{
    Channel copy = source;
    if (!parts.Has(ChannelPart::Formula))
        copy.settings.formula.clear();
    if (!parts.Has(ChannelPart::CompiledFormula))
        copy.prepared.compiledFormula.clear();
    if (!parts.Has(ChannelPart::Events))
        copy.events.clear();
    if (!parts.Has(ChannelPart::AlarmLevels))
        SwitchOffLevels(copy);
    if (!parts.Has(ChannelPart::Outputs)) {
        copy.settings.outputs = {};
        copy.settings.alarmAnalogOutputs = {};
    }
    return copy;
}
