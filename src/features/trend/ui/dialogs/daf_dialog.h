#pragma once

#include "engine/project/model/settings/daf_info.h"
#include "toolkit/dialogs/x_dialog.h"

#include <functional>

class CProject;

/// The tolerances of a dynamic alarm file, zone by zone and channel by channel. OK saves the file. It only shows them
/// while the running measurement checks against that file.
class DAFDialog : public XDialog {
public:
    static constexpr int IdZone = 2789;
    static constexpr int IdChannel = 2786;
    static constexpr int IdCheckOn = 3594;
    static constexpr int IdHighOffset = 3593;
    static constexpr int IdLowOffset = 3592;
    static constexpr int IdRemoveZone = 3186;

    /// `offeredChannels` are numbers; empty offers all. `onZonesChanged` lets a window follow while the dialog is open.
    DAFDialog(CProject& project, int dafIndex, int zone, std::vector<int> offeredChannels,
              std::function<void()> onZonesChanged);

protected:
    void OnOK() override;
    void OnCancel() override;

private:
    DAFChannelInfo* ShownValues();
    void FillTimeSections();
    void ShowValues();
    void StoreValues();
    void OnSelectionChanged();
    void RemoveCurrentZone();
    bool PutIntoProject(const std::vector<DAFZoneInfo>& zones);

    CProject& m_project;
    const int m_dafIndex;
    const std::vector<int> m_channelIds;
    const bool m_readOnly;
    std::vector<int> m_offeredChannels;
    std::function<void()> m_onZonesChanged;
    std::vector<DAFZoneInfo> m_zones;
    const std::vector<DAFZoneInfo> m_zonesBackup;
    int m_currentZone;
    int m_currentChannel = 0; ///< position
    Field<XComboBox> m_zoneList;
    Field<XComboBox> m_channelList;
    Field<QCheckBox> m_checkOn;
    Field<XEdit> m_high;
    Field<XEdit> m_low;
};
