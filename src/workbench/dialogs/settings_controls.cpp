#include "workbench/dialogs/settings_controls.h"

#include "toolkit/paint/qt_geometry.h"

UiTexts TimeUnitChoices()
{
    return {"S", "M", "H"};
}

UiTexts WeekdayChoices()
{
    return {"Monday", "Tuesday", "Wednesday", "Thursday", "Friday", "Saturday", "Sunday"};
}

Field<XEdit> AddPathField(Form form, int editId, int buttonId, const UiText& label, QString& path,
                          std::function<QString()> choose)
{
    const auto edit = form.Edit(editId, label, path);
    form.Beside(edit).BrowseButton(buttonId, [edit, choose = std::move(choose)] {
        if (const QString chosen = choose(); !chosen.isEmpty())
            edit->setText(chosen);
    });
    return edit;
}

XColorButton::CustomColours ToCustomColours(const UserColors& colors)
{
    XColorButton::CustomColours colours;
    std::ranges::transform(colors, colours.begin(), ToQColor);
    return colours;
}

UserColors ToUserColors(const XColorButton::CustomColours& colours)
{
    UserColors colors{};
    std::ranges::transform(colours, colors.begin(), ToColor);
    return colors;
}
