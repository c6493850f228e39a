#pragma once

#include "common/texts.h"

namespace text {
inline constexpr Text CopyWithDataQuestion{1367, "Copy project with measured data?"};
inline constexpr Text CannotCopyToItself{1368, "Project can not be copied to itself!"};
inline constexpr Text TimeInputError{1371, "Time input error!"};
inline constexpr Text SelectChannelsToCopy{1375, "Select channels to copy"};
inline constexpr Text NeededChannelDeleted{1377,
                                           "At least one channel was deleted, which is necessary for math operations!"};
inline constexpr Text NoChannelsSelected{1379, "Operation failed. No (valid) channels selected!"};
inline constexpr Text SaveProjectTitle{1384, "Save project"};
inline constexpr Text DeleteProjectDataQuestion{1442, "Delete measured data of project < %s > ?"};
inline constexpr Text CannotOpenProject{1747, "Cannot open project!"};
inline constexpr Text ProjectContainsNoData{1748, "Project contains no data!"};
inline constexpr Text ChannelCountsDiffer{1749, "The number of channels must be equal for all projects!"};
inline constexpr Text DataFilesOverlap{1750, "Time overlap of data files!"};
inline constexpr Text SelectAutoFileRecordsTitle{1752, "Select autofile record(s)"};
inline constexpr Text ReferenceFileRemark{1787, "Reference file"};
inline constexpr Text SelectAutoFileRecordTitle{1822, "Select autofile record"};
inline constexpr Text ChecksumOptionsDiffer{
    1847, "Not all projects have data with enabled data checksum!\n\nZELK cannot combine these projects!"};
inline constexpr Text AutoFileRecord{1857, "AF-Record"};
inline constexpr Text DeleteRecordDataQuestion{1923, "Delete measured data of record %s?"};
inline constexpr Text AcquisitionInProgress{1933, "Operation not possible!\nData acquisition is in progress."};
inline constexpr Text WrongOriginalProject{1934, "This is not the correct original project!!!"};
inline constexpr Text NoRightToOverwriteProject{2080, "You have no access rights to overwrite the selected project!!!"};
inline constexpr Text NoAccessToSelectedProjects{
    2081, "For at least one of the selected projects you have no access rights!!!"};
inline constexpr Text CorruptRecord{2457, "Corrupt"};
inline constexpr Text MergingProjects{2660, "Merging projects..."};
inline constexpr Text CannotRecoverBatchFile{2674, "Unable to recover batchfile!"};
inline constexpr Text CopyZeroMeasurementQuestion{2754, "Copy Reference measurement file?"};
inline constexpr Text AnotherCopyQuestion{2800, "Make another copy?"};
inline constexpr Text BecomeCreatorQuestion{2922,
                                            "The source project has no creator and is therefore a public project. "
                                            "Do you want to copy your login / id into the new project?"};
inline constexpr Text AllData{2970, "All data"};
inline constexpr Text SelectRange{2971, "Select range"};
inline constexpr Text ChannelsDiffer{
    2981, "Not all projects have the same devices or channels\nZELK cannot combine these projects!"};
inline constexpr Text CreateSuccessorQuestion{3058, "Create successor of project <%s> ?"};
inline constexpr Text LatestPredecessor{3059, "Latest predecessor is now %s"};
inline constexpr Text NoGapFilled{3089, "There was no gap filled, because there was no data missing or no data "
                                        "acquisition done in this specific time range"};
inline constexpr Text WrongDataSource{3202, "Wrong data source (serial number mismatch)"};
inline constexpr Text OperationFinished{3219, "Operation finished"};
inline constexpr Text GapBlocked{3362, "Gap cannot be handled, because other windows or cursors block the file access. "
                                       "Please close offline (historical) windows!"};
inline constexpr Text ProjectsNotCompatible{3497, "Projects are not compatible!"};
inline constexpr Text DeleteAllDataQuestion{3617, "Delete all project measured data files / Auto files?"};
inline constexpr Text DeleteRangeQuestion{3618, "Delete data in time range %s - %s?"};
inline constexpr Text OperationInProgress{3796, "Operation in progress..."};
inline constexpr Text RemoveOneProjectQuestion{1378, "Remove project < %s > and all related files ?"};
inline constexpr Text RemoveSeveralProjectsQuestion{2884, "Remove %d projects with all data?"};
inline constexpr Text MergingAutoFiles{2661, "Merging Autofiles..."};
inline constexpr Text GapSourceProject{3189, "Project"};
inline constexpr Text AnalysingDeviceFiles{3314, "Analysis"};
inline constexpr Text MultiGapFillingFinished{3361, "Multi Gapfilling finished"};
} // namespace text
