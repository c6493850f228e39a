#pragma once

#include <QString>

#include <memory>

namespace platform {

/// A shared library loaded at run time; unloaded with the last copy of the object.
class Library {
public:
    /// A bare name ("libgpib.so.0") is looked for where the system keeps libraries; anything else is a mapped path.
    bool Load(const QString& nameOrPath);
    void Unload() { m_handle.reset(); }
    bool IsLoaded() const { return m_handle != nullptr; }
    /// Why the last Load failed.
    const QString& ErrorText() const { return m_errorText; }

    /// Null when the library is not loaded or lacks the entry.
    void* FindEntry(const char* name) const;

    /// Sets the function pointer; false when the entry is missing.
    template <typename Function>
    bool Resolve(const char* name, Function*& function) const
    {
        function = reinterpret_cast<Function*>(FindEntry(name));
        return function != nullptr;
    }

private:
    std::shared_ptr<void> m_handle;
    QString m_errorText;
};

} // namespace platform
