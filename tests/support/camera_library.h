#pragma once

#include "platform/library.h"
#include "support/camera_stand_in.h"
#include "support/test_folder.h"

#include <QFile>

#include <stdexcept>

/// Puts a stand-in into the program's folder, which must be that of the test, and gives access to its cameras.
class CameraLibrary {
public:
    CameraLibrary(const char* fileName, const char* standIn)
    {
        QFile::link(StandInFolder() + "/lib" + standIn + ".so", TestPath(fileName));
        CameraStandIn* (*getCameras)() = nullptr;
        if (!m_library.Load(TestPath(fileName)) || !m_library.Resolve("TheCameraStandIn", getCameras))
            throw std::runtime_error("the stand-in is missing");
        m_cameras = getCameras();
        std::destroy_at(m_cameras);
        std::construct_at(m_cameras);
    }

    CameraStandIn* operator->() const { return m_cameras; }

private:
    platform::Library m_library;
    CameraStandIn* m_cameras = nullptr;
};
