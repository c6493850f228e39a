#pragma once

#include "common/files/paths.h"
#include "common/log/log.h"
#include "common/system/program_folders.h"
#include "platform/library.h"

#include <mutex>

/// What a library in the program's folder offers for the instruments of one maker: a struct of functions that begins
/// with the `interfaceVersion` of its header. It is looked for anew until it is there, since the user may install it
/// meanwhile. Any thread.
template <class Functions>
class FunctionTable {
public:
    /// `entry` names the function that returns the struct.
    FunctionTable(QString fileName, const char* entry, int version)
        : m_fileName(std::move(fileName)), m_entry(entry), m_version(version)
    {
    }

    /// Null while it is missing. An empty folder stands for the program's.
    const Functions* Load(QString folder = {})
    {
        const std::scoped_lock lock(m_mutex);
        if (m_functions)
            return m_functions;
        if (folder.isEmpty())
            folder = GetProgramFolders().program;
        const Functions* (*getFunctions)() = nullptr;
        if (folder.isEmpty() || !m_library.Load(JoinPath(folder, m_fileName)))
            return nullptr;
        const Functions* functions = m_library.Resolve(m_entry, getFunctions) ? getFunctions() : nullptr;
        if (functions && functions->interfaceVersion == m_version)
            m_functions = functions;
        else
            WriteLogLine(m_fileName + " does not fit this program");
        return m_functions;
    }
    const Functions* Loaded()
    {
        const std::scoped_lock lock(m_mutex);
        return m_functions;
    }

private:
    std::mutex m_mutex;
    const QString m_fileName;
    const char* const m_entry;
    const int m_version;
    platform::Library m_library;
    const Functions* m_functions = nullptr;
};
