#include "features/import/card/memory_card.h"

#include "common/binary_io.h"
#include "common/busy.h"
#include "common/files/path_substitutions.h"
#include "common/files/paths.h"
#include "common/log/service_message.h"
#include "common/strings/characters.h"
#include "engine/devices/ports/xcom.h"
#include "engine/devices/texts.h"
#include "engine/ftp/texts.h"
#include "engine/project/import/texts.h"
#include "engine/settings/startup/program_paths.h"
#include "engine/texts.h"
#include "features/import/texts.h"
#include "platform/atomic_file.h"
#include "platform/code_page.h"

#include <QScopeGuard>

#include <set>

namespace {

constexpr int ReaderPort = 1;
constexpr int ImageSize = 4096;
constexpr int TooManyFiles = 100;

constexpr int FirstCluster = 2;
constexpr int EndOfChain = 0xFF8;

namespace entry {
constexpr int Size = 32, NameLength = 8, ExtensionLength = 3;
constexpr int Attributes = 11, StartCluster = 26, FileSize = 28;
constexpr char EndMark = 0, DeletedMark = '\xE5';
constexpr int VolumeLabel = 0x08;
} // namespace entry

/// As many bytes as the card has KiB, in three steps.
int ClusterSizeOf(const CardInfo& card)
{
    constexpr int Small = 256, Medium = 512, Large = 1024;
    return card.kibibytes >= Large ? Large : card.kibibytes >= Medium ? Medium : Small;
}

/// The card may hold any bytes as a name, so none may lead out of the folder or form a macro.
QString TemporaryPathOf(const QString& entryName)
{
    QString name = BlankControlChars(entryName.left(entry::NameLength));
    while (name.endsWith(u' '))
        name.chop(1);
    for (const QChar forbidden : QStringView(u"/\\:*?$"))
        name.replace(forbidden, u'_');
    return JoinPath(GetProgramPath(ProgramPath::TemporaryFolder), name + ".tmp");
}

QString Refuse(Text message)
{
    ServiceMessage(message);
    return {};
}

QString ChooseAndCopy(CardLink& link)
{
    if (!link.ReadCardInfo())
        return Refuse(text::DeviceNotReady);
    MemoryCard card(link);
    std::optional<std::vector<CardFileEntry>> files = card.ReadCardDirectory();
    if (!files)
        return Refuse(text::CannotReadCardDirectory);
    std::erase_if(*files, [](const CardFileEntry& file) { return !file.name.contains(u".DAT", Qt::CaseInsensitive); });
    if (files->empty())
        return Refuse(text::NoDataFiles);

    QStringList names;
    for (const CardFileEntry& file : *files)
        names += file.name.toUpper();
    const int chosen = RunSelectionWindow(names, text::AvailableFiles);
    if (chosen < 0)
        return {};
    const QString path = TemporaryPathOf(names[chosen]);
    const CardCopyResult result = card.CopyCardFile(files->at(chosen), path);
    if (result == CardCopyResult::Failed)
        return Refuse(text::CardFileCorrupt);
    return result == CardCopyResult::Copied ? path : QString();
}

} // namespace

bool MemoryCard::ReadCardFat()
{
    constexpr Layout Layouts[] = {
        {256, 0xF8, 512, 1024, 165}, {512, 0xF9, 2048, 3584, 1020}, {1024, 0xF9, 2560, 4096, 1020}};
    const WaitCursor wait;
    const std::optional<CardInfo> card = m_link.ReadCardInfo();
    const std::optional<QByteArray> image = card ? m_link.ReadCardSectors(0, ImageSize) : std::nullopt;
    if (!image)
        return false;
    m_image = *image;
    m_clusterSize = ClusterSizeOf(*card);
    for (const Layout& layout : Layouts) {
        if (static_cast<std::uint8_t>(image->at(layout.fat)) >= layout.lowestMediaByte &&
            image->sliced(layout.fat + 1).startsWith("\xFF\xFF")) {
            m_layout = layout;
            return true;
        }
    }
    return false;
}

std::optional<std::vector<CardFileEntry>> MemoryCard::ReadCardDirectory()
{
    if (!ReadCardFat())
        return std::nullopt;
    std::vector<CardFileEntry> files;
    for (int at = m_layout.directory; at < m_layout.data && m_image.at(at) != entry::EndMark; at += entry::Size) {
        const char* const bytes = m_image.constData() + at;
        if (bytes[0] == entry::DeletedMark || bytes[entry::Attributes] & entry::VolumeLabel)
            continue;
        const QString name = FromCodePage(QByteArrayView(bytes, entry::NameLength + entry::ExtensionLength));
        files.push_back({QString(name).insert(entry::NameLength, u'.'), LoadLe<std::uint32_t>(bytes + entry::FileSize),
                         LoadLe<std::uint16_t>(bytes + entry::StartCluster)});
    }
    if (files.size() >= TooManyFiles)
        files.clear();
    return files;
}

int MemoryCard::GetCardFatEntry(int cluster) const
{
    // Two entries share three bytes.
    constexpr int EntryMask = 0xFFF, OddShift = 4;
    const int word = LoadLe<std::uint16_t>(m_image.constData() + m_layout.fat + cluster * 3 / 2);
    const int next = (cluster % 2 ? word >> OddShift : word) & EntryMask;
    return next > m_layout.highestCluster && next < EndOfChain ? 0 : next;
}

CardCopyResult MemoryCard::CopyCardFile(const CardFileEntry& file, const QString& path)
{
    BusyWindow progress(text::GapSourceDownload, file.size);
    QByteArray content;
    std::set<int> visited;
    for (int cluster = file.startCluster; content.size() < file.size;) {
        if (cluster < FirstCluster || cluster > m_layout.highestCluster || !visited.insert(cluster).second)
            return CardCopyResult::Failed;
        const auto bytes =
            m_link.ReadCardSectors(m_layout.data + (cluster - FirstCluster) * m_clusterSize, m_clusterSize);
        cluster = GetCardFatEntry(cluster);
        if (!bytes || cluster == 0)
            return CardCopyResult::Failed;
        content += *bytes;
        if (!progress.Update(static_cast<double>(content.size()))) {
            m_link.CancelCardTransfer();
            return CardCopyResult::Cancelled;
        }
    }
    return platform::WriteFileAtomically(ApplyPathSubstitutions(path), content.first(file.size))
               ? CardCopyResult::Copied
               : CardCopyResult::Failed;
}

QString DownloadFromMemoryCard()
{
    XCom& port = *FindComPort(ReaderPort);
    if (const WaitCursor wait; !port.Open({}))
        return Refuse(text::DeviceNotReady);
    const auto closer = qScopeGuard([&port] { port.Close(); });
    CardLink link(port);
    return ChooseAndCopy(link);
}
