#include "platform/library.h"

#include "platform/native_names.h"

#include <QFile>

#include <dlfcn.h>

namespace platform {

bool Library::Load(const QString& nameOrPath)
{
    Unload();
    const bool isBareName = !nameOrPath.contains('/') && !nameOrPath.contains('\\');
    const QByteArray name = isBareName ? QFile::encodeName(nameOrPath) : NativeName(nameOrPath);
    // An empty name would load the program itself.
    if (name.isEmpty()) {
        m_errorText = QStringLiteral("No library name");
        return false;
    }
    void* handle = dlopen(name.constData(), RTLD_NOW | RTLD_LOCAL);
    if (!handle) {
        m_errorText = QString::fromLocal8Bit(dlerror());
        return false;
    }
    m_handle.reset(handle, dlclose);
    m_errorText.clear();
    return true;
}

void* Library::FindEntry(const char* name) const
{
    return m_handle ? dlsym(m_handle.get(), name) : nullptr;
}

} // namespace platform
