#pragma once

#include "engine/project/model/settings/project_settings.h"
#include "toolkit/forms/form.h"

// What the settings dialogs of a project share.

/// In the order of `TimeUnit`.
UiTexts TimeUnitChoices();
/// From Monday on.
UiTexts WeekdayChoices();

/// An edit for a path with a "..." button. `choose` gives an empty text when the user cancels.
Field<XEdit> AddPathField(Form form, int editId, int buttonId, const UiText& label, QString& path,
                          std::function<QString()> choose);

using UserColors = std::array<Color, UserColorCount>;
XColorButton::CustomColours ToCustomColours(const UserColors& colors);
UserColors ToUserColors(const XColorButton::CustomColours& colours);
