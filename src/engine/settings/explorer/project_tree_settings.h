#pragma once

// The groups of the project explorer and the place of each project in them (#pvtree.cfg). Plain values; any thread.

#include <QString>
#include <QUuid>

#include <vector>

enum class PVNodeKind : int {
    Root = 0,
    Group = 1,
    Project = 2
};

inline constexpr QUuid StandardRootId(0x3885864D, 0x5419, 0x42C7, 0xAB, 0x1F, 0x1F, 0x86, 0x7D, 0x43, 0x17, 0x96);
inline constexpr QUuid ServerRootId(0x47669A6F, 0xDB39, 0x42B4, 0x96, 0xDD, 0x49, 0x83, 0x85, 0xBC, 0x0F, 0x04);
inline constexpr QUuid BatchRootId(0x9FA13A2E, 0xFE6D, 0x4242, 0xA4, 0x06, 0xE0, 0xF7, 0x4A, 0x29, 0x5E, 0xEE);
/// Of no node: the root of the projects that a server's settings name.
inline constexpr QUuid ServerProjectsRootId(0x61F8AFB6, 0xC2B3, 0x47A2, 0xBF, 0xD8, 0xDC, 0xC5, 0x0F, 0xE1, 0x70, 0x10);

inline constexpr QChar TreePathSeparator = u'\t';

/// One saved node.
struct PVTreeItemInfo {
    QUuid id;
    QUuid parentId; ///< of projects only
    QUuid rootId;
    QString path; ///< the texts from the root down to the node itself
    PVNodeKind kind = PVNodeKind::Root;
    bool fromServer = false; ///< never saved

    bool operator==(const PVTreeItemInfo&) const = default;
};

struct ProjectTreeSettings {
    // Written, but not read back.
    QString standardCaption;
    QString serverCaption;
    QString batchCaption;
    QString databaseCaption;

    std::vector<PVTreeItemInfo> entries;

    /// Replaces the entries. A missing or foreign file leaves none.
    void Load(const QString& path, bool fromServer = false);
    /// The same from the bytes of a file, as a server sends them.
    void Parse(const QByteArray& content, bool fromServer);
    /// To `GetProjectTreeSettingsPath`, parents before their children.
    void Save() const;
};

QString GetProjectTreeSettingsPath();
