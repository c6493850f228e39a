#include "drivers/file_import/ui/dialog_file_drv.h"

#include "common/format.h"
#include "common/numbers/number_scanner.h"
#include "drivers/file_import/file_collector.h"
#include "drivers/file_import/file_driver.h"
#include "drivers/file_import/ui/texts.h"
#include "drivers/kit/ui/marked_list_ctrl.h"
#include "engine/settings/files/file_selection.h"
#include "workbench/dialogs/texts.h"
#include "workbench/project/dialog_import_ascii.h"

#include <QHeaderView>

namespace {

constexpr int TextColumn = 1;
constexpr int NumberWidth = 45;
constexpr int TextWidth = 450;
constexpr int MaxPathLength = 1024;
constexpr QSize ListSize{660, 130};

/// Numbered rows whose first column marks them for removal and whose second is a text with a button.
template <class Entry>
class EntryListCtrl : public MarkedListCtrl {
public:
    EntryListCtrl(std::vector<Entry>& entries, const Text& heading) : m_entries(entries)
    {
        setMinimumSize(ListSize);
        AddColumn("#", NumberWidth, Qt::AlignHCenter);
        AddColumn(LoadResourceText(heading), TextWidth);
        horizontalHeader()->setSectionResizeMode(TextColumn, QHeaderView::Stretch);
    }

    QSize sizeHint() const override { return ListSize; }

    void Fill()
    {
        DeleteAllRowsAndData();
        for (const Entry& entry : m_entries) {
            const int row = AddNumberedRow();
            SetCellEditable(row, TextColumn);
            SetCellTextLimit(row, TextColumn, MaxPathLength);
            SetCellButton(row, TextColumn, ButtonZone::RightEnd);
            ShowEntry(row, entry);
        }
    }

    void ReadBack()
    {
        CommitEdit();
        for (int row = 0; row < GetItemCount(); ++row)
            ReadEntry(row, m_entries.at(row));
    }

    void AddEntry()
    {
        ReadBack();
        m_entries.emplace_back();
        Fill();
        EnsureVisible(GetItemCount() - 1);
    }

    void RemoveMarkedEntries()
    {
        ReadBack();
        EraseMarked(m_entries);
        Fill();
    }

private:
    virtual void ShowEntry(int row, const Entry& entry) = 0;
    virtual void ReadEntry(int row, Entry& entry) const = 0;

    std::vector<Entry>& m_entries;
};

struct ListButton {
    int id;
    const char* caption;
};

template <class List>
void AddListButtons(FormHost& dialog, Form group, List& list, ListButton add, ListButton remove)
{
    const auto change = [&dialog, &list](auto operation) {
        return [&dialog, &list, operation] {
            (list.*operation)();
            dialog.UpdateRules();
        };
    };
    Form row = group.Row();
    row.Button(add.id, add.caption, change(&List::AddEntry), Icon::Add);
    row.Button(remove.id, remove.caption, change(&List::RemoveMarkedEntries), Icon::Remove).EnabledIf([&list] {
        return list.GetItemCount() > 0;
    });
    row.Stretch();
    list.Fill();
}

} // namespace

class FDSearchListCtrl : public EntryListCtrl<FDSearchInfo> {
public:
    explicit FDSearchListCtrl(std::vector<FDSearchInfo>& paths) : EntryListCtrl(paths, text::SearchPathColumn)
    {
        AddColumn(LoadResourceText(text::SubfoldersColumn), SubfoldersWidth);
        AddColumn(LoadResourceText(text::FileMaskColumn), MaskWidth);
    }

private:
    static constexpr int SubfoldersColumn = 2;
    static constexpr int MaskColumn = 3;
    static constexpr int SubfoldersWidth = 75;
    static constexpr int MaskWidth = 85;

    void ShowEntry(int row, const FDSearchInfo& search) override
    {
        SetCellText(row, TextColumn, search.path);
        SetCellCheck(row, SubfoldersColumn, search.flags.Has(FDSearchFlag::Subfolders));
        SetCellText(row, MaskColumn, search.mask);
        SetCellEditable(row, MaskColumn);
    }

    void ReadEntry(int row, FDSearchInfo& search) const override
    {
        search.path = GetCellText(row, TextColumn);
        search.flags.Assign(FDSearchFlag::Subfolders, IsCellChecked(row, SubfoldersColumn));
        search.mask = GetCellText(row, MaskColumn);
    }

    bool OnCellButton(int, int, QString& text) override
    {
        text = SelectFolder({}, text);
        return !text.isEmpty();
    }
};

class FDSourceListCtrl : public EntryListCtrl<FDSourceInfo> {
public:
    explicit FDSourceListCtrl(std::vector<FDSourceInfo>& sources) : EntryListCtrl(sources, text::SourceIdentifierColumn)
    {
        AddColumn(LoadResourceText(text::SourceChannelsColumn), ChannelsWidth);
    }

private:
    static constexpr int ChannelsColumn = 2;
    static constexpr int ChannelsWidth = 70;

    void ShowEntry(int row, const FDSourceInfo& source) override
    {
        SetCellText(row, TextColumn, source.identifier);
        SetCellText(row, ChannelsColumn, QString::number(source.channels));
        SetCellEditable(row, ChannelsColumn);
    }

    void ReadEntry(int row, FDSourceInfo& source) const override
    {
        source.identifier = GetCellText(row, TextColumn);
        source.channels = std::clamp(LeadingInt(GetCellText(row, ChannelsColumn)), 0, FDSourceInfo::MaxChannels);
    }

    bool OnCellButton(int, int, QString& text) override
    {
        text = SelectFile({}, "*", "*");
        return !text.isEmpty();
    }
};

DialogFileDRV::DialogFileDRV(int deviceIndex)
    : DeviceDialog("FILEDRV", deviceIndex), m_settings(FileDriver::SettingsOf(device)), m_trigger(device.trigger)
{
    Form common = Body().Group("Common:").Row();
    AddActiveCheck(common, IdActive).SetEnabled(true);
    common.Check(IdTrigger, "Trigger project in case of new data", m_trigger).SetEnabled(!readOnly);
    common.Stretch();

    const auto group = [this](Form form, const char* title) {
        return form.Group(title).EnabledIf([this] { return !readOnly; });
    };
    AddSearchPaths(group(Body(), "Search pathes:"));
    const Form row = Body().Row();
    AddFileType(group(row, "File type:"));
    AddFileHandling(group(row, "Settings for device file:"));
    AddSources(group(Body(), "File list:"));
}

void DialogFileDRV::AddSearchPaths(Form group)
{
    m_searchList = group.Add(IdSearchList, new FDSearchListCtrl(m_settings.searchPaths));
    AddListButtons(*this, group, *m_searchList, {IdAddPath, "Add path"}, {IdRemovePaths, "Remove path(es)"});
}

void DialogFileDRV::AddFileType(Form group)
{
    const auto type = group.Radios({}, m_settings.fileType,
                                   {{IdBinary, "Binary file format with device id"}, {IdAscii, "ASCII / CSV file"}});
    group
        .Button(IdImportSettings, "Import settings...", [this] { DialogImportAscii(m_settings.asciiImport).DoModal(); })
        .EnabledIf(type->Button(static_cast<int>(FDFileType::Ascii)));
}

void DialogFileDRV::AddFileHandling(Form group)
{
    const auto handling = group.Radios({}, m_settings.afterImport,
                                       {{IdRemoveFile, "Remove file after import"}, {IdMoveFile, "Move file to :"}});
    const auto folder = group.Edit(IdMoveDirectory, {}, m_settings.moveDirectory)
                            .EnabledIf(handling->Button(static_cast<int>(FDAfterImport::Move)));
    group.Beside(folder).BrowseButton(IdBrowseMoveDirectory, [folder] {
        if (const QString chosen = SelectFolder({}, folder->text()); !chosen.isEmpty())
            folder->setText(chosen);
    });
}

void DialogFileDRV::AddSources(Form group)
{
    m_sourceList = group.Add(IdSourceList, new FDSourceListCtrl(m_settings.sources));
    AddListButtons(*this, group, *m_sourceList, {IdAddSource, "Add source"}, {IdRemoveSources, "Remove source(s)"});
}

void DialogFileDRV::StoreSettings()
{
    if (readOnly)
        return;
    m_searchList->ReadBack();
    m_sourceList->ReadBack();
    FileDriver::SettingsOf(device) = m_settings;
    device.channels = m_settings.ChannelCount();
    device.trigger = m_trigger;
    for (DeviceInterfaceData& other : ConfiguredDevices()) {
        if (other.type != DeviceType::FILEDRV || !other.active || !device.active)
            continue;
        for (const auto& [taker, owner] : {std::pair(&device, &other), std::pair(&other, &device)}) {
            const QString identifier =
                FindAmbiguousIdentifier(FileDriver::SettingsOf(*taker), FileDriver::SettingsOf(*owner));
            if (!identifier.isEmpty())
                return ShowMessage(
                    Format("%s also records files for %s: its identifier \"%s\" fits them too.\n"
                           "Add the character that follows in the file names, such as \"%s.\" or \"%s_\".",
                           taker->name, owner->name, identifier, identifier, identifier));
        }
    }
}
