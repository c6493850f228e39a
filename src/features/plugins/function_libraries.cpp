#include "features/plugins/function_libraries.h"

#include "common/files/files.h"
#include "common/files/path_substitutions.h"
#include "common/format.h"
#include "common/log/guarded.h"
#include "common/log/service_message.h"
#include "common/numbers/number_scanner.h"
#include "features/plugins/texts.h"
#include "platform/foreign_call.h"

namespace {

platform::CallArgument MakeArgument(DllParameterType type, QByteArray& text)
{
    switch (type) {
    case DllParameterType::Double:
        return LeadingDouble(text);
    case DllParameterType::Float:
        return static_cast<float>(LeadingDouble(text));
    case DllParameterType::String:
        return static_cast<void*>(text.data());
    default:
        return std::int32_t{LeadingInt(text)};
    }
}

void CallFunction(void* address, const DLLFunctionInfo& function, const DllStartupEntry& entry)
{
    std::array<QByteArray, MaxDllParameters> texts;
    std::vector<platform::CallArgument> arguments;
    for (std::size_t index = 0; index < std::min(function.parameterTypes.size(), texts.size()); ++index) {
        texts[index] = entry.parameters[index].toUtf8();
        arguments.push_back(MakeArgument(function.parameterTypes[index], texts[index]));
    }
    const auto result =
        function.returnType == DllReturnType::Double ? platform::CallResult::Double : platform::CallResult::Integer;
    Guarded(("DLL function failed: " + function.name).toUtf8().constData(),
            [&] { platform::CallWithArguments(address, arguments, result); });
}

} // namespace

void FunctionLibraries::LoadFunctionDLLs(const CustomDllSlots& declared)
{
    for (int slot = 0; slot < CustomDllSlotCount; ++slot) {
        if (!declared[slot].active || ApplyPathSubstitutions(declared[slot].path) != m_loaded[slot].path)
            m_loaded[slot] = {};
    }
    for (int slot = 0; slot < CustomDllSlotCount; ++slot) {
        if (declared[slot].active && !Load(m_loaded[slot], ApplyPathSubstitutions(declared[slot].path)))
            return;
    }
    for (int slot = 0; slot < CustomDllSlotCount; ++slot) {
        if (declared[slot].active && !Resolve(m_loaded[slot], declared[slot]))
            return;
    }
}

bool FunctionLibraries::Load(Loaded& loaded, const QString& path)
{
    loaded.path = path;
    if (loaded.library.IsLoaded() || (FileExists(path) && loaded.library.Load(ToNativePath(path))))
        return true;
    ServiceMessageText(Format("%s\n%s", text::DllCannotBeLoaded, path));
    return false;
}

bool FunctionLibraries::Resolve(Loaded& loaded, const CustomDllSlot& slot)
{
    for (const DLLFunctionInfo& function : slot.functions) {
        void* address = loaded.library.FindEntry(function.name.toUtf8().constData());
        if (!address) {
            ServiceMessageText(Format("%s\n%s\n%s", text::DllFunctionNotFound, loaded.path, function.name));
            return false;
        }
        loaded.addresses[function.name] = address;
    }
    return true;
}

void FunctionLibraries::RunStartupFunctions(const CustomDllSlots& declared, Moment moment) const
{
    for (int slot = 0; slot < CustomDllSlotCount; ++slot) {
        const std::vector<DLLFunctionInfo>& functions = declared[slot].functions;
        for (const DllStartupEntry& entry : declared[slot].startupEntries) {
            const auto function = std::ranges::find_if(functions, [&](const DLLFunctionInfo& candidate) {
                return candidate.name.compare(entry.functionName, Qt::CaseInsensitive) == 0;
            });
            const bool due = moment == Moment::Startup ? entry.runAtStartup : entry.runAtShutdown;
            if (!declared[slot].active || !due || function == functions.end())
                continue;
            if (void* address = m_loaded[slot].addresses.value(function->name))
                CallFunction(address, *function, entry);
        }
    }
}
