// An OPC DA library whose server is the test's `OpcPlant`.
#include "../support/opc_da_plant.h"
#include "drivers/opc_da/opc_da_library.h"

#include <algorithm>
#include <chrono>
#include <cmath>
#include <cstring>
#include <memory>
#include <set>
#include <thread>

extern "C" {
OpcPlant thePlant;
}

struct ZelkOpcServer {
    std::string position; ///< With a dot behind each branch.
};

struct ZelkOpcGroup {
    struct Entry {
        std::string id;
        std::uint32_t clientHandle;
    };

    std::vector<Entry> entries;
    ZelkOpcSink sink = {};
    std::vector<std::jthread> replies;
};

namespace {

using Lock = std::scoped_lock<std::recursive_mutex>;

constexpr std::int32_t Failure = static_cast<std::int32_t>(0x80004005);
constexpr std::int32_t UnknownItem = static_cast<std::int32_t>(0xC0040007);
constexpr std::int32_t NotWritable = static_cast<std::int32_t>(0xC0040006);
constexpr std::uint8_t PlantClass[ZELK_OPC_CLASS_ID_SIZE] = {0x11, 0x22, 0x33};
constexpr std::uint32_t FirstHandle = 100;

std::int32_t Answered()
{
    return thePlant.isThere ? ZELK_OPC_OK : Failure;
}

std::int32_t ListServers(std::int32_t list, const char*, void (*found)(void*, const ZelkOpcServerInfo*), void* context)
{
    const Lock lock(thePlant.mutex);
    ZelkOpcServerInfo info{"Plant.Server.1", list == ZELK_OPC_REGISTERED ? "The plant" : nullptr, {}};
    if (list == ZELK_OPC_REMOTE)
        std::ranges::copy(PlantClass, info.class_id);
    if (thePlant.isThere)
        found(context, &info);
    return Answered();
}

std::int32_t FindClass(const char* progId, std::uint8_t* classId)
{
    std::ranges::copy(PlantClass, classId);
    return std::strcmp(progId, "Plant.Server.1") == 0 ? ZELK_OPC_OK : Failure;
}

ZelkOpcServer* CreateServer(const std::uint8_t* classId, const char* computer, std::int32_t* result)
{
    const Lock lock(thePlant.mutex);
    *result = std::equal(PlantClass, std::end(PlantClass), classId) ? Answered() : Failure;
    if (*result != ZELK_OPC_OK)
        return nullptr;
    thePlant.lastComputer = computer ? computer : "";
    ++thePlant.created;
    ++thePlant.servers;
    return new ZelkOpcServer;
}

void ReleaseServer(ZelkOpcServer* server)
{
    const Lock lock(thePlant.mutex);
    --thePlant.servers;
    thePlant.shutDown = {};
    delete server;
}

std::int32_t GetState(ZelkOpcServer*, std::int32_t* state)
{
    const Lock lock(thePlant.mutex);
    *state = thePlant.state;
    return Answered();
}

std::int32_t WatchShutdown(ZelkOpcServer*, void (*shutDown)(void*), void* context)
{
    const Lock lock(thePlant.mutex);
    thePlant.shutDown = [=] { shutDown(context); };
    return ZELK_OPC_OK;
}

std::int32_t CanBrowse(ZelkOpcServer*)
{
    return thePlant.hasItemList ? ZELK_OPC_OK : Failure;
}

std::int32_t ChangePosition(ZelkOpcServer* server, const char* branch)
{
    std::string& position = server->position;
    if (branch)
        position += std::string(branch) + '.';
    else if (position.empty())
        return Failure;
    else
        position.erase(position.rfind('.', position.size() - 2) + 1);
    return ZELK_OPC_OK;
}

std::int32_t Browse(ZelkOpcServer* server, std::int32_t leaves, void (*found)(void*, const char*, const char*),
                    void* context)
{
    const Lock lock(thePlant.mutex);
    if (thePlant.branchesEndlessly && !leaves)
        found(context, "Again", nullptr);
    std::set<std::string> branches;
    for (const auto& [id, item] : thePlant.items) {
        if (!id.starts_with(server->position))
            continue;
        const std::string name = id.substr(server->position.size());
        const std::size_t dot = name.find('.');
        if (leaves && dot == std::string::npos)
            found(context, name.c_str(), id.c_str());
        else if (!leaves && dot != std::string::npos && branches.insert(name.substr(0, dot)).second)
            found(context, name.substr(0, dot).c_str(), nullptr);
    }
    return ZELK_OPC_OK;
}

ZelkOpcGroup* AddGroup(ZelkOpcServer*, const char* name, std::int32_t, std::int32_t* result)
{
    ++thePlant.groups;
    *result = std::strcmp(name, "Group") == 0 ? ZELK_OPC_OTHER_RATE : ZELK_OPC_OK;
    return new ZelkOpcGroup;
}

void RemoveGroup(ZelkOpcGroup* group)
{
    delete group; // joins its threads
    --thePlant.groups;
}

std::int32_t AddItems(ZelkOpcGroup* group, const ZelkOpcItem* items, std::int32_t count, std::uint32_t* handles,
                      std::int32_t* errors)
{
    const Lock lock(thePlant.mutex);
    std::int32_t result = ZELK_OPC_OK;
    for (std::int32_t index = 0; index < count; ++index) {
        errors[index] = thePlant.items.contains(items[index].id) ? ZELK_OPC_OK : UnknownItem;
        result = errors[index] ? ZELK_OPC_SOME_FAILED : result;
        handles[index] = FirstHandle + static_cast<std::uint32_t>(group->entries.size());
        group->entries.push_back({items[index].id, items[index].client_handle});
    }
    return result;
}

std::vector<ZelkOpcGroup::Entry> EntriesOf(const ZelkOpcGroup& group, const std::uint32_t* handles, std::int32_t count)
{
    std::vector<ZelkOpcGroup::Entry> entries;
    for (std::int32_t index = 0; index < count; ++index)
        entries.push_back(group.entries.at(handles[index] - FirstHandle));
    return entries;
}

std::map<std::string, OpcPlant::Item> PresentItems()
{
    const Lock lock(thePlant.mutex);
    return thePlant.items;
}

/// In reverse order, as a server may.
void TellValues(const std::vector<ZelkOpcGroup::Entry>& entries, const std::map<std::string, OpcPlant::Item>& items,
                std::uint32_t transaction, const ZelkOpcSink& sink)
{
    std::vector<ZelkOpcItemState> states;
    for (auto entry = entries.rbegin(); entry != entries.rend(); ++entry) {
        const OpcPlant::Item& item = items.at(entry->id);
        const bool fitsInteger = std::abs(item.number) < 0x1p63;
        states.push_back(
            {entry->clientHandle,
             item.error,
             static_cast<std::uint16_t>(item.quality),
             {item.kind, fitsInteger ? static_cast<std::int64_t>(item.number) : 0, item.number, item.text.c_str()}});
    }
    sink.values_read(sink.context, transaction, states.data(), static_cast<std::int32_t>(states.size()));
}

std::vector<ZelkOpcItemResult> TakeValues(const std::vector<ZelkOpcGroup::Entry>& entries, const ZelkOpcValue* values)
{
    const Lock lock(thePlant.mutex);
    std::vector<ZelkOpcItemResult> results;
    for (const ZelkOpcGroup::Entry& entry : entries) {
        const ZelkOpcValue& value = values[results.size()];
        const bool isReadOnly = thePlant.items.at(entry.id).isReadOnly;
        results.push_back({entry.clientHandle, isReadOnly ? NotWritable : ZELK_OPC_OK});
        char number[32];
        std::snprintf(number, sizeof number, "%g", value.real);
        if (!isReadOnly)
            thePlant.written.push_back(entry.id + '=' +
                                       (value.kind == ZELK_OPC_TEXT ? '"' + std::string(value.text) + '"' : number));
    }
    return results;
}

std::int32_t Read(ZelkOpcGroup* group, const std::uint32_t* handles, std::int32_t count, std::uint32_t transaction,
                  const ZelkOpcSink* sink)
{
    TellValues(EntriesOf(*group, handles, count), PresentItems(), transaction, *sink);
    return Answered();
}

std::int32_t Write(ZelkOpcGroup* group, const std::uint32_t* handles, const ZelkOpcValue* values, std::int32_t count,
                   std::uint32_t transaction, const ZelkOpcSink* sink)
{
    if (!thePlant.isThere)
        return Failure;
    const auto results = TakeValues(EntriesOf(*group, handles, count), values);
    sink->values_written(sink->context, transaction, results.data(), count);
    return ZELK_OPC_OK;
}

std::int32_t Advise(ZelkOpcGroup* group, const ZelkOpcSink* sink)
{
    group->sink = *sink;
    return thePlant.takesLaterCalls ? ZELK_OPC_OK : Failure;
}

std::int32_t BeginRead(ZelkOpcGroup* group, const std::uint32_t* handles, std::int32_t count, std::uint32_t transaction,
                       std::uint32_t* cancelId)
{
    *cancelId = transaction;
    group->replies.emplace_back([entries = EntriesOf(*group, handles, count), items = PresentItems(), transaction,
                                 sink = group->sink](const std::stop_token& stop) {
        const auto isHeld = [] {
            const Lock lock(thePlant.mutex);
            return thePlant.holdsReplies;
        };
        while (isHeld() && !stop.stop_requested())
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
        if (!stop.stop_requested())
            TellValues(entries, items, transaction, sink);
    });
    ++thePlant.laterReads;
    return ZELK_OPC_OK;
}

std::int32_t BeginWrite(ZelkOpcGroup* group, const std::uint32_t* handles, const ZelkOpcValue* values,
                        std::int32_t count, std::uint32_t transaction, std::uint32_t*)
{
    if (!thePlant.isThere)
        return Failure;
    const auto results = TakeValues(EntriesOf(*group, handles, count), values);
    group->replies.emplace_back([results, transaction, sink = group->sink] {
        sink.values_written(sink.context, transaction, results.data(), static_cast<std::int32_t>(results.size()));
    });
    return ZELK_OPC_OK;
}

std::int32_t Cancel(ZelkOpcGroup*, std::uint32_t)
{
    ++thePlant.cancelled; // and answers all the same
    return ZELK_OPC_OK;
}

constexpr ZelkOpcLibrary Functions{ListServers, FindClass,      CreateServer, ReleaseServer, GetState,    WatchShutdown,
                                   CanBrowse,   ChangePosition, Browse,       AddGroup,      RemoveGroup, AddItems,
                                   Read,        Write,          Advise,       BeginRead,     BeginWrite,  Cancel};

} // namespace

const ZelkOpcLibrary* ZelkOpcDa(std::int32_t version)
{
    return version == ZELK_OPC_VERSION ? &Functions : nullptr;
}
