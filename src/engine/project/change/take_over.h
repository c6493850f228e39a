#pragma once

// A project is never edited in place: a copy is edited, and its configuration brought back. GUI thread.
//
//     auto edited = CreateCopy(project);
//     ... change `edited`, then InitScanDevices(*edited) and InitMath(*edited) ...
//     ChangeRunningProject(project, *edited, TakeMath::Yes, ChangeLogMode::Edited);

#include "engine/project/runtime/start_options.h"

#include <functional>
#include <optional>

class ChannelList;
class CProject;
struct ProjectSettings;
struct ScreenDesign;
struct Channel;

enum class TakeMath {
    No,  ///< no formula has changed: the functions go on where they are
    Yes, ///< the configuration was prepared with `InitMath`
};

enum class ChangeLogMode {
    None,
    Edited,   ///< in the configuration window
    Received, ///< as a project file from another instance
};

/// Logs the differences, takes the configuration over and keeps the automatic files in step. A running project is
/// held meanwhile; its buffered scans are saved first, and its buffers fit the new channels afterwards.
void ApplyConfiguration(CProject& project, CProject& configuration, TakeMath takeMath, ChangeLogMode logMode);

/// `ApplyConfiguration` with all that a running project needs around it: added devices are started and dropped ones
/// released, inputs are found again, and changed device levels are sent. Gives the result of `StartAddedDevices`;
/// after a failure nothing has changed. `followProject` is called once the user has typed a comment: it brings what has
/// changed in the project meanwhile into the configuration, and gives nothing when that does not fit.
StartResult ChangeRunningProject(CProject& project, CProject& configuration, TakeMath takeMath, ChangeLogMode logMode,
                                 const std::function<std::optional<TakeMath>()>& followProject = {});

/// Alarm bands and reference measurements are made and deleted in the project itself; a configuration only chooses
/// among them. One that was made before such a change gets the lists as they are now, and what the project has chosen.
void KeepOwnLists(const ProjectSettings& project, ProjectSettings& configuration);

/// Whether what the project has recorded stays readable with the configuration.
bool FitsRecordedData(const CProject& project, const CProject& configuration);

/// Only the copying: every stored setting comes from `source`, while channels, matched by unique id, keep their run
/// state. `wholeLists` is for a new project that is made from a template.
void TakeOverConfiguration(CProject& project, const CProject& source, TakeMath takeMath, bool wholeLists);

/// The same with the source's `CopyPreparedChannels`, which takes long when they are many. Any thread may make it.
ChannelList CopyPreparedChannels(const CProject& source);
void TakeOverConfiguration(CProject& project, const CProject& source, ChannelList channels, TakeMath takeMath,
                           bool wholeLists);

/// After formulas were changed in the project itself, whose running measurement goes on with the new ones. False when
/// one is faulty.
bool RecompileMath(CProject& project);
/// Lets a running measurement use what `InitMath` has prepared. Its formulas start anew, but for the totalizers, which
/// go on.
void RestartRunningMath(CProject& project);

/// What the measurement and the windows have changed in `source`, and nothing that a configuration edits.
void CopyRunState(Channel& channel, const Channel& source);

/// Gives long work of other threads on the project, such as reading its data, ten seconds to end; the two functions at
/// the top begin with it. Channels that are replaced in spite of such work stay alive until it has ended.
void WaitUntilUnused(const CProject& project);

/// The project's process screens with the channel numbers of the configuration, which has a copy of them at best: they
/// are designed in a window of their own, also by remote clients.
ScreenDesign ScreensOnChannelsOf(const CProject& configuration, const CProject& project);

/// Gives the project, which may be measuring, other process screens. Saves nothing.
void ReplaceScreens(CProject& project, ScreenDesign design);
