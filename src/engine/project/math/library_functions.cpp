#include "engine/project/math/library_functions.h"

#include "common/files/path_substitutions.h"
#include "common/formula/upn_tokens.h"
#include "common/log/repeated_failures.h"
#include "common/numbers/numeric.h"
#include "engine/project/math/formula_values.h"
#include "platform/code_page.h"
#include "platform/foreign_call.h"

#include <algorithm>
#include <bit>
#include <cmath>

namespace {

constexpr std::size_t NamingArguments = 2; ///< library and function
constexpr double LargestResult = 1e30;

/// The arguments of one call, in the form in which the function declares them.
class CallFrame {
public:
    /// False when a text is wanted and the value names none.
    bool Add(DllParameterType type, double value, std::span<const QByteArray> texts)
    {
        const std::size_t place = m_count++;
        const int integer = TruncateToInt(value);
        m_references[place] = value;
        if (type == DllParameterType::Double)
            m_arguments[place] = static_cast<void*>(&m_references[place]);
        else if (type == DllParameterType::Float)
            m_arguments[place] = static_cast<float>(value);
        else if (type != DllParameterType::String)
            m_arguments[place] = std::int32_t{integer};
        else if (integer >= 0 && integer < std::ssize(texts))
            m_arguments[place] = static_cast<void*>(const_cast<char*>(texts[integer].constData()));
        else
            return false;
        return true;
    }

    UpnValue Call(void* function, DllReturnType returnType) const
    {
        const platform::CallResult kind = returnType == DllReturnType::Double  ? platform::CallResult::Double
                                          : returnType == DllReturnType::Float ? platform::CallResult::Float
                                                                               : platform::CallResult::Integer;
        std::scoped_lock lock(FormulaLock());
        const auto bits = platform::CallWithArguments(function, std::span(m_arguments).first(m_count), kind);
        return bits ? Decode(*bits, returnType) : FaultyValue;
    }

private:
    static UpnValue Decode(std::int64_t bits, DllReturnType type)
    {
        double result = 0;
        if (type == DllReturnType::Double)
            result = std::bit_cast<double>(bits);
        else if (type == DllReturnType::Float)
            result = std::bit_cast<float>(static_cast<std::uint32_t>(bits));
        else if (type == DllReturnType::Long)
            result = static_cast<std::int32_t>(bits);
        return std::isfinite(result) && result < LargestResult ? ValidValue(result) : FaultyValue;
    }

    std::array<platform::CallArgument, MaxUpnArguments> m_arguments;
    std::array<double, MaxUpnArguments> m_references{};
    std::size_t m_count = 0;
};

} // namespace

LibraryFunctions::LibraryFunctions(const CustomDllSlots& libraries, const QStringList& formulaTexts)
{
    for (const QString& text : formulaTexts)
        m_texts.push_back(ToCodePage(text).replace(UpnChar::QuotedSemicolon, UpnChar::OperandEnd));

    for (int library = 0; library < CustomDllSlotCount; ++library) {
        const CustomDllSlot& slot = libraries[library];
        if (!slot.active || !m_libraries[library].Load(ApplyPathSubstitutions(slot.path)))
            continue;
        for (const QString& name : formulaTexts) {
            Entry& entry = m_entries[library].emplace_back();
            const auto declared = std::ranges::find(slot.functions, name, &DLLFunctionInfo::name);
            if (declared != slot.functions.end())
                entry = {*declared, m_libraries[library].FindEntry(ToCodePage(name).constData())};
        }
    }
}

const LibraryFunctions::Entry* LibraryFunctions::Find(int library, int nameIndex) const
{
    if (library < 1 || library > CustomDllSlotCount)
        return nullptr;
    const std::vector<Entry>& entries = m_entries[library - 1];
    return nameIndex >= 0 && nameIndex < std::ssize(entries) && entries[nameIndex].address ? &entries[nameIndex]
                                                                                           : nullptr;
}

UpnValue LibraryFunctions::CallLibraryFunction(FunctionArguments arguments) const
{
    if (arguments.size() < NamingArguments)
        return FaultyValue;
    const Entry* entry = Find(TruncateToInt(arguments[0].value), TruncateToInt(arguments[1].value));
    const FunctionArguments values = arguments.subspan(NamingArguments);
    if (!entry || entry->declaration.parameterTypes.size() != values.size())
        return FaultyValue;

    CallFrame frame;
    for (std::size_t index = 0; index < values.size(); ++index) {
        if (!frame.Add(entry->declaration.parameterTypes[index], values[index].value, m_texts))
            return FaultyValue;
    }
    try {
        return frame.Call(entry->address, entry->declaration.returnType);
    } catch (...) {
        LogRepeatedException(("DLL function failed: " + entry->declaration.name).toUtf8().constData());
        return FaultyValue;
    }
}
