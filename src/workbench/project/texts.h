#pragma once

#include "common/texts.h"

namespace text {
inline constexpr Text TitleDeleteProject{1443, "Delete project?"};
inline constexpr Text RecordNumberOutOfRange{1530, "The record number should be in the range of 0 - %d !"};
inline constexpr Text LatestDataRecord{1535, "Latest data record"};
inline constexpr Text TitleProjectsToMerge{1746, "Select projects to merge"};
inline constexpr Text TitleOriginalProject{1932, "Select original project"};
inline constexpr Text DeleteZeroFileQuestion{2470, "Delete file"};
inline constexpr Text GapSourceQuestion{2563, "Source"};
inline constexpr Text OriginalNetworkUnreachable{2675, "Unable to connect to network!"};
inline constexpr Text OriginalProjectNotLocated{2829, "Cannot locate original project. Please select manually."};
inline constexpr Text GapSourceDeviceFile{3249, "Device file"};
inline constexpr Text GapDownloadInProgress{3301, "Download + gap filling for specified time range is in progress now "
                                                  "and can take several minutes to complete!"};
inline constexpr Text TopicGroupManager{3423, "Group_Manager"};
inline constexpr Text TopicProjectInformation{3424, "Project_Information"};
inline constexpr Text TopicProjectData{3464, "Project_Data"};
} // namespace text
