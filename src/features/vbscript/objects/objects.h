#pragma once

#include "features/vbscript/values/value.h"

#include <QStringList>

#include <memory>
#include <optional>

namespace vbs {

/// "VBScript.RegExp", "Scripting.Dictionary" or "Scripting.FileSystemObject". Any other is error 429.
Value CreateObject(const QString& className);

Value MakeRegExp();
Value MakeDictionary();
Value MakeFileSystemObject();
/// Shows and changes `error`.
Value MakeErrObject(std::shared_ptr<Error> error);

/// A fixed collection with Count and Item. Item takes a position from 0, or with `names` one of those.
Value MakeCollection(const QString& typeName, std::vector<Value> items, std::optional<QStringList> names = {});

} // namespace vbs
