#pragma once

#include <QString>

#include <mutex>

/// A text that one thread replaces while others read it, such as the name of the file being recorded. Copying it
/// copies its present value, so the record that holds it stays a plain value.
class SharedText {
public:
    SharedText() = default;
    explicit SharedText(QString text) : m_text(std::move(text)) {}
    SharedText(const SharedText& other) : m_text(other.Get()) {}
    SharedText& operator=(const SharedText& other) { return *this = other.Get(); }

    SharedText& operator=(QString text)
    {
        std::scoped_lock lock(m_mutex);
        m_text.swap(text);
        return *this;
    }

    QString Get() const
    {
        std::scoped_lock lock(m_mutex);
        return m_text;
    }

    operator QString() const { return Get(); }
    bool IsEmpty() const { return Get().isEmpty(); }

private:
    mutable std::mutex m_mutex;
    QString m_text;
};
