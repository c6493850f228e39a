#pragma once

#include "common/system/program_folders.h"
#include "platform/library.h"
#include "support/opc_da_plant.h"
#include "support/test_folder.h"

#include <QFile>

/// Makes the test's folder that of the program and puts the stand-in library for OPC DA there:
///
///     OpcDaServer server;
///     server->items["Tank.Level"] = {ZELK_OPC_REAL, 1.5};
class OpcDaServer {
public:
    OpcDaServer()
    {
        ProgramFolders folders = GetProgramFolders();
        folders.program = TestFolder() + '/';
        SetProgramFolders(folders);
        const QString path = TestPath("OPCDA.so");
        QFile::copy(StandInFolder() + "/libopc_da.so", path);
        if (!m_library.Load(path))
            throw std::runtime_error(m_library.ErrorText().toStdString());
        m_plant = static_cast<OpcPlant*>(m_library.FindEntry("thePlant"));
    }

    OpcPlant* operator->() const { return m_plant; }

    /// Runs the function under the plant's lock.
    template <class Function>
    auto Locked(Function function) const
    {
        const std::scoped_lock lock(m_plant->mutex);
        return function(*m_plant);
    }

private:
    platform::Library m_library;
    OpcPlant* m_plant = nullptr;
};
