#pragma once

#include "engine/settings/users/rights.h"
#include "features/consumption/definitions.h"
#include "toolkit/forms/form_host.h"
#include "toolkit/frames/mdi_frame.h"
#include "toolkit/frames/view_settings.h"
#include "toolkit/frames/x_view.h"

class XListCtrl;

/// The list of a project's analyses or reports, with the buttons that run and edit them. GUI thread only.
class DefinitionListView : public XView {
public:
    enum Id {
        IdRun = 100,
        IdConfigure = 101,
        IdAdd = 102,
        IdCopy = 103,
        IdDelete = 104,
        IdClose = 105,
        IdCosts = 106,
        IdList = 2959,
    };

    void OnInitialUpdate() override;
    std::optional<ViewSettings> LayoutSettings() const override { return ViewSettings(); }
    /// In a frame of the size that the list asks for.
    static std::unique_ptr<MDIFrame> Framed(std::unique_ptr<DefinitionListView> view, Text title);

protected:
    enum class Change {
        Configure,
        Add,
        Copy
    };

    DefinitionListView(WindowKind kind, CProject& project, Right runRight, Text helpTopic, Icon icon);

    virtual QStringList Names() const = 0;
    virtual void Run(int row) = 0;
    /// Gives the row that was stored; nothing when cancelled. Without a selection the row is -1.
    virtual std::optional<int> Edit(Change change, int row) = 0;
    virtual void Remove(int row) = 0;

    /// For those who may configure.
    void AddConfigurationButton(int id, Text caption, std::function<void()> action);
    /// Tells the server of a remote view, or else the clients of this instance.
    void Announce(const std::function<RemoteAnswer(RemoteConsumption&)>& send);

    void OnUpdate(Flags<ProjectViewHint> hints) override;
    void OnDraw(QPainter& painter) override;

    const std::shared_ptr<CProject> m_project;

private:
    void AddButton(int id, Text caption, Icon icon, Condition enabled, std::function<void()> action);
    bool May(Right right) const;
    int SelectedRow() const;
    void FillList(int selectedRow);
    void OnEdit(Change change);
    void OnDelete();

    FormHost m_host{*this};
    XListCtrl* m_list;
    std::optional<Form> m_buttons;
    int m_icon = 0;
};

/// The "Resource analyzer".
class RAManagerView : public DefinitionListView {
public:
    explicit RAManagerView(CProject& project);

protected:
    QStringList Names() const override;
    void Run(int row) override;
    std::optional<int> Edit(Change change, int row) override;
    void Remove(int row) override;
};

/// The "Consumption report" list.
class RAReportManagerView : public DefinitionListView {
public:
    explicit RAReportManagerView(CProject& project);

protected:
    QStringList Names() const override;
    void Run(int row) override;
    std::optional<int> Edit(Change change, int row) override;
    void Remove(int row) override;

private:
    /// The row, or where the report of that name has got to while a dialog was open.
    std::optional<int> FindAgain(int row, const QString& name) const;
};
