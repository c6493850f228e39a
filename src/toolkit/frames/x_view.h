#pragma once

#include "common/flags.h"
#include "engine/project/model/project_kinds.h"
#include "toolkit/menus/command_set.h"

#include <QWidget>

#include <memory>
#include <vector>

class CProject;
class MDIFrame;
struct ViewSettings;

/// Base of every view in the MDI area and in the docking bars. GUI thread only.
class XView : public QWidget {
public:
    explicit XView(WindowKind kind = WindowKind::None, QWidget* parent = nullptr);
    ~XView() override;

    /// The running number of the view, from 1; never reused.
    int ViewNumber() const { return m_viewNumber; }

    /// The project shown; null for a program-wide window. The view does not keep it alive.
    std::shared_ptr<CProject> Project() const { return m_project.lock(); }
    void SetProject(const std::shared_ptr<CProject>& project) { m_project = project; }

    /// Null in a docking bar and before the view is given to a frame.
    MDIFrame* ParentFrame() const;

    /// The handlers, rules and "Options" menu that apply while this view is active.
    CommandSet& Commands() { return m_commands; }

    /// Called once by the frame or bar that takes the view. Overrides call the base first.
    virtual void OnInitialUpdate() {}
    /// Called by the frame. Overrides call the base.
    virtual void OnActivateView(bool activate);
    /// Tells the view what changed in its project.
    void CallUpdate(Flags<ProjectViewHint> hints) { OnUpdate(hints); }

    /// For window layouts. By default they leave the view out.
    virtual std::optional<ViewSettings> LayoutSettings() const;

    WindowKind viewKind;

protected:
    /// Repaints by default.
    virtual void OnUpdate(Flags<ProjectViewHint> hints);
    virtual void OnDraw(QPainter& /*painter*/) {}

    void paintEvent(QPaintEvent* event) override;

private:
    void Deactivate();

    int m_viewNumber;
    std::weak_ptr<CProject> m_project;
    CommandSet m_commands;
};

/// The view that was activated last; null once it is deactivated.
XView* ActiveXView();

/// Every view that exists, oldest first.
std::vector<XView*> AllViews();
/// The views of a project (null: the program-wide ones), oldest first; with a kind, only those of that kind.
std::vector<XView*> FindViews(const CProject* project, std::optional<WindowKind> kind = {});
