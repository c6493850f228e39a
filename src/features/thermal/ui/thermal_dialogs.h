#pragma once

#include "features/thermal/profile_settings.h"
#include "toolkit/dialogs/x_dialog.h"

/// Colour scale, palette and axes of a thermal image. Changes the record only on OK.
class DialogTVSettings : public XDialog {
public:
    static constexpr int IdManual = 4197;
    static constexpr int IdMaximum = 4024;
    static constexpr int IdMinimum = 3019;
    static constexpr int IdAutomatic = 4196;
    static constexpr int IdHold = 4312;
    static constexpr int IdAverage = 4254;
    static constexpr int IdPlus = 4403;
    static constexpr int IdMinus = 4124;
    static constexpr int IdPalette = 3205;
    static constexpr int IdXAxis = 3603;
    static constexpr int IdYAxis = 4272;
    static constexpr int IdAlarmFrames = 3281;

    explicit DialogTVSettings(ThermoViewSettings& record);

protected:
    bool OnValidate() override;

private:
    ThermoViewSettings& m_record;
    Flags<ThermalDisplayFlag> m_flags;
    int m_palette;
    int m_scaling;
    QString m_maximum;
    QString m_minimum;
    QString m_plus;
    QString m_minus;
};

/// What counts as the maximum or minimum of a zone.
class DialogTVComputationOptions : public XDialog {
public:
    static constexpr int IdSingle = 4125;
    static constexpr int IdByCount = 2675;
    static constexpr int IdCount = 2776;
    static constexpr int IdByPercent = 2677;
    static constexpr int IdPercent = 2785;

    explicit DialogTVComputationOptions(ZoneInfo& zone);
};

class TVPListCtrl;

/// Scaling and curves of a temperature profile. Changes the settings only on OK.
class DialogTVPConfig : public XDialog {
public:
    static constexpr int IdList = 4049;

    explicit DialogTVPConfig(ProfileSettings& settings);

protected:
    bool OnValidate() override;

private:
    ProfileSettings& m_settings;
    TVPListCtrl* m_list;
    int m_scaling;
    int m_upper;
    int m_lower;
    QString m_plus;
    QString m_minus;
};
