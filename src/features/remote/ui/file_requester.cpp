#include "features/remote/ui/file_requester.h"

#include "common/files/paths.h"
#include "common/format.h"
#include "common/log/service_message.h"
#include "common/prompts.h"
#include "common/texts.h"
#include "common/time/time_text.h"
#include "engine/project/file/file_names.h"
#include "engine/project/recording/texts.h"
#include "engine/settings/files/texts.h"
#include "engine/texts.h"
#include "features/remote/texts.h"
#include "features/remote/wire/peer_path.h"
#include "toolkit/controls/x_button.h"
#include "toolkit/controls/x_edit.h"
#include "toolkit/lists/dialogs/dialog_list.h"
#include "toolkit/style/icons.h"
#include "workbench/dialogs/texts.h"

namespace {

const QString ParentRow = QStringLiteral("..");
constexpr char DataGoToo[] = "All data of the project will be deleted, too.";
constexpr int LongestFolder = 260;
constexpr int BytesPerKilobyte = 1000;

} // namespace

DialogFileRequester::DialogFileRequester(ZClient& client, int connection, Purpose purpose, bool mayEnterDirectory,
                                         QWidget* parent)
    : XDialog("File requester", parent), m_client(client), m_connection(connection), m_purpose(purpose)
{
    SetInitialSize(0, 420);
    m_list = Body().Add(IdList, new DialogListCtrl);
    m_list->AddColumn(LoadResourceText(text::FilenameColumn), 350);
    m_list->AddColumn(LoadResourceText(text::DateLabel), 140);
    m_list->AddColumn(LoadResourceText(text::FileSizeColumn), 80, Qt::AlignRight);
    m_list->highlightSelection = true;
    m_list->setSelectionMode(QAbstractItemView::SingleSelection);
    m_folderImage = m_list->AddBitmap(LoadIcon(Icon::Folder));
    m_fileImage = m_list->AddBitmap(LoadIcon(Icon::Project));
    connect(m_list->selectionModel(), &QItemSelectionModel::currentRowChanged, this,
            [this](const QModelIndex& index) { OnItemClick(index.row()); });
    connect(&*m_list, &QAbstractItemView::doubleClicked, this,
            [this](const QModelIndex& index) { OnItemDoubleClick(index.row()); });
    m_name = Body().Edit(IdFileName, "File name:");
    if (mayEnterDirectory)
        AddButton(IdEnterDirectory, "Enter directory...", [this] { OnEnterDirectory(); });
}

void DialogFileRequester::OnInitDialog()
{
    ShowFolder({}, {}, false);
    m_name->setFocus();
}

bool DialogFileRequester::ShowFolder(const QString& folder, const QString& parent, bool absolute)
{
    const std::optional<ServerFolder> listing = ListServerFolder(m_client, m_connection, folder, absolute);
    if (!listing || !listing->exists) {
        ServiceMessage(listing ? text::InvalidInput : text::OperationFailed);
        return false;
    }
    m_rows = listing->entries;
    if (!folder.isEmpty())
        m_rows.insert(m_rows.begin(), {ParentRow});
    m_absolute = absolute;
    std::tie(m_folder, m_parent) = std::pair(QString(folder), QString(parent));
    FillList();
    return true;
}

void DialogFileRequester::FillList()
{
    m_list->DeleteAllRowsAndData();
    for (const ServerFolderEntry& entry : m_rows) {
        const int row =
            m_list->AddRow(entry.isFile ? QStringList{entry.name, FormatDateTime(entry.modified),
                                                      QString::number(entry.size / BytesPerKilobyte) + " KB"}
                                        : QStringList{entry.name});
        m_list->SetCellBitmap(row, 0, entry.isFile ? m_fileImage : m_folderImage);
    }
}

QString DialogFileRequester::PathOf(const QString& name) const
{
    return m_folder.isEmpty() ? name : JoinPath(m_folder, name);
}

void DialogFileRequester::OnItemClick(int row)
{
    if (row < 0 || row >= std::ssize(m_rows))
        return;
    if (m_rows[row].isFile)
        m_name->setText(m_rows[row].name);
    else if (m_rows[row].name == ParentRow)
        m_name->clear();
}

void DialogFileRequester::OnItemDoubleClick(int row)
{
    if (row < 0 || row >= std::ssize(m_rows))
        return;
    const ServerFolderEntry entry = m_rows[row];
    if (entry.isFile) {
        m_name->setText(entry.name);
        OnOK();
    } else if (entry.name != ParentRow) {
        ShowFolder(PathOf(entry.name), m_folder, m_absolute);
    } else {
        const qsizetype last = std::max(m_parent.lastIndexOf(u'\\'), m_parent.lastIndexOf(u'/'));
        ShowFolder(m_parent, m_parent.left(std::max<qsizetype>(last, 0)), IsAbsolutePeerPath(m_parent));
    }
}

void DialogFileRequester::OnEnterDirectory()
{
    const QString folder =
        ShowInputWindow({.caption = text::SearchPathColumn, .maxLength = LongestFolder}).value_or(QString());
    if (!folder.isEmpty() && ShowFolder(folder, m_parent, true))
        m_name->setFocus();
}

bool DialogFileRequester::OnValidate()
{
    const QString name = WithFileExtension(m_name->text().trimmed(), ProjectFileExtension);
    const bool listed = std::ranges::any_of(
        m_rows, [&](const ServerFolderEntry& entry) { return entry.name.compare(name, Qt::CaseInsensitive) == 0; });
    resultPath = PathOf(name);
    if (m_purpose == Purpose::Open) {
        if (!listed)
            ServiceMessage(text::NotFound);
        return listed;
    }
    if (GetFileBaseName(name).isEmpty() || std::ranges::any_of(name, IsPathSeparator)) {
        ServiceMessage(text::InvalidInput);
        return false;
    }
    if (GetFileBaseName(name).contains('.')) {
        ServiceMessage(text::NoDotInFileName);
        return false;
    }
    return !listed ||
           (ShowRequestDialog(text::ZelkMessage, Format("%s\n%s", text::ReplaceServerFileQuestion, DataGoToo),
                              text::ReplaceServerFile, {}) == REQ_YES &&
            ZClientIsProjectInUseOnServer(m_client, m_connection, resultPath, false) == RemoteProjectUse::Unused);
}
