#pragma once

#include "common/formula/upn.h"
#include "engine/project/model/project_kinds.h"
#include "engine/project/model/settings/acquisition_settings.h"
#include "engine/project/model/settings/alarm_action.h"
#include "engine/project/model/settings/automation_settings.h"
#include "engine/project/model/settings/consumption_settings.h"
#include "engine/project/model/settings/daf_info.h"
#include "engine/project/model/settings/display_settings.h"
#include "engine/project/model/settings/grid_columns.h"
#include "engine/project/model/settings/recording_settings.h"
#include "engine/project/model/settings/screen_design.h"
#include "engine/project/model/settings/user_curve.h"
#include "engine/settings/users/project_owners.h"

#include <QByteArray>
#include <QString>
#include <QStringList>
#include <QUuid>

#include <array>
#include <optional>
#include <vector>

/// The version of the project files that this program writes.
inline constexpr float ProjectFileVersion = 9.0f;
inline constexpr int MaxProjectPasswordLength = 12;
inline constexpr int ProjectCommentCount = 100;
inline constexpr int UserColorCount = 16;

/// What the project information dialog shows.
struct ProjectDescription {
    QString enterprise;                                     ///< "Enterprse:"
    QString group;                                          ///< "Group:"
    QString operatorName;                                   ///< "Operator:"
    std::array<QString, ProjectCommentCount> comments;      ///< byte 0x1C and "omment:"
    std::array<QString, ProjectCommentCount> commentTitles; ///< byte 0x1C and "ommentTitle:"
    QStringList additionalInfo;                             ///< "#~AdditionalInfo:"; columns separated by tabs
};

/// "IMPORTINFO:": what an imported data file said of itself.
struct ImportInfo {
    QString serialNumber;
    QString batchName;
    QString lotNumber;
    std::vector<IdentifierInfo> entries;
};

/// All that the project file stores, apart from the channels, the scan devices, the block length and the variables.
/// A plain value: a working copy is made, and taken over, by assignment.
struct ProjectSettings {
    /// The settings of a new project: a new GUID, and start and stop times from the clock.
    ProjectSettings();

    // Identity
    QUuid guid;                                        ///< "#~PROJECTGUID:"
    QUuid serverGuid;                                  ///< "#~SERVERPROJECTGUID:": of the project this one copies
    float fileVersion = ProjectFileVersion;            ///< "Version:"
    ProjectOrigin origin = ProjectOrigin::Local;       ///< "ORIGIN:"
    ProjectOrigin storedOrigin = ProjectOrigin::Local; ///< as the file has it, also in a remote view
    int customMode = 0;                                ///< "#~CUSTOMMODE:", for the plug-in library
    QString password;                                  ///< "PWD:"
    QString remoteFileName;                            ///< "#ZELK-REMOTE-FILE:"; the next save clears it
    QString changeComment;                             ///< "#~PCATC:", for the audit trail of the receiver
    std::uint8_t displayType = 0;                      ///< "DisplayType:", set by importers
    std::uint16_t fileFlags = 0;                       ///< "Flags:"
    ProjectOwners owners;                              ///< "#~USER:", "#~ADDITIONAL USERS:"
    ProjectDescription description;
    ImportInfo importInfo;

    // Acquisition
    ScanInterval interval;
    double secondsSampleRate = 60; ///< "SecSampleRate:"; written, never read
    TimeSync timeSync;
    AutoTime autoStart;
    AutoTime autoStop;
    AutoStopDuration autoStopDuration;
    AutoStopScans autoStopScans;
    ExternalStartStop external;
    TriggerDevice triggerDevice;
    std::vector<TriggerInfo> triggers; ///< "HNTRIGGER:"
    double pretriggerInterval = 1;     ///< there too: the scan interval while waiting for the start trigger
    ZeroMeasurementSettings zeroMeasurement;

    // Recording
    DataFormat format;
    DataReduction reduction;
    AutoFileSettings autoFile;
    LongTermBuffer longTermBuffer;
    SecondCopy secondCopy;
    HomeProject home;
    MeasurementStarts measurementStarts;
    ElectronicRecords electronicRecords;
    BatchRestoreInfo batchRestore;
    int cloudConnection = -1; ///< "SETTINGS:": index among the program's cloud connections; -1 for none
    int sqlConnection = -1;   ///< "SQL:", likewise
    QString sqlTableName;

    // Formulas
    QString functionFile;                  ///< "MathName:"
    QString polynomialFile;                ///< "PolyName:"
    std::vector<IdentifierInfo> aliases;   ///< "#~MATHPH:": placeholders in formulas
    std::vector<UserCurveInfo> userCurves; ///< "#~USERCURVES:"

    // Alarms and automation
    AlarmSettings alarms;
    std::vector<DAFInfo> dynamicAlarmFiles;
    AutomationSettings automation;

    // Consumption
    std::vector<ResourceAnalysisInfo> analyses;
    std::vector<RAReportInfo> reports;

    // Windows
    std::optional<ChannelGroup> groups; ///< the root; none while the project has no groups
    GroupManagerSettings groupManager;
    ReferenceFile referenceFile;
    std::vector<TripLineInfo> tripLines;
    std::array<Color, UserColorCount> userColors;                  ///< "UserColors:", of the colour chooser
    std::array<QString, PrintLayoutSlotCount> defaultPrintLayouts; ///< "#~DefaultLayouts:"
    StartLayout onlineLayout;                                      ///< "#~DAWLayout:", at the start of a measurement
    StartLayout offlineLayout;                                     ///< "#~DOWLayout:", for recorded data
    PresetTimes presetTimes;
    ColumnLayout columns = DefaultColumnLayout(); ///< by `ConfigColumn`
    std::array<UserColumnDef, UserColumnCount> userColumns;
    TagManagement tagManagement;
    ScreenDesign screens; ///< "#~SWITEMS:"
};
