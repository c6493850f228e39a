#pragma once

#include "features/import/card/card_link.h"

#include <vector>

struct CardFileEntry {
    QString name; ///< with its blanks: "AB      .DAT"
    std::uint32_t size = 0;
    std::uint16_t startCluster = 0;
};

enum class CardCopyResult {
    Failed,
    Copied,
    Cancelled
};

/// The files of the card in a reader: a 12-bit FAT with one directory. GUI thread.
class MemoryCard {
public:
    explicit MemoryCard(CardLink& link) : m_link(link) {}

    /// Nothing when the card cannot be read or has no known layout. One with too many files has none.
    std::optional<std::vector<CardFileEntry>> ReadCardDirectory();
    /// For an entry of the directory last read. Shows its progress; only a whole copy leaves a file.
    CardCopyResult CopyCardFile(const CardFileEntry& file, const QString& path);

private:
    struct Layout {
        int fat = 0;
        int lowestMediaByte = 0;
        int directory = 0;
        int data = 0;
        int highestCluster = 0;
    };

    bool ReadCardFat();
    /// 0 where the chain is broken.
    int GetCardFatEntry(int cluster) const;

    CardLink& m_link;
    QByteArray m_image; ///< the start of the card, with the FAT and the directory
    Layout m_layout;
    int m_clusterSize = 0;
};

/// Lets the user choose a data file of the card in the reader on COM1, and copies it into the temporary folder. Returns
/// its path there; empty when cancelled, and after a failure, which it reports. GUI thread.
QString DownloadFromMemoryCard();
