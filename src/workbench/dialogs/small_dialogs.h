#pragma once

#include "common/files/file_retention_rule.h"
#include "common/geometry/color.h"
#include "common/geometry/logical_font.h"
#include "engine/settings/program/base_config_info.h"
#include "toolkit/dialogs/x_dialog.h"

#include <QColorDialog>

// Dialogs that only edit their public fields: set these, call DoModal(), and read them after IdOk.

/// The colour dialog, which the automatic logout cancels. Run it with exec().
class DialogColor : public QColorDialog {
public:
    explicit DialogColor(Color initial, QWidget* parent = nullptr);

    Color GetColor() const;
};

/// A time of day or a duration.
class DialogTimePoint : public XDialog {
public:
    static constexpr int IdHours = 4022;
    static constexpr int IdMinutes = 4023;
    static constexpr int IdSeconds = 3527;

    explicit DialogTimePoint(const UiText& title = {}, bool twoDigits = false, QWidget* parent = nullptr);

    int hours = 0;
    int minutes = 0;
    int seconds = 0;
};

class DialogHandlingOfOldFiles : public XDialog {
public:
    static constexpr int IdKeepAll = 4261;
    static constexpr int IdKeepFiles = 2980;
    static constexpr int IdKeepPeriod = 4003;
    static constexpr int IdCount = 3799;
    static constexpr int IdPeriod = 4211;
    static constexpr int IdUnit = 3021;

    explicit DialogHandlingOfOldFiles(QWidget* parent = nullptr);

    FileRetentionRule rule;
};

/// The head lines of a data window.
class DialogWindowSettings : public XDialog {
public:
    static constexpr int IdTitleBar = 3726;
    static constexpr int IdInfoBar = 3698;
    static constexpr int IdFont = 2668;
    static constexpr int IdBackground = 2670;

    explicit DialogWindowSettings(QWidget* parent = nullptr);

    Color textColor = 0;
    Color backgroundColor = Rgb(0, 0, 255);
    LogicalFont headFont;
    QString titleBarText;
    QString infoBarText;

private:
    void OnFont();
};

class DialogGapFillingSettings : public XDialog {
public:
    static constexpr int IdStandard = 2672;
    static constexpr int IdMulti = 2675;
    static constexpr int IdOnlyGaps = 2677;
    static constexpr int IdReplaceAll = 2680;
    static constexpr int IdTimeStamps = 2757;

    explicit DialogGapFillingSettings(bool modeFixed = false, QWidget* parent = nullptr);

    bool multi = false;
    bool replaceAll = false;
    bool fillTimeStamps = false;
};

class DialogBarCode : public XDialog {
public:
    static constexpr int IdPrefixes = 2776;
    static constexpr int IdSuffixes = 2785;
    static constexpr int IdScript = 3895;
    static constexpr int IdBrowse = 3965;

    /// OK writes into `settings`.
    explicit DialogBarCode(BarcodeSettings& settings, QWidget* parent = nullptr);
};
