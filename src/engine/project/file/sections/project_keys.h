#pragma once

/// Ends a text that may hold line breaks.
inline constexpr char TextEndMark = '\001';

/// The key lines of the project file. A control byte at the start is part of the key.
struct ProjectKey {
    // The head
    static constexpr char Version[] = "Version:";
    static constexpr char RemoteFile[] = "#ZELK-REMOTE-FILE:";
    static constexpr char Origin[] = "ORIGIN:";
    static constexpr char ServerGuid[] = "#~SERVERPROJECTGUID:";
    static constexpr char Guid[] = "#~PROJECTGUID:";
    static constexpr char SecondCopyOf[] = "#~SECONDCOPYOF:";
    static constexpr char OldProjectId[] = "PROJECTID:";
    static constexpr char CustomMode[] = "#~CUSTOMMODE:";
    static constexpr char Password[] = "PWD:";
    static constexpr char User[] = "#~USER:";
    static constexpr char AdditionalUsers[] = "#~ADDITIONAL USERS:";
    static constexpr char Comments[] = "\034omment:";
    static constexpr char OldComments[] = "Comment:";
    static constexpr char CommentTitles[] = "\034ommentTitle:";
    static constexpr char Enterprise[] = "Enterprse:";
    static constexpr char Group[] = "Group:";
    static constexpr char Operator[] = "Operator:";
    static constexpr char AutoTime[] = "AutoTime:";
    static constexpr char DisplayType[] = "DisplayType:";
    static constexpr char FunctionFile[] = "MathName:";
    static constexpr char PolynomialFile[] = "PolyName:";
    static constexpr char FileFlags[] = "Flags:";
    static constexpr char SecondsSampleRate[] = "SecSampleRate:";

    // Devices and the data file
    static constexpr char Devices[] = "Device:";
    static constexpr char DeviceImageExport[] = "\001GDD";
    static constexpr char DeviceIdentification[] = "\001LDD";
    static constexpr char DevicesEnd[] = "#DEVICEEND";
    static constexpr char SaveTime[] = "Start:";
    static constexpr char Interval[] = "TimeDiff:";
    static constexpr char IntervalUnit[] = "Unit:";
    static constexpr char ChannelCount[] = "Channels:";
    static constexpr char BlockLength[] = "Blocklen:";
    static constexpr char IndexType[] = "IndexType:";
    static constexpr char IndexMode[] = "IndexMode:";
    static constexpr char BlockCrc[] = "#~DataMode:";
    static constexpr char SaveMode[] = "\001SAVEMODE:";

    // Recording
    static constexpr char ReductionType[] = "DataReductionType:";
    static constexpr char IntervalSaving[] = "DRIntervalSaving:";
    static constexpr char AlarmSaving[] = "DRAlarmSaving:";
    static constexpr char ReductionSettings[] = "#~DRSettings:";
    static constexpr char ImageSaving[] = "#~DRIRSettings:";
    static constexpr char AutoFile[] = "AutoFile:";
    static constexpr char LongTermBuffer[] = "LongTermBuffer:";
    static constexpr char HomeProject[] = "#~AlternativeSaving:";
    static constexpr char AutoStopDuration[] = "#~AutoStopDuration:";
    static constexpr char AutoStopScans[] = "#~AutoStopScans:";
    static constexpr char ExternalStartStop[] = "#~AutoExternStartStop:";
    static constexpr char ZeroMeasurement[] = "#~ZeroMeasurement:";
    static constexpr char ElectronicRecords[] = "#~ERES:";
    static constexpr char BatchRestore[] = "#~BATCHRESTOREINFO:";

    // Windows
    static constexpr char UserColors[] = "UserColors:";
    static constexpr char Groups[] = "Groups:";
    static constexpr char GroupEnd[] = "#GROUPEND";
    static constexpr char GroupManagerWidth[] = "GroupManagerWidth:";
    static constexpr char GroupManagerLabels[] = "GroupManagerSettings:";
    static constexpr char ReferenceFile[] = "AFReferenceFile:";
    static constexpr char ReferenceColor[] = "AFReferenceColor:";
    static constexpr char ReferenceShown[] = "AFReferenceDisplay:";
    static constexpr char DefaultLayouts[] = "#~DefaultLayouts:";
    static constexpr char OnlineLayout[] = "#~DAWLayout:";
    static constexpr char OfflineLayout[] = "\001#~DOWLayout:";
    static constexpr char PresetTimes[] = "\001#~PRESETTIME:";
    static constexpr char AdditionalInfo[] = "#~AdditionalInfo:";
    static constexpr char Columns[] = "#~COLUMNINFO:";
    static constexpr char UserColumns[] = "#~USERCOLUMNS:";
    static constexpr char TripLines[] = "#~TRIPLINES:";
    static constexpr char UserCurves[] = "#~USERCURVES:";

    // Alarms and automation
    static constexpr char AlarmActions[] = "AlarmInfo:";
    static constexpr char AlarmComments[] = "\001DefaultAlarmComments:";
    static constexpr char DynamicAlarmFiles[] = "#~DAFInfo:";
    static constexpr char Automation[] = "#~Automation:";
    static constexpr char Automation2[] = "\001Automation2:";
    static constexpr char OldPrintLayout[] = "#~AutomationPrintPWMLayout:";
    static constexpr char OldTrendPrinter[] = "\001#~AutomationTrendPrinter:";
    static constexpr char GraphicPrints[] = "\001GraphicAutoPrint:";
    static constexpr char StatisticPrints[] = "#~StatisticAutoPrint:";
    static constexpr char ScheduledAlarmPrints[] = "#~AlarmAutoPrint:";
    static constexpr char AlarmPrints[] = "\001AlarmAutoPrint2:";
    static constexpr char Variables[] = "#~VARIABLES:";

    // The last sections before the channels
    static constexpr char ScreenItems[] = "\001#~SWITEMS:";
    static constexpr char TriggerDevice[] = "\001TRIGGER:";
    static constexpr char Triggers[] = "\034HNTRIGGER:";
    static constexpr char TimeSync[] = "\001TIMESYNC:";
    static constexpr char SecondCopy[] = "\032SD:";
    static constexpr char ImportInfo[] = "\001IMPORTINFO:";
    static constexpr char TagManagement[] = "\001TAGMANAGEMENT:";
    static constexpr char ResourceAnalyses[] = "\001RESOURCEANALYSES:";
    static constexpr char ResourceReports[] = "\001RAREPORTS:";
    static constexpr char Cloud[] = "\001SETTINGS:";
    static constexpr char Sql[] = "\001SQL:";
    static constexpr char Aliases[] = "\001#~MATHPH:";
    static constexpr char UserAlarmLevels[] = "\001#~ASL:";
    static constexpr char ChangeComment[] = "\001#~PCATC:";
    static constexpr char MeasurementStarts[] = "\001DAQSTART:";

    // The channels, and the events that followed them in old files
    static constexpr char Channels[] = "#~ChnInfo:";
    static constexpr char OldChannels[] = "ChnInfo:";
    static constexpr char OldTags[] = "TagInfo:";
    static constexpr char OldEvents[] = "CHANNEL_EVENTS:";
    static constexpr char OldTagsEnd[] = "#TAGEND";
    static constexpr char OldEventsEnd[] = "#EVENTEN";
};
