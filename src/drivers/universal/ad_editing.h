#pragma once

// Changes to the command list, by the control editor and by scripts.

#include "drivers/universal/ad_settings.h"

/// The edit fields of one row of the control editor. Their meaning depends on the line's type.
struct ADRowTexts {
    QString text = {};
    QString name = {}; ///< Also the wait time, or the first channel of a series: "5", "T(5)".
    QString start = {};
    QString length = {};
    QString unit = {}; ///< Also the last number of a series.
};

ADRowTexts ADFormatRow(const ADCmdInfo& line);
/// False, with the line unchanged, when an entry is wrong.
bool ADParseRow(const ADRowTexts& row, ADCmdInfo& line);

/// Lines of the command list; `first` counts from 0.
struct ADLineRange {
    int first = 0;
    int count = 0;
};

/// From "position,count" as the user types it, cut at the end of the list.
std::optional<ADLineRange> ADParseLineRange(const QString& text);
/// Lines that are pushed past the end are lost.
void ADInsertLines(std::vector<ADCmdInfo>& lines, ADLineRange range);
void ADDeleteLines(std::vector<ADCmdInfo>& lines, ADLineRange range);

/// A script's request, one item to a line. "0" empties the list. "1", the line number, the type (from 1) and its text,
/// name or wait time set a line; position and length (or first and last number), unit, end mode (from 1), end
/// character (or fixed length) and flags may follow. False, with nothing changed, for anything else.
bool ADApplyScriptRequest(std::vector<ADCmdInfo>& lines, const QString& request);
