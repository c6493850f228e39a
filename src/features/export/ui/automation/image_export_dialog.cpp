#include "features/export/ui/automation/image_export_dialog.h"

#include "workbench/dialogs/small_dialogs.h"

namespace {

constexpr int SmallestScaling = 25;
constexpr int LargestScaling = 400;
constexpr int Coldest = -273;
constexpr int Hottest = 10000;
constexpr int FarthestPixel = 10000;

} // namespace

DialogImageExportSettings::DialogImageExportSettings(ImageExportSettings preset)
    : XDialog("Image export settings"), settings(std::move(preset))
{
    Form form = Body();
    form.Check(IdScaledYAxis, "Y-axis with pixel / user scaling", FlagBit(settings.imageFlags, ImageFlag::ScaledYAxis));
    form.Number(IdScaling, "Image scaling:", settings.scaling).Range(SmallestScaling, LargestScaling).Unit("%");
    form.Radios({}, settings.temperatureMode,
                {{IdAbsolute, "Absolute temperature"}, {IdOffset, "+/- Offset to average"}});
    form.Number(IdMaximum, "Maximum temperature:", settings.maximumTemperature).Range(Coldest, Hottest).Unit("°C");
    form.Number(IdMinimum, "Minimum temperature:", settings.minimumTemperature).Range(Coldest, Hottest).Unit("°C");
    form.Choice(IdPalette, "Color system:", settings.palette,
                {"MultiColor", "SymIICon", "Spectrum", "Thermo", "Gray", "Hot metal", "Iron"});
    const auto addTime =
        form.Check(IdAddTime, "Add time information", FlagBit(settings.imageFlags, ImageFlag::AddTime));
    form.Number(IdTimeX, "X:", settings.timeX).Range(0, FarthestPixel).EnabledIf(addTime);
    form.Number(IdTimeY, "Y:", settings.timeY).Range(0, FarthestPixel).EnabledIf(addTime);
    form.Radios("File format:", settings.format, {{IdBmp, "BMP"}, {IdJpg, "JPG"}}, Qt::Horizontal);
    form.Button(IdOldFiles, "Handling of old files...", [this] { OnOldFiles(); });
}

void DialogImageExportSettings::OnOldFiles()
{
    DialogHandlingOfOldFiles dialog;
    dialog.rule = settings.oldFiles;
    if (dialog.DoModal() == IdOk)
        settings.oldFiles = dialog.rule;
}
