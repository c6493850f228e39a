#pragma once

#include "features/web/gui_calls.h"
#include "features/web/pages/image_names.h"
#include "features/web/web_projects.h"

/// The picture as PNG data; an empty frame for what is not there or not for this user. Nothing when the fields leave
/// nothing to show. On the thread of the request.
std::optional<QByteArray> PaintPageImage(const PageImage& image, const WebUser& user, GuiCalls& gui);
