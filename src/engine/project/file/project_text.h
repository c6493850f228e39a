#pragma once

// The bytes of a project file and the project that they stand for, without files and messages.

#include "common/busy.h"
#include "engine/project/file/sections/section_reader.h"

#include <QUuid>

class ChannelList;
class CProject;

inline constexpr char ProjectFileBanner[] = "Vostrel Me\337werterfassungssystem:\n--- Z E L K ---\n";

/// In bytes. What is done with so large a file must not keep the windows waiting.
inline constexpr std::int64_t LargeProjectFile = 1'000'000;

/// The whole file with its checksum, naming `guid` as the project's identity. For a second copy, with the path of the
/// project that it is a copy of.
QByteArray FormatProjectFile(const CProject& project, const QUuid& guid, const QString& secondCopyOf = {});

/// A project file, cut into the settings and the channel part. The bytes must outlive it.
class ProjectText {
public:
    /// Nothing for bytes without a channel part.
    static std::optional<ProjectText> Split(QByteArrayView bytes);

    float Version() const { return m_version; }
    bool IsChecksumRight() const;

    /// Version, origin, identity, password and owners. Returns whether the file names owners.
    bool ReadHead(CProject& project, bool ignoreOrigin) const;
    /// Everything else, into a project with default settings and no channels. False when a key that every file has
    /// is missing, or the file is far too short for its number of channels. `run` may have another thread read the
    /// channels, which the project gets once that is done.
    bool ReadBody(CProject& project, const std::function<void(const LongWork&)>& run = RunHere) const;

private:
    ProjectText(QByteArrayView bytes, qsizetype channelKey);
    static void RunHere(const LongWork& work)
    {
        work([](double) {});
    }
    ChannelList ReadChannels(int count, SectionReader& in, const WorkReport& report) const;

    QByteArrayView m_bytes;
    SectionReader m_settings;
    QByteArrayView m_channels; ///< from the line after the key on
    float m_version;
};
