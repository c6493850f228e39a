#pragma once

#include "engine/project/model/settings/display_settings.h"
#include "features/window_layouts/project_window_manager.h"
#include "toolkit/dialogs/x_dialog.h"

/// Asks for the name of a new window layout.
class DialogAddPWMLayout : public XDialog {
public:
    static constexpr int IdName = 2759;
    static constexpr int IdStartLayout = 2770;

    DialogAddPWMLayout(const QStringList& existingNames, bool offerStartLayout);

    QString name;
    bool useAtStart = false;
};

/// What each layout of a list closes and, for a project's list, the start layout. Its fields count only after OK.
class DialogPWMSettings : public XDialog {
public:
    static constexpr int IdStartGroup = 3984;
    static constexpr int IdUseStartLayout = 3601;
    static constexpr int IdStartLayout = 3599;
    static constexpr int IdLayout = 3600;
    static constexpr int IdCloseAll = 4225;
    static constexpr int IdCloseProject = 4239;
    static constexpr int IdKeepAll = 4240;

    /// Without a start layout the list is that of the common layouts.
    DialogPWMSettings(ProjectWindowManager list, std::optional<StartLayout> start, const QStringList& commonNames);

    ProjectWindowManager edited;
    std::optional<StartLayout> startLayout;

protected:
    void OnInitDialog() override;
    bool OnValidate() override;

private:
    void AddStartLayout(const QStringList& commonNames);
    void ShowClosing();

    QStringList m_references;
    int m_startIndex = -1;
    int m_layoutIndex = 0;
    int m_closing = 0;
    Field<XComboBox> m_layout;
    Field<RadioGroup> m_radios;
};

/// A layout in one of several lists.
struct LayoutChoice {
    int list = 0;
    int index = 0;
};

/// Offers the lists one after the other, each sorted and with an icon of its own. Nothing when cancelled.
std::optional<LayoutChoice> SelectWindowLayout(const std::vector<QStringList>& lists, const UiText& title);
