#pragma once

#include "drivers/file_import/file_driver_settings.h"
#include "drivers/kit/ui/device_dialog.h"

class FDSearchListCtrl;
class FDSourceListCtrl;

/// The settings of a file-import device. While it is in use, only "Active" can be changed. GUI thread.
class DialogFileDRV : public DeviceDialog {
public:
    enum : int {
        IdActive = 2704,
        IdTrigger = 4133,
        IdSearchList = 4049,
        IdAddPath = 3512,
        IdRemovePaths = 3279,
        IdBinary = 3856,
        IdAscii = 3851,
        IdImportSettings = 3875,
        IdRemoveFile = 3186,
        IdMoveFile = 4292,
        IdMoveDirectory = 3055,
        IdBrowseMoveDirectory = 3966,
        IdSourceList = 2960,
        IdAddSource = 3190,
        IdRemoveSources = 3280,
    };

    explicit DialogFileDRV(int deviceIndex);

private:
    void AddSearchPaths(Form group);
    void AddFileType(Form group);
    void AddFileHandling(Form group);
    void AddSources(Form group);

    bool CheckInterface() override { return true; }
    void StoreSettings() override;

    FileDriverSettings m_settings;
    bool m_trigger;
    FDSearchListCtrl* m_searchList = nullptr;
    FDSourceListCtrl* m_sourceList = nullptr;
};
