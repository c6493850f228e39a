#pragma once

#include "features/project_editor/channel_search.h"
#include "toolkit/frames/x_view.h"

#include <functional>

class ChannelGrid;
class QHBoxLayout;
class XButton;
class XComboBox;
class XEdit;

/// The configuration of one project: the scan settings, the channel grid and the buttons below it. GUI thread.
class ConfigView : public XView {
public:
    static constexpr int IdSampleRate = 1;
    static constexpr int IdTimeUnit = 2;
    static constexpr int IdSave = 6;
    static constexpr int IdDiscard = 7;
    static constexpr int IdAddOne = 8;
    static constexpr int IdAddSeveral = 9;
    static constexpr int IdDelete = 10;
    static constexpr int IdScript = 13;
    static constexpr int IdTrigger = 14;
    static constexpr int IdSaveMode = 15;
    static constexpr int IdFirstCustom = 80;

    explicit ConfigView(std::shared_ptr<ConfigSession> session);
    ~ConfigView() override;

    ConfigSession& Session() const { return *m_session; }
    ChannelGrid& Grid() const { return *m_grid; }

    /// How commands and scripts change the configuration: stores what is being typed, runs the change and shows the
    /// result. False when the window was closed meanwhile.
    bool Edit(const std::function<void(ConfigSession&)>& change);

    /// Whether the window may close. It asks about unsaved changes unless the program closes it.
    bool OnCloseQuery(bool byProgram);

protected:
    void keyPressEvent(QKeyEvent* event) override;
    void OnDraw(QPainter& painter) override;
    void OnUpdate(Flags<ProjectViewHint> hints) override;

private:
    QHBoxLayout* MakeTopBand();
    QHBoxLayout* MakeButtonBand();
    XButton* AddButton(QHBoxLayout& band, int id, const QString& caption, std::function<void()> onClick);
    void UpdateButtons();
    void UpdateScanChoices();
    void ConnectGrid();
    void HandleCommands();

    void OnSave();
    void OnCustomButton(int button);
    void OnSearch();
    void OnSearchAgain();

    std::shared_ptr<ConfigSession> m_session;
    ChannelGrid* m_grid;
    XEdit* m_sampleRate = nullptr;
    XComboBox* m_timeUnit = nullptr;
    ChannelSearch m_search;
    bool m_saving = false;
};
