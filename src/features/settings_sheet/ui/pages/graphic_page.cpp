#include "features/settings_sheet/ui/pages/pages.h"

#include "engine/project/model/channels/default_colors.h"
#include "engine/settings/program/settings.h"
#include "features/settings_sheet/paint/trend_preview.h"
#include "features/settings_sheet/ui/config_sheet.h"
#include "features/settings_sheet/ui/page_controls.h"
#include "features/settings_sheet/ui/texts.h"
#include "toolkit/paint/qt_geometry.h"

#include <QPainter>

namespace {

enum : int {
    IdBackground = 3047,
    IdAxis = 3049,
    IdGrid = 3051,
    IdLineWidth = 3053,
    IdCursor1 = 3241,
    IdCursor2 = 3243,
    IdFastDisplay = 4296,
    IdAccuracy = 4227,
    IdAxisDescription = 4186,
    IdValueFont = 4228,
    IdAxisFont = 4229,
    IdEventTexts = 3202,
    IdAlarmRanges = 3281,
    IdValueAtMarker = 4152,
    IdInfoDevice = 3214,
    IdInfoNumber = 3219,
    IdInfoName = 2759,
    IdInfoTag = 3638,
    IdInfoComment = 2720,
    IdInfoValue = 4211
};

constexpr int WhitePercent = 100;
constexpr int PercentPage = 10;
constexpr int WidestLine = 3;
constexpr int SmallestFont = 10;
constexpr int LargestFont = 40;
constexpr QSize PreviewSize{330, 100};

class Preview : public QWidget {
public:
    explicit Preview(std::function<DisplaySettings()> look) : m_look(std::move(look)) { setFixedSize(PreviewSize); }

protected:
    void paintEvent(QPaintEvent*) override
    {
        QPainter painter(this);
        PaintTrendPreview(painter, size(), m_look());
    }

private:
    std::function<DisplaySettings()> m_look;
};

auto AuditedPart(const DisplaySettings& display)
{
    return std::tie(display.backgroundPercent, display.axisPercent, display.gridPercent, display.lineWidth,
                    display.fastDisplayAccuracy);
}

class ConfigGraphicPage : public ConfigPage {
public:
    explicit ConfigGraphicPage(ConfigSheetOutcome& sheetOutcome)
        : ConfigPage("Graphic", sheetOutcome, text::TopicGraphicSettings.id)
    {
        Form lines = Body().Group("Lines and colors:");
        AddColours(lines.Row());
        AddFastDisplay(lines);
        Form middle = Body().Row();
        AddAxes(middle.Group("Axes settings:"));
        AddOptions(middle.Group("Display options:"));
        AddCurveInfo(Body().Group("Channel curve info at mouse cursor:").Row());
        Body().Stretch();
    }

private:
    void AddColours(Form row)
    {
        DisplaySettings& display = config.display;
        Form form = row.Column();
        m_background = AddLevel(form, IdBackground, "Background color:", display.backgroundPercent);
        m_axis = AddLevel(form, IdAxis, "X-axis color:", display.axisPercent);
        m_grid = AddLevel(form, IdGrid, "Grid color:", display.gridPercent);
        m_lineWidth =
            form.ChoiceOfValues(IdLineWidth, "Channel line width:", display.lineWidth, NumberItems(1, WidestLine))
                .OnChange([this] { m_preview->update(); });
        AddCursor(form, IdCursor1, "Cursor 1:", &DisplaySettings::cursorColor1);
        AddCursor(form, IdCursor2, "Cursor 2:", &DisplaySettings::cursorColor2);
        m_preview = row.Add(NoId, new Preview([this] { return ChosenLook(); }));
    }

    Field<XSliderCtrl> AddLevel(Form form, int id, const UiText& label, int& percent)
    {
        const auto slider = form.Slider(id, label, percent, 0, WhitePercent).OnChange([this] { m_preview->update(); });
        slider->setPageStep(PercentPage);
        return slider;
    }

    /// The colour is in effect as soon as it is chosen.
    void AddCursor(Form form, int id, const UiText& label, Color DisplaySettings::*colour)
    {
        const auto button = form.Colour(id, label, config.display.*colour);
        button.OnChange([this, button, colour] {
            ChangeSettings([&](BaseConfigInfo& settings) { settings.display.*colour = ToColor(button->Colour()); });
            m_preview->update();
        });
    }

    DisplaySettings ChosenLook() const
    {
        DisplaySettings look = Settings()->display;
        look.backgroundPercent = m_background->value();
        look.axisPercent = m_axis->value();
        look.gridPercent = m_grid->value();
        look.lineWidth = m_lineWidth->currentIndex() + 1;
        return look;
    }

    void AddFastDisplay(Form form)
    {
        form.Check(IdFastDisplay, "Turn on fast display, when opening trend window", config.display.fastDisplay);
        form.Row("Fast display mode:")
            .Slider(IdAccuracy, "Faster", config.display.fastDisplayAccuracy, 0,
                    DisplaySettings::MaxFastDisplayAccuracy)
            .Unit("More accurate")
            ->setPageStep(1);
    }

    void AddAxes(Form form)
    {
        const std::vector<ChoiceItem> sizes = NumberItems(SmallestFont, LargestFont);
        form.Choice(IdAxisDescription, "Default y-axis description:", config.display.yAxisDescription,
                    {"Comment", "Tag"});
        form.ChoiceOfValues(IdValueFont, "Y-values and time font size:", config.display.valueFontSize, sizes);
        form.ChoiceOfValues(IdAxisFont, "Y-axis description font size:", config.display.axisFontSize, sizes);
    }

    void AddOptions(Form form)
    {
        form.Check(IdEventTexts, "Show event texts", config.display.showEventTexts);
        form.Check(IdAlarmRanges, "Show alarm ranges", config.display.showAlarmRanges);
        form.Check(IdValueAtMarker, "Show data value at marker", config.display.showValueAtMarkers);
    }

    void AddCurveInfo(Form form)
    {
        Flags<CurveInfo>& info = config.display.curveInfo;
        form.Check(IdInfoDevice, "Device", FlagBit(info, CurveInfo::Device));
        form.Check(IdInfoNumber, "Channel number", FlagBit(info, CurveInfo::ChannelNumber));
        form.Check(IdInfoName, "Name", FlagBit(info, CurveInfo::Name));
        form.Check(IdInfoTag, "Tag", FlagBit(info, CurveInfo::Tag));
        form.Check(IdInfoComment, "Comment", FlagBit(info, CurveInfo::Comment));
        form.Check(IdInfoValue, "Value", FlagBit(info, CurveInfo::Value));
    }

    void OnPublish() override { BuildDefaultColorList(config.display.backgroundPercent); }

    void OnCommit() override
    {
        if (AuditedPart(config.display) != AuditedPart(before.display))
            Audit("(Graphic) Settings changed");
    }

    Field<XSliderCtrl> m_background;
    Field<XSliderCtrl> m_axis;
    Field<XSliderCtrl> m_grid;
    Field<XComboBox> m_lineWidth;
    QWidget* m_preview = nullptr;
};

} // namespace

void AddGraphicPage(ConfigSheet& sheet)
{
    sheet.MakePage<ConfigGraphicPage>(sheet.outcome);
}
