#pragma once

#include "features/vbscript/values/value.h"

#include "platform/file.h"

namespace vbs {

/// A TextStream on the file: in the code page, or with `unicode` in UTF-16.
Value OpenTextStream(const QString& path, platform::OpenMode mode, bool unicode);

/// Raises the script's error for the last failed file call, unless it `succeeded`.
void CheckFileCall(bool succeeded);

} // namespace vbs
