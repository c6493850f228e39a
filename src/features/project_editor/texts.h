#pragma once

#include "common/texts.h"
#include "features/export/texts.h"
#include "workbench/texts.h"

namespace text {
inline constexpr Text GridYMin{1629, "YMin"};
inline constexpr Text GridYMax{1630, "YMax"};
inline constexpr Text GridText{1339, "Text"};
inline constexpr Text GridGraphic{1340, "Gr"};
inline constexpr Text GridDigital{1653, "Dig"};
inline constexpr Text GridExport{1342, "Exp"};
inline constexpr Text GridMarker{1343, "Marker"};
inline constexpr Text GridMathOn{1346, "M-On"};
inline constexpr Text GridAlarm{1664, "Alarm"};
inline constexpr Text GridDataMode{1997, "Data"};
inline constexpr Text GridLogarithmic{1719, "Log"};
inline constexpr Text GridSavingType{3113, "ST"};
inline constexpr Text GridSavingValue{3187, "STV"};
inline constexpr Text GridLineWidth{3534, "LW"};
inline constexpr Text GridFactor{4034, "FCT"};
inline constexpr Text GridDeadBand{3128, "DB"};
inline constexpr Text GridConfiguration{2041, "Configuration"};
inline constexpr Text GridInvalidChannelName{2943, "Invalid channel name"};
inline constexpr Text GridCorrect{3300, "Correct"};
inline constexpr Text GridScaleError{2659, "YMin >= YMax error !"};
inline constexpr Text GridInvalidAlarmValue{2811, "Invalil alarm value"};
inline constexpr Text GridSqlNameExists{3600, "SQL column name already exists!"};
inline constexpr Text GridNoSqlColumn{
    3604,
    "SQL connection is defined, but no channels has a required column name! Please add row <Options> and define a name for the table!"};
inline constexpr Text GridNoCamera{1006, "Device <%s> for IR alarm image not found in any project channel."};
inline constexpr Text GridInvalidSampleRate{1513, "Invalid samplerate!"};
inline constexpr Text GridNoChannels{1486, "Project must at least contain 1 channel!"};
inline constexpr Text GridServerUpdateFailed{3513, "Updating server failed!"};
inline constexpr Text GridProjectInUse{3511, "Project is currently in use / modified by another system!"};
inline constexpr Text GridBatchNameExists{
    2782, "Unable to create batch because of existing filename! Change parameters for filename settings."};
inline constexpr Text GridMarkOneChannel{1792, "You have to mark one channel in the # column!"};
inline constexpr Text GridCannotDeleteAll{1587, "It´s not possible to delete all channels!"};
inline constexpr Text GridOnlyMathCopies{
    3825, "Standard saving mode does only allow copies of math channels, if data file is already exists."};
} // namespace text
