#pragma once

#include "common/texts.h"

namespace text {
inline constexpr Text CreatingMathFile{1464, "Creating new mathematical file"};
inline constexpr Text UserFunctionsButton{1465, "User functions"};
inline constexpr Text PolynomialsButton{1466, "Polynomials"};
inline constexpr Text SwitchedToAlternativeFolder{
    2681,
    "Warning!\nThe project has been switched to the alternative saving directory, because of disk/network problems!\n"};
inline constexpr Text SelectKeyInputDevice{2693, "Select KEYDRV"};
inline constexpr Text SelectActiveProjectCaption{3211, "Select active project"};
inline constexpr Text WelcomeTopic{3458, "Welcome"};
inline constexpr Text RemoteProjectsTopic{24146, "remote"};
inline constexpr Text ImportTopic{24147, "importing"};
inline constexpr Text StartTopic{24148, "Start"};
inline constexpr Text WindowLayoutsTopic{24149, "Window_layouts"};
inline constexpr Text RecordedDataTopic{24153, "recorded-data"};
inline constexpr Text TroubleTopic{24154, "Trouble"};
inline constexpr Text CloseOnServerQuestion{3510, "Close remote project on daq server too?"};

inline constexpr Text CloseAllOnServerQuestion{
    3593, "Close all projects only on client or also all not running projects on server"};

inline constexpr Text SelectAlarmChannelsCaption{3629, "Select channels for alarm settings"};
inline constexpr Text NoDownloadDevice{1631, "No device for download found in the device manager!"};
inline constexpr Text ToolBarScriptChange{2378, "Script %d: %s (%s)"};
inline constexpr Text StopSessionQuestion{1877, "This will stop and close the batch manager !!!"};
inline constexpr Text RunningSession{1973, "Run session"};

// Dynamic alarm files
inline constexpr Text SelectMasterRecord{1806, "Select AF record as alarm master file"};
inline constexpr Text EnterDAFName{1808, "Enter a name for identification"};
inline constexpr Text DAFNameExists{1812, "Dynamic alarm file identifier already exists!"};
inline constexpr Text DeleteActiveDAFQuestion{1814, "This will delete the currently selected dynamical alarm file!"};
inline constexpr Text DAFInUseNotDeleted{1815, "The file can´t be deleted, because it is used for data acquisition!"};
inline constexpr Text DAFInUseNotChanged{1816, "The file is used for data acquisition. Changes cannot be made!"};
inline constexpr Text SelectDAFType{2866, "Select type of dynamic alarm monitoring"};
inline constexpr Text OneReferenceFileButton{2867, "One reference file"};
inline constexpr Text EnvelopeCurveButton{2868, "Envelope curve"};
} // namespace text
