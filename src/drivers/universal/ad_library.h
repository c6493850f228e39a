#pragma once

#include "drivers/universal/ad_settings.h"
#include "platform/library.h"

#include <array>
#include <initializer_list>

enum class ADEntry {
    DLLOpen,
    DLLClose,
    DLLSendData,
    DLLPrepareGetData,
    DLLGetData,
    DLLGetString,
    DLLPrepareCmd,
    DLLCleanupCmd,
    DLLTestCmd,
    DLLSendCmd,
    DLLEvaluate,
    DLLReceive,
    DLLTestReceive,
    DLLOutputCmd,
    Count
};

/// The library that a user has written for a device (user_library.h), loaded while the object lives.
class ADLibrary {
public:
    struct Answer {
        int result = 0;
        int firstNumber = 0;
        int error = 0;
        const void* pointer = nullptr;
    };

    /// One that is switched off, missing or cannot be loaded has no entries. A name without a folder is looked for in
    /// the program's, and ".dll" stands for ".so".
    explicit ADLibrary(const ADLibrarySettings& settings);

    bool IsLoaded() const { return m_library.IsLoaded(); }
    bool Has(ADEntry entry) const { return Address(entry) != nullptr; }

    /// The entry must be there.
    Answer Call(ADEntry entry, void* pointer, std::initializer_list<int> numbers) const;
    float Evaluate(char* reply, int size, int position, int length, int deviceIndex) const;
    /// Lets the entry replace the command, if it is there. Returns the error word.
    int Transform(ADEntry entry, QByteArray& command, const std::array<int, 3>& furtherNumbers = {}) const;

private:
    void* Address(ADEntry entry) const { return m_entries[static_cast<std::size_t>(entry)]; }

    platform::Library m_library;
    std::array<void*, static_cast<std::size_t>(ADEntry::Count)> m_entries = {};
};
