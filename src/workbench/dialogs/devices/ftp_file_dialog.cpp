#include "workbench/dialogs/devices/ftp_file_dialog.h"

#include "common/connector.h"
#include "common/format.h"
#include "common/texts.h"
#include "engine/ftp/ftp_file_chooser.h"
#include "engine/ftp/texts.h"
#include "engine/settings/files/texts.h"
#include "toolkit/dialogs/x_tree_select.h"
#include "toolkit/style/icons.h"

namespace {

constexpr int BytesPerKilobyte = 1000;

enum FileTreeImage {
    FolderImage,
    FileImage
};

void AddEntry(std::vector<XTreeSelectInfo>& entries, const QString& text)
{
    entries.emplace_back().text = text;
}

void AddContents(std::vector<XTreeSelectInfo>& entries, const FTPFolder& folder)
{
    for (const FTPFolder& subfolder : folder.subfolders) {
        AddEntry(entries, subfolder.name);
        AddContents(entries, subfolder);
    }
    AddEntry(entries, XTreeSelectInfo::EndOfSubGroups);
    for (const FTPFileInfo& file : folder.files) {
        AddEntry(entries, Format("%s (%dKB)", file.name, file.size / BytesPerKilobyte));
        entries.back().image = FileImage;
        entries.back().value = static_cast<std::int64_t>(file.size);
        entries.back().secondText = folder.PathOf(file.name);
    }
    AddEntry(entries, XTreeSelectInfo::EndOfGroup);
}

class FTPFileDialog : public FTPFileChooser {
    FTPFileChoice Choose(const FTPFolder& tree) override
    {
        std::vector<XTreeSelectInfo> entries;
        AddContents(entries, tree);
        XTreeSelect dialog(text::AvailableFiles);
        dialog.entries = &entries;
        dialog.images = {LoadIcon(Icon::Folder), LoadIcon(Icon::File)};
        dialog.multiSelectionKeys = {MultiSelectKey::Shift, MultiSelectKey::Control};
        dialog.okText = text::ImportCaption;
        dialog.secondButtonText = text::Copy;
        const int result = dialog.DoModal();

        FTPFileChoice choice{.import = result == IdOk};
        for (const XTreeSelectInfo& entry : entries) {
            if (result != IdCancel && entry.flags == XTreeSelectInfo::Chosen)
                choice.files.push_back({entry.secondText, static_cast<std::uint64_t>(entry.value)});
        }
        return choice;
    }

    Connection<FTPFileChooser> m_connection{*this};
};

} // namespace

std::shared_ptr<void> RegisterFTPFileDialog()
{
    return std::make_shared<FTPFileDialog>();
}
