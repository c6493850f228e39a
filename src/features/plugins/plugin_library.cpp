#include "features/plugins/plugin_library.h"

#include "common/connector.h"
#include "common/files/files.h"
#include "common/files/path_substitutions.h"
#include "common/files/paths.h"
#include "common/log/guarded.h"
#include "common/log/journal.h"
#include "common/log/log.h"
#include "common/system/program_folders.h"
#include "engine/hooks/program_control.h"

#include <QCoreApplication>

void PluginLibrary::CustomDllInit(const QString& path)
{
    WriteTrace("Starting CustomDllInit");
    if (!FileExists(path))
        return;
    if (!m_library.Load(ToNativePath(path))) {
        const QString failure = "Cannot load custom library " + path + ": " + m_library.ErrorText();
        WriteTraceText(failure);
        WriteJournal(failure);
        return;
    }
    const ProgramFolders folders = GetProgramFolders();
    if (void (*startup)(void*, void*, const char*) = nullptr; m_library.Resolve("Startup", startup)) {
        Guarded("Startup", [&] {
            startup(QCoreApplication::instance(), Connected<ProgramControl>().MainWindowHandle(),
                    PluginText(folders.program).Address());
        });
    }
    for (std::size_t index = 0; index < m_entries.size(); ++index)
        m_entries[index] = m_library.FindEntry(PluginEntryNames[index].data());
    Call("DLLStartupInfo", {WithTrailingSeparator(folders.work)}).Run();
}

void PluginLibrary::CleanUp()
{
    const auto cleanUp = reinterpret_cast<void (*)()>(m_entries[PluginEntry("Cleanup").index].load());
    for (std::atomic<void*>& entry : m_entries)
        entry = nullptr;
    if (cleanUp)
        Guarded("Cleanup", cleanUp);
}
