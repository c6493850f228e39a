#pragma once

#include "common/text.h"

namespace text {
inline constexpr Text ZelkMessage{1255, "ZELK Message"};
inline constexpr Text ZelkServiceMessage{1256, "ZELK Message"};
inline constexpr Text Ok{1261, "OK"};
inline constexpr Text SyntaxError{1282, "Syntax error!"};
inline constexpr Text OperationFailed{1753, "Operation failed!"};
inline constexpr Text AccessDenied{2439, "Access denied"};
inline constexpr Text FileIsReadOnly{2440, "File is readonly!"};
inline constexpr Text SeeReportFile{2948, "An error occured during the last operation. See report file:\n%s"};
inline constexpr Text SystemMessage{24000, "System message"};
inline constexpr Text Local{1287, "Local"};
inline constexpr Text Project{1296, "Project"};
inline constexpr Text TargetProject{1302, "Target project?"};
inline constexpr Text Group{1327, "Group"};
inline constexpr Text Unit{1336, "Unit"};
inline constexpr Text Decimals{1338, ".*"};
inline constexpr Text None{1345, "None"};
inline constexpr Text All{1372, "All"};
inline constexpr Text StopOneQuestion{1401, "Stop data acquisiton of project <%s> ?"};
inline constexpr Text ProjectActive{1452, "Active"};
inline constexpr Text Device{1490, "Device"};
inline constexpr Text Channel{1492, "Channel"};
inline constexpr Text Comment{1493, "Comment"};
inline constexpr Text Tag{1494, "Tag"};
inline constexpr Text Number{1495, "#"};
inline constexpr Text Value{1515, "Value"};
inline constexpr Text Options{1516, "Options"};
inline constexpr Text Delete{1545, "Delete"};
inline constexpr Text UnableToLoadConfiguration{1562, "Unable to load configuration file!"};
inline constexpr Text InputUserEvent{1626, "Input user event"};
inline constexpr Text SelectDevice{1633, "Select device"};
inline constexpr Text Waiting{1659, "Waiting"};
inline constexpr Text AutoFile{1663, "Autofile"};
inline constexpr Text Level{1717, "Level"};
inline constexpr Text FilterImages{1755, "Bitmap files (*.bmp;*jpg)"};
inline constexpr Text Copy{1790, "Copy"};
inline constexpr Text SelectShownDAF{1810, "Select dynamic alarm file"};
inline constexpr Text WillBeConverted{
    1862,
    "This project with version %1.1f will be converted to version %1.1f.\nIt cannot be read anymore by previous ZELK versions!!!"};
inline constexpr Text Start{1880, "Start"};
inline constexpr Text Server{1966, "Server"};
inline constexpr Text Action{2105, "Action"};
inline constexpr Text PauseOneQuestion{2307, "Pause data acquisition of project < %s > ?"};
inline constexpr Text ContinueOneQuestion{2308, "Continue data acquisition of project < %s > ?"};
inline constexpr Text Output{2500, "Output"};
inline constexpr Text EventNotSaved{2672, "Unable to save event!"};
inline constexpr Text NotFound{2703, "File not found"};
inline constexpr Text SelectProject{2709, "Select project"};
inline constexpr Text KrsConnectionFailed{2744, "Connection to network control service on computer <%s> failed!"};
inline constexpr Text LoadFailed{3083, "Project <%s> couldn`t be loaded."};
inline constexpr Text ProjectInformation{3257, "Project information"};
inline constexpr Text StoppingMeasurement{3343, "Stopping measurement..."};
inline constexpr Text Auto{3533, "Auto"};
inline constexpr Text Service{3587, "Service"};
} // namespace text
