#pragma once

#include "engine/project/model/project_kinds.h"

#include <QRect>

#include <any>
#include <functional>
#include <map>
#include <memory>
#include <optional>

class CProject;
class MDIFrame;

/// What an opener says about the window that it wants.
struct WindowRequest {
    WindowKind kind = WindowKind::None;
    std::shared_ptr<CProject> project{}; ///< Null for a program-wide window.
    std::optional<QRect> placement{};    ///< In the MDI area; empty leaves the place to the factory or the area.
    std::any parameters{};               ///< The kind's own settings record, when the opener has one.
};

/// Makes a frame with its view, whose kind and project it sets; null when the window cannot be opened.
using WindowFactory = std::function<std::unique_ptr<MDIFrame>(const WindowRequest&)>;

/// Opens windows by kind, so that commands, layouts and scripts need not know their classes. GUI thread only.
class WindowRegistry {
public:
    void Register(WindowKind kind, WindowFactory factory);
    /// The rule of a command that opens a window includes this.
    bool IsRegistered(WindowKind kind) const;

    /// Shows and activates a new window in the MDI area, which owns it. Null when the kind is not registered, its
    /// factory declines or there is no MDI area.
    MDIFrame* Open(const WindowRequest& request) const;

private:
    std::map<WindowKind, WindowFactory> m_factories;
};

WindowRegistry& TheWindowRegistry();
