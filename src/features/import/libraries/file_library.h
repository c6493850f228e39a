#pragma once

// What the importers that call a library share. Any one thread.

#include "features/import/shared/import_job.h"
#include "features/import/shared/source_file.h"
#include "platform/library.h"

class RecorderProject;

/// A library in the program's folder, loaded for one import.
class FileLibrary {
public:
    /// Refuses the import with that message when it cannot be loaded.
    FileLibrary(const char* name, Text missing);

    /// Throws when there is none.
    template <class Function>
    Function* Entry(const QByteArray& name) const
    {
        return reinterpret_cast<Function*>(Find(name));
    }

private:
    void* Find(const QByteArray& name) const;

    platform::Library m_library;
};

/// The library's entry with the name and the type of a function of api/.
#define ENTRY_OF(library, function) (library).Entry<decltype(function)>(#function)

/// The path as the system knows it.
QString NativePathOf(const QString& path);

template <std::size_t Size>
QString TextOf(const char (&field)[Size])
{
    return DecodeDeviceText(QByteArrayView(field, Size));
}

/// Without control characters and trailing blanks.
QString DecodeWideText(QStringView field);

template <std::size_t Size>
QString TextOf(const char16_t (&field)[Size])
{
    return DecodeWideText(QStringView(field, Size));
}

/// Throws for a number of channels, groups or notes that no file has.
int PlausibleCount(std::int64_t count);
/// The same for alarms and messages, which may be many.
int PlausibleEventCount(std::int64_t count);

/// Hands each item that the library gives to `take`, with its index.
template <class Handle, class Item, class Take>
void ForEachItem(int (*get)(Handle, std::int32_t, Item*), Handle file, int count, Take take)
{
    for (int index = 0; index < count; ++index) {
        if (Item item{}; get(file, index, &item) == 0)
            take(item, index);
    }
}

/// How many samples of each of so many series to read at a time.
int SamplesPerRead(std::size_t series);

/// How wide windows show the groups of these files.
void UseNormalGroupWidth(RecorderProject& target);

using GetGroupMember = int (*)(std::uint32_t file, std::int32_t group, std::int32_t member, std::int32_t* channel);
/// The members end at the first negative one, and a group without any is left out.
void AddLibraryGroup(RecorderProject& target, const QString& name, GetGroupMember getMember, std::uint32_t file,
                     int group, int memberCount);
