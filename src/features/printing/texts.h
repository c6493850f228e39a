#pragma once

#include "common/text.h"

namespace text {
inline constexpr Text LoadPrintLayoutTitle{1454, "Load layout"};
inline constexpr Text SavePrintLayoutTitle{1518, "Save layout"};
inline constexpr Text LayoutPageTab{1544, "Page"};
inline constexpr Text LayoutLineTool{1677, "Line"};
inline constexpr Text LayoutPictureNotLoaded{1884, "Cannot load or import bitmap file!!!"};
inline constexpr Text StatisticFrame{2009, "Statistic"};
inline constexpr Text GridAlarms{2527, "Alarms"};
inline constexpr Text PrintLayoutCorrupt{2547, "Printer layout file is corrupt!"};
inline constexpr Text EventsFrame{2735, "Events"};
inline constexpr Text AuditTrailFrame{2875, "Audittrail"};
inline constexpr Text SelectLayoutTool{2982, "Select drawing tool"};
inline constexpr Text LayoutRectangleTool{2983, "Rectangle"};
inline constexpr Text LayoutCircleTool{2984, "Circle"};
inline constexpr Text PrintLayoutNotLoaded{3086, "Unable to load print layout!"};
inline constexpr Text GraphicFrame{3368, "Graphic"};
inline constexpr Text PrintLayoutTopic{3456, "Print_Layout_Manager"};
} // namespace text
