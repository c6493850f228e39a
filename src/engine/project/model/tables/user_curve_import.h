#pragma once

#include "engine/project/model/settings/user_curve.h"

/// How a text file holds the points of a relative user curve, one in each line.
struct UserCurveImportLayout {
    bool decimalComma = false;
    int endOfLine = '\n';
    int linesToSkip = 0;
    int charactersToSkip = 0;
    bool fixedInterval = false; ///< else a line is time, value and an optional display flag
    int intervalSeconds = 10;
};

/// Nothing when the content ends inside the header. Lines without their numbers give no point. Any thread.
std::optional<std::vector<UserCurvePointInfo>> ImportUserCurvePoints(QByteArrayView content,
                                                                     const UserCurveImportLayout& layout);
