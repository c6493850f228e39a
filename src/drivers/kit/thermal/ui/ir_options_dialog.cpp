#include "drivers/kit/thermal/ui/ir_options_dialog.h"

#include "engine/settings/files/file_selection.h"
#include "toolkit/forms/form.h"

namespace {

constexpr Color Black = 0;
constexpr Color White = 0xFFFFFF;
constexpr int NumberWidth = 8;

using Divisions = ThermoViewSettings;

void Exclude(QCheckBox& first, QCheckBox& second)
{
    QObject::connect(&first, &QCheckBox::clicked, &second, [&second](bool on) {
        if (on)
            second.setChecked(false);
    });
}

} // namespace

DialogIRDeviceOptions::DialogIRDeviceOptions(ThermoViewSettings& image) : XDialog("IR Options")
{
    const auto flag = [&image](ThermalImageFlag bit) { return FlagBit(image.imageFlags, bit); };

    Form overlay = Body().Group("Overlay");
    const auto isOverlaid = overlay.Check(IdOverlay, "Overlay image:", flag(ThermalImageFlag::Overlay));
    const auto file = overlay.Edit(IdOverlayFile, {}, image.overlayImagePath).EnabledIf(isOverlaid);
    overlay.Beside(file).BrowseButton(IdBrowse, [file] {
        if (const QString chosen = SelectImageFile(); !chosen.isEmpty())
            file->setText(chosen);
    });
    const Bound<int> transparency{[&image] { return int{image.transparencyColor != Black}; },
                                  [&image](int index) { image.transparencyColor = index == 1 ? White : Black; }};
    overlay.Choice(IdTransparency, "Transparency color:", transparency, {"Black", "White"}).EnabledIf(isOverlaid);

    Form turning = Body().Group("Orientation");
    Form flips = turning.Row();
    flips.Check(IdFlipHorizontal, "Horizontal flip", flag(ThermalImageFlag::FlipHorizontal));
    flips.Check(IdFlipVertical, "Vertical flip", flag(ThermalImageFlag::FlipVertical));
    Form rotations = turning.Row();
    const auto left = rotations.Check(IdRotateLeft, "Rotate left", flag(ThermalImageFlag::RotateLeft));
    const auto right = rotations.Check(IdRotateRight, "Rotate right", flag(ThermalImageFlag::RotateRight));
    Exclude(*left, *right);
    Exclude(*right, *left);

    Form axes = Body().Group("Axes");
    const Bound<int> scaling{[&image] { return int{image.imageFlags.Has(ThermalImageFlag::UserAxes)}; },
                             [&image](int index) { image.imageFlags.Assign(ThermalImageFlag::UserAxes, index == 1); }};
    const auto choice = axes.Radios(
        {}, scaling, {{IdPixelAxes, "Automatic pixel scaling"}, {IdUserAxes, "User scaling"}}, Qt::Horizontal);
    const auto addAxis = [&](const char* label, std::pair<int, float&> first, std::pair<int, float&> last,
                             std::pair<int, int&> divisions) {
        Form row = axes.Row(label).EnabledIf([choice] { return choice->Index() != 0; });
        row.Number(first.first, {}, first.second).Width(NumberWidth);
        row.Number(last.first, "to", last.second).Width(NumberWidth);
        row.ChoiceOfValues(divisions.first, "Divisions:", divisions.second,
                           NumberItems(Divisions::LeastDivisions, Divisions::MostDivisions));
    };
    addAxis("X-axis:  from", {IdXFirst, image.xAxisFirst}, {IdXLast, image.xAxisLast},
            {IdXDivisions, image.xDivisions});
    addAxis("Y-axis:  from", {IdYFirst, image.yAxisFirst}, {IdYLast, image.yAxisLast},
            {IdYDivisions, image.yDivisions});

    Body().Colour(IdInvalidColor, "Color for pixels with invalid data:", image.invalidPixelColor);
}
