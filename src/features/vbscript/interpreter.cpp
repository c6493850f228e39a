#include "features/vbscript/interpreter.h"

#include "features/vbscript/language/runtime.h"
#include "features/vbscript/values/locale.h"

namespace vbs {

void Interpreter::AddNamedItem(const QString& name, Value object, bool globalMembers)
{
    m_items.push_back({name, std::move(object), globalMembers});
}

std::optional<Error> Interpreter::Run(const QString& text)
{
    const LocaleScope locale;
    return Runtime(m_items, m_control).Run(text);
}

} // namespace vbs
