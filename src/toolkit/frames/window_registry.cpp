#include "toolkit/frames/window_registry.h"

#include "toolkit/frames/mdi_client.h"
#include "toolkit/frames/mdi_frame.h"

void WindowRegistry::Register(WindowKind kind, WindowFactory factory)
{
    m_factories[kind] = std::move(factory);
}

bool WindowRegistry::IsRegistered(WindowKind kind) const
{
    return m_factories.contains(kind);
}

MDIFrame* WindowRegistry::Open(const WindowRequest& request) const
{
    if (!IsRegistered(request.kind) || !TheMDIClient())
        return nullptr;
    std::unique_ptr<MDIFrame> frame = m_factories.at(request.kind)(request);
    return frame ? TheMDIClient()->AddFrame(std::move(frame), request.placement) : nullptr;
}

WindowRegistry& TheWindowRegistry()
{
    static WindowRegistry registry;
    return registry;
}
