#pragma once

#include <QAbstractListModel>

#include <vector>

class CProject;
struct SoloViewSettings;

/// What the selector of a solo window offers. Each text is made when it is shown, since those of thousands of channels
/// take long. GUI thread only.
class SoloChannels : public QAbstractListModel {
public:
    /// Both outlast it.
    SoloChannels(CProject& project, const SoloViewSettings& settings);

    /// After a change of the channels or their order.
    void Update();
    /// -1 for none.
    int RowOf(int position) const;

    int rowCount(const QModelIndex& parent = {}) const override;
    /// Under `Qt::UserRole`, the channel's position.
    QVariant data(const QModelIndex& index, int role) const override;

private:
    CProject& m_project;
    const SoloViewSettings& m_settings;
    std::vector<int> m_positions;
};
