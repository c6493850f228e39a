#pragma once

#include "features/remote/client/client_requests.h"
#include "toolkit/dialogs/x_dialog.h"

class DialogListCtrl;

/// Picks a project file on a server, to be opened there or to be made.
class DialogFileRequester : public XDialog {
public:
    static constexpr int IdEnterDirectory = 2957;
    static constexpr int IdFileName = 3895;
    static constexpr int IdList = 4049;

    enum class Purpose {
        Open,
        Save
    };

    DialogFileRequester(ZClient& client, int connection, Purpose purpose, bool mayEnterDirectory,
                        QWidget* parent = nullptr);

    /// As the server sees it: below its projects folder, unless the user has typed a folder.
    QString resultPath;

protected:
    void OnInitDialog() override;
    bool OnValidate() override;

private:
    /// The present folder stays when that one cannot be listed.
    bool ShowFolder(const QString& folder, const QString& parent, bool absolute);
    void FillList();
    void OnItemClick(int row);
    void OnItemDoubleClick(int row);
    void OnEnterDirectory();
    QString PathOf(const QString& name) const;

    ZClient& m_client;
    const int m_connection;
    const Purpose m_purpose;
    QString m_folder;
    QString m_parent;
    bool m_absolute = false;
    std::vector<ServerFolderEntry> m_rows;
    Field<DialogListCtrl> m_list;
    Field<XEdit> m_name;
    int m_folderImage = 0;
    int m_fileImage = 0;
};
