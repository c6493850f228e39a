#pragma once

#include "common/log/repeated_failures.h"

#define ZELK_TYPES_ONLY
#include "features/plugins/custom_library.h"

#include <QByteArray>
#include <QString>
#include <QStringList>
#include <QVarLengthArray>

#include <array>
#include <span>

// The C forms in which arguments reach the plug-in, and one call with them. Any thread.

class CProject;

/// An entry of the `texts`: a text that it keeps alive, or any address.
class PluginText {
public:
    PluginText(const void* address = nullptr) : m_address(static_cast<const char*>(address)) {}
    PluginText(const QByteArray& bytes) : m_bytes(bytes), m_address(m_bytes.constData()) {}
    PluginText(const QString& text);

    /// Null for an empty text.
    static PluginText OrNull(const QString& text) { return text.isEmpty() ? PluginText() : PluginText(text); }
    /// Empty without a project. Converted only when it differs from the thread's last one.
    static PluginText Path(const CProject* project);
    static PluginText Guid(const CProject* project);

    const char* Address() const { return m_address; }
    /// For an argument that the library may point elsewhere.
    const char** Slot() { return &m_address; }
    void CopyIfReplaced(QString& target) const;

private:
    QByteArray m_bytes;
    const char* m_address;
};

class PluginBuffer {
public:
    explicit PluginBuffer(const QString& text = {});
    operator PluginText() { return m_bytes.data(); }
    /// One that was too long for the buffer comes back whole if it was left alone.
    QString Text() const;

private:
    QString m_given;
    QByteArray m_givenBytes;
    std::array<char, ZELK_BUFFER_SIZE> m_bytes{};
};

class PluginList {
public:
    explicit PluginList(const QStringList& texts = {});
    ZelkList* Address() { return &m_list; }
    QStringList Texts() const;

private:
    QStringList m_given;
    QByteArrayList m_kept;
    ZelkList m_list{};
};

class PluginCall {
public:
    static constexpr int LeastPlaces = 10;

    /// A null function is one that the library lacks: it gives 0.
    PluginCall(void* function, const char* name, std::span<const PluginText> givenTexts,
               std::span<const std::intptr_t> givenValues);

    bool Exists() const { return m_function != nullptr; }

    /// With these arguments after the two arrays. An exception counts as 0.
    template <class... Arguments>
    int RunWith(Arguments... arguments)
    {
        const auto function =
            reinterpret_cast<std::int32_t (*)(const char**, std::intptr_t*, Arguments...)>(m_function);
        try {
            return function ? function(texts.data(), values.data(), arguments...) : 0;
        } catch (...) {
            LogRepeatedException(m_name);
            return 0;
        }
    }

    template <class... Arguments>
    int Run(Arguments... further)
    {
        return RunWith(&requests, further...);
    }

    /// And carries out the requests after a result other than 0.
    template <class... Arguments>
    int Ask(CProject* target, Arguments... further)
    {
        const int result = Run(further...);
        if (result != 0)
            ProcessPluginRequests(target);
        return result;
    }

    /// With the project's jobs as the word.
    template <class... Arguments>
    int RunOnJobs(CProject& project, Arguments... further)
    {
        LendJobs(project);
        const int result = Run(further...);
        TakeJobsBack(project);
        return result;
    }

    /// With a word that starts at 0, and whose bits become jobs.
    template <class... Arguments>
    void RunForJobs(CProject& project, Arguments... further)
    {
        Run(further...);
        AddJobs(project);
    }
    void AddJobs(CProject& project, std::uint32_t except = 0) const;

    // The library gets a copy, as other threads change the word meanwhile. Only its own changes go back.
    void LendJobs(const CProject& project);
    void TakeJobsBack(CProject& project) const;

    void ProcessPluginRequests(CProject* target, int device = -1) const;

    /// Empty for a null pointer.
    QString Text(int index = 0) const;
    int Value(int index = 0) const { return static_cast<int>(values[index]); }

    QVarLengthArray<const char*, LeastPlaces> texts;
    QVarLengthArray<std::intptr_t, LeastPlaces> values;
    std::uint32_t requests = 0;

private:
    void* m_function;
    const char* m_name;
    QVarLengthArray<PluginText, LeastPlaces> m_kept;
    std::uint32_t m_lentJobs = 0;
};
