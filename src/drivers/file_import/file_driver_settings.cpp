#include "drivers/file_import/file_driver_settings.h"

#include "common/strings/stored_text.h"
#include "drivers/kit/local_lines.h"

#include <algorithm>

namespace {

/// Bounds what a damaged count can ask for.
constexpr int MostEntries = 10000;

/// These lines end in a bare line feed.
void WriteText(LocalLinesWriter& writer, QString text)
{
    writer.Raw(FormatStored("%s\n", text.replace(u'\r', u' ').replace(u'\n', u' ')));
}

} // namespace

int FileDriverSettings::ChannelCount() const
{
    int count = 0;
    for (const FDSourceInfo& source : sources)
        count += source.channels;
    return count;
}

void FileDriverSettings::Read(LocalLinesReader& reader)
{
    int pathCount = 0;
    int sourceCount = 0;
    bool countsValuesOnly = false;
    reader.TakeNumbers(pathCount, sourceCount, fileType, afterImport, countsValuesOnly);
    moveDirectory = reader.TakeText();

    std::uint32_t flags = 0;
    for (int entry = 0; entry < std::min(pathCount, MostEntries); ++entry) {
        reader.TakeNumbers(flags);
        searchPaths.push_back({reader.TakeText(), Flags<FDSearchFlag>::FromRaw(flags), reader.TakeText()});
        reader.SkipLine();
    }
    ParseAsciiImportSettings(asciiImport, reader);
    asciiImport.beginsWithBlankColumn = asciiImport.delimiter == ' ' && !countsValuesOnly;

    int channels = 0;
    for (int entry = 0; entry < std::min(sourceCount, MostEntries); ++entry) {
        reader.TakeNumbers(channels);
        sources.push_back({reader.TakeText(), std::clamp(channels, 0, FDSourceInfo::MaxChannels)});
        reader.SkipLines(2);
    }
}

void FileDriverSettings::Write(LocalLinesWriter& writer) const
{
    const bool countsValuesOnly = asciiImport.delimiter == ' ' && !asciiImport.beginsWithBlankColumn;
    writer.Raw(FormatBytes("%d,%d,%d,%d,%d,0,0,0,0,0,0\n", static_cast<int>(searchPaths.size()),
                           static_cast<int>(sources.size()), fileType, afterImport, int{countsValuesOnly}));
    WriteText(writer, moveDirectory);
    for (const FDSearchInfo& search : searchPaths) {
        writer.Raw(FormatBytes("%d,0\n", search.flags.Raw()));
        WriteText(writer, search.path);
        WriteText(writer, search.mask);
        writer.Raw("\n");
    }
    writer.Raw(FormatAsciiImportSettings(asciiImport));
    for (const FDSourceInfo& source : sources) {
        writer.Raw(FormatBytes("%d,0,0,0,0\n", source.channels));
        WriteText(writer, source.identifier);
        writer.Raw("\n\n");
    }
}
