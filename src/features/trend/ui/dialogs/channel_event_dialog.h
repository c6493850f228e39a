#pragma once

#include "engine/project/events/channel_event_edit.h"
#include "toolkit/dialogs/x_dialog.h"

#include <optional>

struct GraphState;

/// Adds events at a trend's cursors, and changes and removes events, inside an edit that the caller commits or drops.
class ChannelEventDialog : public XDialog {
public:
    static constexpr int IdAddAtCursor1 = 3188;
    static constexpr int IdAddAtCursor2 = 3190;
    static constexpr int IdEventList = 3202;
    static constexpr int IdResetFilter = 3975;
    static constexpr int IdSetFilter = 4370;
    static constexpr int IdFilter = 4369;
    static constexpr int IdText = 3193;
    static constexpr int IdRemove = 3186;
    static constexpr int IdRemoveAll = 3178;
    static constexpr int IdScans = 4207;
    /// These two end the dialog with their ids.
    static constexpr int IdSetCursor1 = 3241;
    static constexpr int IdSetCursor2 = 3243;

    ChannelEventDialog(ChannelEventEdit& edit, const GraphState& state, std::optional<ChannelEventRef> preselected);

    /// Of the line that is selected.
    ChannelEventRef Current() const;
    /// As last entered, in any window.
    static int ScansAroundCursor();

private:
    void AddNewEventButtons(const GraphState& state);
    void AddEventList(Form form);
    void AddProperties(Form form);
    void AddCursorButtons(bool cursor2Usable);
    void FillEventList(std::optional<ChannelEventRef> preselected = std::nullopt);
    void ShowCurrentEvent();
    void OnTextChanged();
    void OnColorChosen();
    /// Null unless the user is changing an event that may be changed.
    ChannelEventInfo* EditedEvent() const;

    ChannelEventEdit& m_edit;
    std::vector<ChannelEventRef> m_listed;
    QString m_filter;
    bool m_showing = false;
    Field<XComboBox> m_list;
    Field<QPlainTextEdit> m_text;
    Field<XColorButton> m_color;
    Field<XComboBox> m_placement;
    Field<XStatic> m_user;
};
