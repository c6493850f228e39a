#include "features/plugins/plugin.h"

#include "common/log/log.h"
#include "features/batch/file/batch_project.h"
#include "features/batch/session/batch_manager.h"
#include "features/plugins/project_facts.h"

namespace {

constexpr int FieldUsed = 0x1;
constexpr int FieldMustBeFilled = 0x2;

QString OfFirstBatch(const CProject& project, QString BatchInfo::*text)
{
    const auto session = TheBatchManager().Snapshot();
    const std::vector<int> batches = session->GetUnitBatches(project.batch.unitIndex);
    return project.batch.linked && !batches.empty() ? session->batches[batches.front()].*text : QString();
}

template <class Items, class Item>
PluginList ListOf(const Items& items, QString Item::*text)
{
    QStringList texts;
    for (const Item& item : items)
        texts += item.*text;
    return PluginList(texts);
}

template <class Items, class Item>
void TakeList(const PluginList& list, Items& items, QString Item::*text)
{
    const QStringList texts = list.Texts();
    for (int index = 0; index < std::min<qsizetype>(texts.size(), std::ssize(items)); ++index)
        items[index].*text = texts[index];
}

} // namespace

QString BatchTextOf(const CProject& project)
{
    if (project.settings.origin == ProjectOrigin::BatchFile)
        return BatchRecordOf(project).value_or(BatchFileInfo()).batchText;
    return OfFirstBatch(project, &BatchInfo::batchText);
}

int BatchNumberOf(const CProject& project)
{
    return OfFirstBatch(project, &BatchInfo::lotNumber).toInt();
}

QString InputMaskOf(int unit)
{
    const auto session = TheBatchManager().Snapshot();
    const BatchInputMask* mask = session->HasUnit(unit) ? session->GetUnitDefinition(unit) : nullptr;
    return mask ? mask->name : QString();
}

QStringList Plugin::MakeBatchFile(CProject& project)
{
    PluginList files;
    PluginCall call = m_library.Call("MakeBatchFile", {Text::Path(&project)}, {ModeOf(project)});
    call.Run(files.Address());
    // As a job, the list's bit would end the measurement.
    call.AddJobs(project, ZELK_LIST_OF_FILES);
    return call.requests & ZELK_LIST_OF_FILES ? files.Texts() : QStringList();
}

void Plugin::ModifyBatchFileInfo(CProject& project, BatchFileInfo& record, const QString& databasePath)
{
    PluginCall call = m_library.Call("ModifyBatchFileInfo", {Text::Path(&project), databasePath}, {ModeOf(project)});
    if (!call.Exists())
        return;
    BatchFileInfo changed = record;
    const std::array fields{&changed.batchText, &changed.name,      &changed.path,
                            &changed.directory, &changed.lotNumber, &changed.unit};
    std::array<Text, std::tuple_size_v<decltype(fields)>> texts;
    std::ranges::transform(fields, texts.begin(), [](const QString* field) { return Text(*field); });
    std::int32_t signatures = record.signatures;
    std::int32_t mustBeSigned = record.mustBeSigned;
    PluginList names = ListOf(record.identifiers, &BatchFileIDInfo::name);
    PluginList inputs = ListOf(record.identifiers, &BatchFileIDInfo::value);
    const auto run = [&](auto&... text) {
        return call.RunOnJobs(project, text.Slot()..., &changed.startTime, &changed.endTime, &signatures, &mustBeSigned,
                              names.Address(), inputs.Address());
    };
    if (!std::apply(run, texts))
        return WriteTrace("MBFI:ERR");

    for (std::size_t index = 0; index < fields.size(); ++index)
        texts[index].CopyIfReplaced(*fields[index]);
    changed.signatures = signatures != 0;
    changed.mustBeSigned = mustBeSigned != 0;
    changed.identifiers.resize(names.Texts().size());
    TakeList(names, changed.identifiers, &BatchFileIDInfo::name);
    TakeList(inputs, changed.identifiers, &BatchFileIDInfo::value);
    record = changed;
    for (const QString& line : {QString("MBF3"), record.name, record.path})
        WriteTrace(line);
}

std::optional<QString> Plugin::DLLSetAFDBDirectory(const QString& folder)
{
    PluginCall call = m_library.Call("DLLSetAFDBDirectory", {folder});
    return call.Run() ? std::optional(call.Text()) : std::nullopt;
}

void Plugin::DLLOpenBatchDatabase(const QString& path)
{
    m_library.Call("DLLOpenBatchDatabase", {path}).Run();
}

bool Plugin::InitBatchDirectory(CProject& project, BatchInfo& batch)
{
    const auto session = TheBatchManager().Snapshot();
    Text name(batch.name);
    Text file(batch.path);
    PluginList captions = ListOf(batch.fields, &BatchField::caption);
    PluginList inputs = ListOf(batch.fields, &BatchField::value);
    PluginCall call =
        m_library.Call("InitBatchDirectory", {Text::Path(&project), session->name, session->database, session->folder},
                       {ModeOf(project), project.batch.linked});
    if (!call.RunOnJobs(project, name.Slot(), file.Slot(), captions.Address(), inputs.Address()))
        return false;
    name.CopyIfReplaced(batch.name);
    file.CopyIfReplaced(batch.path);
    TakeList(captions, batch.fields, &BatchField::caption);
    TakeList(inputs, batch.fields, &BatchField::value);
    return true;
}

bool Plugin::ModifyBatchInfo(CProject& project, int& batchNumber, std::span<PluginBatchField> all)
{
    auto fields = all.first(std::min<std::size_t>(all.size(), ZELK_BATCH_FIELDS));
    Text unitName(project.batch.unitName);
    Text batchName(project.batch.batchName);
    PluginList captions = ListOf(fields, &PluginBatchField::caption);
    PluginList inputs = ListOf(fields, &PluginBatchField::text);
    std::array<std::int32_t, ZELK_BATCH_FIELDS> flags{};
    std::ranges::transform(fields, flags.begin(), [](const PluginBatchField& field) {
        return (field.used ? FieldUsed : 0) | (field.mustBeFilled ? FieldMustBeFilled : 0);
    });
    PluginCall call = m_library.Call("ModifyBatchInfo", {Text::Path(&project)}, {ModeOf(project), batchNumber});
    if (!call.RunOnJobs(project, unitName.Slot(), batchName.Slot(), captions.Address(), inputs.Address(), flags.data()))
        return false;
    batchNumber = call.Value(1);
    TakeList(captions, fields, &PluginBatchField::caption);
    TakeList(inputs, fields, &PluginBatchField::text);
    for (std::size_t index = 0; index < fields.size(); ++index) {
        fields[index].used = flags[index] & FieldUsed;
        fields[index].mustBeFilled = flags[index] & FieldMustBeFilled;
    }
    return true;
}

void Plugin::BatchConfigSetA(CProject& project, int batchNumber)
{
    m_library
        .Call("BatchConfigSetA", {Text::Path(&project), BatchTextOf(project)},
              {ModeOf(project), project.batch.linked, project.batch.unitIndex, batchNumber, project.channels.Count()})
        .RunForJobs(project);
}

void Plugin::ConfigBatch(CProject& project, std::span<const int, 2> numbers)
{
    m_library.Call("ConfigBatch", {Text::Path(&project)}, {ModeOf(project), numbers[0], numbers[1]}).RunOnJobs(project);
}

void Plugin::DLLNewAutoBatch(CProject& project, std::span<int, 3> numbers)
{
    std::uint32_t moreRequests = 0;
    PluginCall call =
        m_library.Call("DLLNewAutoBatch", {Text::Path(&project), Text::Guid(&project)}, {ModeOf(project)});
    const bool handled = call.Run(&numbers[0], &numbers[1], &numbers[2], &moreRequests);
    call.requests |= moreRequests;
    if (handled && (call.requests & ZELK_SAVE_PROJECT))
        call.ProcessPluginRequests(&project);
}

void Plugin::DLLSessionStatus(const QStringList& statusTexts)
{
    const auto session = TheBatchManager().Snapshot();
    std::vector<Text> texts(statusTexts.begin(), statusTexts.end());
    texts.insert(texts.end(), {session->file, session->database});
    m_library.CallWithLists("DLLSessionStatus", texts, std::array<std::intptr_t, 1>{statusTexts.size()}).Run();
}

QStringList Plugin::BDVAppendBatchMenu(const QString& text, int number)
{
    constexpr std::int32_t AtTheEnd = -1;
    PluginList items;
    const bool handled = m_library.Call("BDVAppendBatchMenu", {text}, {number}).Run(items.Address(), AtTheEnd);
    return handled ? items.Texts() : QStringList();
}

void Plugin::BDVMenuItem(CProject* project, const QStringList& texts, int item)
{
    m_library.Call("BDVMenuItem", {Text::Path(project), texts.value(0), texts.value(1)}, {item}).Run();
}
