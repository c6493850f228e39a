#pragma once

#include "engine/settings/program/settings_lists.h"
#include "platform/library.h"

#include <QHash>

/// The libraries whose functions the user has declared in the settings, for the calls at the program's start and end.
/// One that is also the plug-in stays loaded for that. GUI thread.
class FunctionLibraries {
public:
    enum class Moment {
        Startup,
        Shutdown
    };

    /// Follows the settings. The first library or function that is missing is told to the user, and ends the pass.
    void LoadFunctionDLLs(const CustomDllSlots& declared);
    void RunStartupFunctions(const CustomDllSlots& declared, Moment moment) const;

private:
    struct Loaded {
        QString path;
        platform::Library library;
        QHash<QString, void*> addresses;
    };

    static bool Load(Loaded& loaded, const QString& path);
    static bool Resolve(Loaded& loaded, const CustomDllSlot& slot);

    std::array<Loaded, CustomDllSlotCount> m_loaded;
};
