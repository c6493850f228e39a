#pragma once

#include "engine/project/math/function_states.h"
#include "engine/settings/program/settings_lists.h"
#include "platform/library.h"

#include <QStringList>

#include <array>
#include <vector>

/// The functions of the user's libraries that formulas can call by DLL(library, "name", arguments ...).
class LibraryFunctions {
public:
    LibraryFunctions() = default;
    /// Loads the active libraries and looks up the declared functions that one of the formula texts names.
    LibraryFunctions(const CustomDllSlots& libraries, const QStringList& formulaTexts);

    /// Any thread: the calls take turns under `FormulaLock`. A crash inside the library cannot be caught.
    UpnValue CallLibraryFunction(FunctionArguments arguments) const;

private:
    struct Entry {
        DLLFunctionInfo declaration;
        void* address = nullptr;
    };

    const Entry* Find(int library, int nameIndex) const;

    std::array<platform::Library, CustomDllSlotCount> m_libraries;
    std::array<std::vector<Entry>, CustomDllSlotCount> m_entries; ///< by the index of the name among the texts
    std::vector<QByteArray> m_texts;
};
