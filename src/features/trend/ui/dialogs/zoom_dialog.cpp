#include "features/trend/ui/dialogs/zoom_dialog.h"

ZoomDialog::ZoomDialog() : XDialog("Zoom select", nullptr, DialogButtons::None)
{
    Form directions = Body().Row();
    const auto add = [&](int id, const char* caption, bool x, bool y) {
        return directions.Button(id, caption, [this, x, y] {
            m_choice.x = x;
            m_choice.y = y;
            OnOK();
        });
    };
    add(IdX, "X", true, false)->setDefault(true);
    add(IdY, "Y", false, true);
    add(IdXY, "XY", true, true);
    Body().Radios({}, m_choice.exact, {{IdAutomatic, "Automatic y-axis scaling"}, {IdExact, "Exact y-axis scaling"}});
    AddButton(
        IdCancel, "Cancel", [this] { OnCancel(); }, ButtonPlace::Main);
}

ZoomChoice ZoomDialog::Ask()
{
    return DoModal() == IdOk ? m_choice : ZoomChoice();
}
