#pragma once

#include "toolkit/dialogs/x_dialog.h"

#include <vector>

class XListCtrl;

/// The queued downloads from device memory, of this program or of its service.
class DialogDownloadList : public XDialog {
public:
    static constexpr int IdList = 4049;
    static constexpr int IdCancelDownloads = 2668;

    explicit DialogDownloadList(QWidget* parent = nullptr);

private:
    struct DownloadEntry {
        int deviceIndex;
        int id;
    };

    void FillList();
    void OnCancelDownloads();

    XListCtrl* m_list;
    std::vector<DownloadEntry> m_entries; ///< by row
};

void ShowDownloadList();
