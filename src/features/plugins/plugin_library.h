#pragma once

#include "features/plugins/plugin_call.h"
#include "features/plugins/plugin_entries.h"
#include "platform/library.h"

#include <atomic>

/// The user's custom library. It is loaded and given up on the GUI thread, and called from any.
class PluginLibrary {
public:
    ~PluginLibrary() { CleanUp(); }

    /// Without a library that can be loaded, every entry stays absent.
    void CustomDllInit(const QString& path);
    /// The last call. The library stays in memory for as long as this object, since a thread may still be in it.
    void CleanUp();

    /// Ask first on the way of a scan, where the arguments are not to be made in vain.
    bool Has(PluginEntry entry) const { return m_entries[entry.index] != nullptr; }
    PluginCall Call(PluginEntry entry, std::initializer_list<PluginText> texts = {},
                    std::initializer_list<std::intptr_t> values = {}) const
    {
        return CallWithLists(entry, texts, values);
    }
    PluginCall CallWithLists(PluginEntry entry, std::span<const PluginText> texts,
                             std::span<const std::intptr_t> values) const
    {
        return {m_entries[entry.index], PluginEntryNames[entry.index].data(), texts, values};
    }

private:
    platform::Library m_library;
    std::array<std::atomic<void*>, PluginEntryNames.size()> m_entries{};
};
