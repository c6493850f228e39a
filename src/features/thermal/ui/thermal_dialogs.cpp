#include "features/thermal/ui/thermal_dialogs.h"

#include "common/numbers/number_text.h"
#include "common/numbers/numeric.h"
#include "common/texts.h"
#include "features/thermal/paint/color_range.h"
#include "features/thermal/texts.h"
#include "toolkit/lists/x_list_ctrl.h"
#include "workbench/dialogs/small_dialogs.h"
#include "workbench/texts.h"

namespace {

enum Scaling {
    Manual,
    Automatic,
    Hold,
    AroundAverage
};

template <class Flag>
int ScalingOf(Flags<Flag> flags, Flag automatic, Flag hold, Flag average)
{
    return flags.Has(automatic) ? Automatic : flags.Has(hold) ? Hold : flags.Has(average) ? AroundAverage : Manual;
}

template <class Flag>
void AssignScaling(Flags<Flag>& flags, int scaling, Flag automatic, Flag hold, Flag average)
{
    flags.Assign(automatic, scaling == Automatic);
    flags.Assign(hold, scaling == Hold);
    flags.Assign(average, scaling == AroundAverage);
}

const std::vector<RadioItem> ScalingItems{{DialogTVSettings::IdManual, "Manually"},
                                          {DialogTVSettings::IdAutomatic, "Automatically"},
                                          {DialogTVSettings::IdHold, "Hold Max/Min"},
                                          {DialogTVSettings::IdAverage, "Based on average value:"}};

/// A text that is no number changes nothing.
void TakeNumber(const QString& text, float& value)
{
    bool isNumber = false;
    const double number = ParseFloatValue(text, &isNumber);
    if (isNumber && !text.trimmed().isEmpty())
        value = static_cast<float>(number);
}

} // namespace

DialogTVSettings::DialogTVSettings(ThermoViewSettings& record)
    : XDialog("Settings"), m_record(record), m_flags(record.displayFlags), m_palette(record.paletteIndex),
      m_scaling(ScalingOf(record.displayFlags, ThermalDisplayFlag::AutomaticScaling, ThermalDisplayFlag::HoldExtremes,
                          ThermalDisplayFlag::ScaleAroundAverage)),
      m_maximum(FloatToString(record.scaleMax)), m_minimum(FloatToString(record.scaleMin)),
      m_plus(FloatToString(record.averagePlus)), m_minus(FloatToString(record.averageMinus))
{
    constexpr int LimitLength = 6;
    Form scaling = Body().Group("Scaling:");
    const auto choice = scaling.Radios({}, m_scaling, ScalingItems);
    scaling.Edit(IdMaximum, "Maximum value:", m_maximum).MaxLength(LimitLength).EnabledIf(choice->Button(Manual));
    scaling.Edit(IdMinimum, "Minimum value:", m_minimum).MaxLength(LimitLength).EnabledIf(choice->Button(Manual));
    scaling.Edit(IdPlus, "Maximum = average + ", m_plus).EnabledIf(choice->Button(AroundAverage));
    scaling.Edit(IdMinus, "Minimum  = average -", m_minus).EnabledIf(choice->Button(AroundAverage));
    Body().Group("Colors:").Choice(IdPalette, "Current sheme:", m_palette,
                                   {"MultiColor", "SymIICon", "Spectrum", "Thermo", "Gray", "Hot metal", "Iron"});
    Form options = Body().Group("Options:");
    options.Check(IdXAxis, "Show pixel x-axis", FlagBit(m_flags, ThermalDisplayFlag::PixelXAxis));
    options.Check(IdYAxis, "Show pixel y-axis", FlagBit(m_flags, ThermalDisplayFlag::PixelYAxis));
    options.Check(IdAlarmFrames, "Show alarm frames", FlagBit(m_flags, ThermalDisplayFlag::AlarmFrames))
        .SetVisible(record.viewKind == ThermalViewKind::Project);
}

bool DialogTVSettings::OnValidate()
{
    constexpr float LeastSpan = 10;
    TakeNumber(m_maximum, m_record.scaleMax);
    TakeNumber(m_minimum, m_record.scaleMin);
    TakeNumber(m_plus, m_record.averagePlus);
    TakeNumber(m_minus, m_record.averageMinus);
    if (m_record.scaleMin >= m_record.scaleMax)
        m_record.scaleMax = m_record.scaleMin + LeastSpan;
    m_record.paletteIndex = m_palette;
    AssignScaling(m_flags, m_scaling, ThermalDisplayFlag::AutomaticScaling, ThermalDisplayFlag::HoldExtremes,
                  ThermalDisplayFlag::ScaleAroundAverage);
    m_flags.Set(ThermalDisplayFlag::ScaleGiven);
    m_record.displayFlags = m_flags;
    return true;
}

DialogTVComputationOptions::DialogTVComputationOptions(ZoneInfo& zone) : XDialog("Computation options")
{
    constexpr int MostValues = 10000000;
    const bool minimum = zone.computation == ZoneComputation::Minimum;
    const UiText single = minimum ? UiText(text::MinimumCurve) : UiText("Maximum value");
    const UiText several = minimum ? UiText(text::AverageOfTheLower) : UiText("Average of the upper");
    Form row = Body().Row();
    const auto choice =
        row.Radios({}, zone.extremeMode, {{IdSingle, single}, {IdByCount, several}, {IdByPercent, several}});
    Form values = row.Column(); // Each number beside its choice.
    values.Label(" ");
    values.Number(IdCount, {}, zone.extremeCount)
        .Range(1, MostValues)
        .Unit("values")
        .EnabledIf(choice->Button(static_cast<int>(ExtremeMode::AverageOfCount)));
    values.Number(IdPercent, {}, zone.extremePercent)
        .Range(1, 100)
        .Unit("% values")
        .EnabledIf(choice->Button(static_cast<int>(ExtremeMode::AverageOfPercent)));
}

/// The lines of a profile and then its statistic curves.
class TVPListCtrl : public XListCtrl {
public:
    explicit TVPListCtrl(const ProfileSettings& settings)
    {
        constexpr int RowHeight = 20;
        SetRowHeight(RowHeight);
        gridLines = true;
        headerChecks = false;
        keyboardNavigation = true;
        AddColumn("#", 75);
        AddColumn(LoadResourceText(text::ProjectActive), 50, Qt::AlignHCenter);
        AddColumn(LoadResourceText(text::GridColor), 60);
        AddColumn(LoadResourceText(text::WidthColumn), 50);
        AddColumn(LoadResourceText(text::Comment), 150);
        for (const TVPWZoneInfo& line : settings.zones)
            AddCurve(QString::number(line.zoneIndex + 1), line);
        const std::array names{text::MaximumCurve, text::AverageChoice, text::MinimumCurve};
        for (std::size_t kind = 0; kind < names.size(); ++kind)
            AddCurve(LoadResourceText(names[kind]), settings.statistics[kind]);
    }

    void Store(ProfileSettings& settings)
    {
        CommitEdit();
        int row = 0;
        for (TVPWZoneInfo& line : settings.zones)
            StoreCurve(row++, line);
        for (ProfileStatisticCurve& curve : settings.statistics)
            StoreCurve(row++, curve);
    }

protected:
    bool OnCellButton(int row, int column, QString& /*text*/) override
    {
        if (column != Colour)
            return false;
        if (DialogColor dialog(GetCellInfo(row, column)->backColor, this); dialog.exec() == QDialog::Accepted)
            SetCellTextColors(row, column, {}, {}, dialog.GetColor());
        return false;
    }

private:
    enum Column {
        Name,
        Active,
        Colour,
        Width,
        Comment
    };

    template <class Curve>
    void AddCurve(const QString& name, const Curve& curve)
    {
        constexpr int CommentLength = 30, Widths = 5;
        const int row = AddRow({name, {}, {}, {}, curve.name});
        SetCellCheck(row, Active, curve.active);
        SetCellTextColors(row, Colour, {}, {}, curve.color);
        SetCellButton(row, Colour, ButtonZone::RightEnd);
        SetCellCombo(row, Width, true, {"1", "2", "3", "4", "5"}, Widths, std::clamp(curve.penWidth, 1, Widths) - 1);
        SetCellEditable(row, Comment);
        SetCellTextLimit(row, Comment, CommentLength);
    }

    template <class Curve>
    void StoreCurve(int row, Curve& curve)
    {
        curve.active = IsCellChecked(row, Active);
        curve.color = GetCellInfo(row, Colour)->backColor;
        curve.penWidth = std::max(FindComboEntry(row, Width), 0) + 1;
        curve.name = GetCellText(row, Comment);
    }
};

DialogTVPConfig::DialogTVPConfig(ProfileSettings& settings)
    : XDialog("Settings"), m_settings(settings),
      m_scaling(ScalingOf(settings.scaling, ProfileScaling::Automatic, ProfileScaling::HoldExtremes,
                          ProfileScaling::AroundAverage)),
      m_upper(TruncateToInt(settings.scaleMax)), m_lower(TruncateToInt(settings.scaleMin)),
      m_plus(FloatToString(settings.averagePlus)), m_minus(FloatToString(settings.averageMinus))
{
    constexpr int ListWidth = 400, ListHeight = 260;
    Form row = Body().Row();
    Form scaling = row.Group("Scaling:");
    const auto choice = scaling.Radios({}, m_scaling, ScalingItems);
    scaling.Number(DialogTVSettings::IdMaximum, "Upper temperature:", m_upper).EnabledIf(choice->Button(Manual));
    scaling.Number(DialogTVSettings::IdMinimum, "Lower temperature:", m_lower).EnabledIf(choice->Button(Manual));
    scaling.Edit(DialogTVSettings::IdPlus, "Maximum = average + ", m_plus).EnabledIf(choice->Button(AroundAverage));
    scaling.Edit(DialogTVSettings::IdMinus, "Minimum  = average -", m_minus).EnabledIf(choice->Button(AroundAverage));
    m_list = row.Group("Line settings:").Add(IdList, new TVPListCtrl(settings));
    m_list->setMinimumSize(ListWidth, ListHeight);
}

bool DialogTVPConfig::OnValidate()
{
    m_settings.scaleMin = static_cast<float>(std::min(m_lower, m_upper));
    m_settings.scaleMax = static_cast<float>(std::max(m_lower, m_upper));
    TakeNumber(m_plus, m_settings.averagePlus);
    TakeNumber(m_minus, m_settings.averageMinus);
    AssignScaling(m_settings.scaling, m_scaling, ProfileScaling::Automatic, ProfileScaling::HoldExtremes,
                  ProfileScaling::AroundAverage);
    m_list->Store(m_settings);
    return true;
}
