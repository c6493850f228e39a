#include "features/settings_sheet/ui/dll_dialogs.h"

#include "common/format.h"
#include "drivers/kit/ui/device_dialog.h"
#include "features/settings_sheet/setting_texts.h"
#include "toolkit/forms/form_table.h"

namespace {

enum : int {
    IdName = 2759,
    IdReturnType = 4058,
    IdParameterCount = 3219,
    IdFirstType = 2850,
    IdFunctions = 3797,
    IdNew = 3512,
    IdChange = 3661,
    IdDelete = 3279,
    IdFirstCall = 3932,
    IdFirstAtStartup = 4072,
    IdFirstAtShutdown = 4075,
    IdFirstParameter = 5000
};

constexpr int TypesPerRow = 5;
constexpr int ParametersPerRow = 10;
constexpr int ParameterCharacters = 8;

} // namespace

DialogDLLFunction::DialogDLLFunction(DLLFunctionInfo& function, QWidget* parent)
    : XDialog("Function definition", parent),
      m_count(std::min(static_cast<int>(function.parameterTypes.size()), MaxDllParameters))
{
    std::copy_n(function.parameterTypes.begin(), m_count, m_types.begin());
    Body().Edit(IdName, "Name:", function.name).Required();
    Body().Choice(IdReturnType, "Return type:", function.returnType, DllReturnTypeNames());
    const auto count = Body().Choice(IdParameterCount, "Parameters:", m_count, NumberTexts(0, MaxDllParameters));

    FormTable table(*this, Body());
    for (int index = 0; index < MaxDllParameters; ++index) {
        const auto type =
            table.Cell(index / TypesPerRow, index % TypesPerRow)
                .Choice(IdFirstType + index, Format("%d:", index + 1), m_types[index], DllParameterTypeNames())
                .VisibleIf([count, index] { return index < count->currentIndex(); });
        // The dialog keeps its size as the lists come and go.
        QSizePolicy policy = type.State().cell->sizePolicy();
        policy.setRetainSizeWhenHidden(true);
        type.State().cell->setSizePolicy(policy);
        type.State().label->setSizePolicy(policy);
    }
    AddExchange({}, [this, &function] { function.parameterTypes.assign(m_types.begin(), m_types.begin() + m_count); });
}

DialogDLLFunctionManager::DialogDLLFunctionManager(CustomDllSlot& library, QWidget* parent)
    : XDialog("DLL function management", parent, DialogButtons::Ok), m_functions(library.functions)
{
    OkButton()->setText("Close");
    Form row = Body().Row();
    m_list = row.List(IdFunctions, {});
    const auto hasSelection = [this] { return m_list->currentRow() >= 0; };
    Form buttons = row.Column();
    buttons.Button(IdNew, "New function", [this] { OnNew(); });
    buttons.Button(IdChange, "Change function", [this] { OnChange(); }).EnabledIf(hasSelection);
    buttons.Button(IdDelete, "Delete function", [this] { OnDelete(); }).EnabledIf(hasSelection);
    buttons.Stretch();
    FillList(0);
}

void DialogDLLFunctionManager::FillList(int selected)
{
    m_list->clear();
    for (const DLLFunctionInfo& function : m_functions)
        m_list->addItem(function.name);
    m_list->setCurrentRow(std::min(selected, m_list->count() - 1));
}

void DialogDLLFunctionManager::OnNew()
{
    DLLFunctionInfo function;
    function.name = "New function";
    if (DialogDLLFunction(function, this).DoModal() != IdOk)
        return;
    m_functions.push_back(function);
    FillList(m_list->count());
}

void DialogDLLFunctionManager::OnChange()
{
    const int row = m_list->currentRow();
    if (DialogDLLFunction(m_functions.at(row), this).DoModal() == IdOk)
        FillList(row);
}

void DialogDLLFunctionManager::OnDelete()
{
    const int row = m_list->currentRow();
    m_functions.erase(m_functions.begin() + row);
    FillList(row);
}

DialogDLLStartup::DialogDLLStartup(CustomDllSlot& library, QWidget* parent)
    : XDialog("Startup / shutdown functions", parent), m_library(library)
{
    for (int index = 0; index < CustomDllSlot::StartupEntryCount; ++index)
        AddCall(index);
}

void DialogDLLStartup::AddCall(int index)
{
    DllStartupEntry& call = m_library.startupEntries[index];
    QStringList names = {QString()};
    // The call finds its function without regard to case.
    QString declaredName;
    for (const DLLFunctionInfo& function : m_library.functions) {
        names.append(function.name);
        if (declaredName.isEmpty() && function.name.compare(call.functionName, Qt::CaseInsensitive) == 0)
            declaredName = function.name;
    }

    Form group = Body().Group(Format("Function %d:", index + 1));
    Form row = group.Row();
    const auto functions = row.ChoiceOfTexts(
        IdFirstCall + index, {},
        {[declaredName] { return declaredName; }, [&call](const QString& name) { call.functionName = name; }}, names);
    row.Check(IdFirstAtStartup + index, "Run at startup", call.runAtStartup);
    row.Check(IdFirstAtShutdown + index, "Run at shutdown", call.runAtShutdown);

    FormTable table(*this, group);
    for (int parameter = 0; parameter < MaxDllParameters; ++parameter) {
        const auto isUsed = [this, functions, parameter] {
            const int chosen = functions->currentIndex() - 1;
            return chosen >= 0 && parameter < std::ssize(m_library.functions[chosen].parameterTypes);
        };
        QString& stored = call.parameters[parameter];
        const auto shown = [isUsed, &stored] { return isUsed() ? stored : QString(); };
        const auto edit = table.Cell(parameter / ParametersPerRow, parameter % ParametersPerRow)
                              .Edit(IdFirstParameter + index * MaxDllParameters + parameter, {},
                                    {shown, [&stored](const QString& text) { stored = text; }})
                              .Width(ParameterCharacters)
                              .EnabledIf(isUsed);
        edit->setPlaceholderText(Format("%d:", parameter + 1));
        functions.OnChange([edit, shown] { edit->setText(shown()); });
    }
    // A function that is no longer declared counts as none.
    AddExchange({}, [functions, &call] { call.functionName = functions->currentText(); });
}
