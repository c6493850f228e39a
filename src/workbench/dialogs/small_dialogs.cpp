#include "workbench/dialogs/small_dialogs.h"

#include "common/format.h"
#include "common/numbers/number_text.h"
#include "engine/settings/files/file_selection.h"
#include "toolkit/dialogs/qt_dialogs.h"
#include "toolkit/paint/fonts.h"
#include "toolkit/paint/qt_geometry.h"
#include "toolkit/style/toolkit_context.h"

#include <QButtonGroup>
#include <QFontDialog>
#include <QRadioButton>
#include <QRegularExpression>

#include <algorithm>

namespace {

constexpr int MaxHours = 99999;
constexpr int MaxMinutesOrSeconds = 59;
constexpr int MaxFilesKept = 10000;
constexpr int MaxHeadLineLength = 300;
constexpr int IdTextColor = 2669;

/// A number that is put right instead of being refused.
Bound<QString> ClampedCount(int& count)
{
    return {[&count] { return QString::number(count); },
            [&count](const QString& entry) {
                count = static_cast<int>(std::clamp<double>(ParseFloatValue(entry), 0, MaxFilesKept));
            }};
}

void AddHeadLine(Form form, int id, const UiText& label, QString& variable)
{
    const auto edit = form.Edit(id, label, variable).MaxLength(MaxHeadLineLength);
    edit.Check([edit] { return edit->text().size() <= MaxHeadLineLength; },
               Format("Please enter no more than %d characters.", MaxHeadLineLength));
}

} // namespace

DialogColor::DialogColor(Color initial, QWidget* parent) : QColorDialog(ToQColor(initial), DialogOwner(parent))
{
    AdoptQtDialog(*this);
}

Color DialogColor::GetColor() const
{
    return ToColor(currentColor());
}

DialogTimePoint::DialogTimePoint(const UiText& title, bool twoDigits, QWidget* parent)
    : XDialog(title.isEmpty() ? UiText("Point in time") : title, parent)
{
    Form row = Body().Row();
    const auto add = [&](int id, int& variable, int maximum, const char* unit) {
        const auto field = row.Number(id, {}, variable).Range(0, maximum).Width(6).Unit(unit);
        field->AcceptDigitsOnly();
        if (twoDigits)
            field.MaxLength(2);
    };
    add(IdHours, hours, MaxHours, "h");
    add(IdMinutes, minutes, MaxMinutesOrSeconds, "m");
    add(IdSeconds, seconds, MaxMinutesOrSeconds, "s");
}

DialogHandlingOfOldFiles::DialogHandlingOfOldFiles(QWidget* parent) : XDialog("Handling of files", parent)
{
    using Mode = FileRetentionRule::Mode;
    auto* modes = new QButtonGroup(this);
    const auto addMode = [&](Form row, int id, const char* caption, Mode mode) {
        QRadioButton* button = row.Add(id, new QRadioButton(caption));
        button->setMinimumWidth(fontMetrics().horizontalAdvance("Keep last files:") * 3 / 2);
        modes->addButton(button, static_cast<int>(mode));
        connect(button, &QRadioButton::toggled, SignalContext(), [this] { UpdateRules(); });
        return button;
    };
    addMode(Body().Row(), IdKeepAll, "Keep all files", Mode::KeepAll);
    Form files = Body().Row();
    QRadioButton* keepFiles = addMode(files, IdKeepFiles, "Keep last files:", Mode::KeepLastFiles);
    files.Edit(IdCount, {}, ClampedCount(rule.keepCount)).Width(7).EnabledIf(keepFiles)->AcceptDigitsOnly();
    files.Stretch();
    Form period = Body().Row();
    QRadioButton* keepPeriod = addMode(period, IdKeepPeriod, "Keep last:", Mode::KeepLastPeriod);
    period.Edit(IdPeriod, {}, ClampedCount(rule.period)).Width(7).EnabledIf(keepPeriod)->AcceptDigitsOnly();
    period.Choice(IdUnit, {}, rule.periodUnit, {"Hour(s)", "Day(s)", "Week(s)", "Month(s)"}).EnabledIf(keepPeriod);
    period.Stretch();
    AddExchange(
        [this, modes] {
            if (QAbstractButton* button = modes->button(static_cast<int>(rule.mode)))
                button->setChecked(true);
        },
        [this, modes] {
            rule.mode = modes->checkedId() < 0 ? Mode::KeepLastPeriod : static_cast<Mode>(modes->checkedId());
        });
}

DialogWindowSettings::DialogWindowSettings(QWidget* parent) : XDialog("Head lines", parent)
{
    AddHeadLine(Body(), IdTitleBar, "Title bar:", titleBarText);
    AddHeadLine(Body(), IdInfoBar, "Info bar:", infoBarText);
    // Qt's font dialog has no colour.
    const auto color = Body().Colour(IdTextColor, "Text color:", textColor);
    Body().Beside(color).Button(IdFont, "Font...", [this] { OnFont(); });
    Body().Colour(IdBackground, "Background color:", backgroundColor);
    SetInitialSize(480);
}

void DialogWindowSettings::OnFont()
{
    QFontDialog dialog(MakeFont(headFont), this);
    AdoptQtDialog(dialog);
    if (dialog.exec() == QDialog::Accepted)
        headFont = ToLogicalFont(dialog.selectedFont(), logicalDpiY());
}

DialogGapFillingSettings::DialogGapFillingSettings(bool modeFixed, QWidget* parent)
    : XDialog("Gapfilling settings", parent)
{
    Form mode = Body().Group("Mode");
    mode.Radios({}, multi, {{IdStandard, "Standard Gapfilling"}, {IdMulti, "Multi-Gapfilling"}}).SetEnabled(!modeFixed);
    mode.Label("Standard fills the active project from the chosen files. Multi searches a folder for the files of the "
               "devices of several open projects.");
    Form data = Body().Group("Data");
    data.Radios({}, replaceAll,
                {{IdOnlyGaps, "Fill only gaps, which are marked in ZELK with ----- (means no data)"},
                 {IdReplaceAll, "Replace all ZELK data by device data"}});
    data.Check(IdTimeStamps, "Fill up missing time stamps", fillTimeStamps);
}

DialogBarCode::DialogBarCode(BarcodeSettings& settings, QWidget* parent)
    : XDialog("Settings for barcode scanner", parent)
{
    const auto addCodes = [this](int id, const char* label, QString& codes) {
        const auto edit = Body().Edit(id, label, codes);
        edit.Check([edit] { return !edit->text().contains(QRegularExpression("[^0-9,; -]")); },
                   "Please enter the characters as numbers: 42 for *, 13 for Enter.");
    };
    addCodes(IdPrefixes, "Scan for following prefixes (comma separated):", settings.prefixCodes);
    addCodes(IdSuffixes, "Scan for following suffixes (comma separated):", settings.suffixCodes);
    const auto script = Body().Edit(IdScript, "Script file:", settings.script);
    Body().Beside(script).BrowseButton(IdBrowse, [script] {
        if (const QString path = SelectScriptFile(); !path.isEmpty())
            script->setText(path);
    });
    SetInitialSize(620);
}
