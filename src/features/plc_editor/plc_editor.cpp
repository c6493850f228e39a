#include "features/plc_editor/plc_editor.h"

#include "features/plc_editor/plc_geometry.h"

#include <algorithm>
#include <map>

namespace {

constexpr int PinReach = 6;
constexpr int WireReach = 4;
constexpr int CopyGap = 5;
constexpr int CommentMargin = 5;
/// Room for wires between a block that is put somewhere and its neighbours.
constexpr int RoomForWires = 30;

Rect NeededRoom(const Rect& item)
{
    return GetObstacleRect(item).Inflated(RoomForWires, 0);
}

/// Copies of the wires between the items, whose indexes the map changes.
std::vector<PLCItemConnection> CopyInnerWires(const std::vector<PLCItemConnection>& wires,
                                              const std::map<int, int>& newIndexes)
{
    std::vector<PLCItemConnection> copies;
    for (PLCItemConnection wire : wires) {
        const auto source = newIndexes.find(wire.sourceItem);
        const auto target = newIndexes.find(wire.targetItem);
        if (source == newIndexes.end() || target == newIndexes.end() || source == target)
            continue;
        wire.sourceItem = source->second;
        wire.targetItem = target->second;
        wire.selected = false;
        copies.push_back(wire);
    }
    return copies;
}

template <class Entry>
std::vector<Entry> Unselected(std::vector<Entry> entries)
{
    for (Entry& entry : entries)
        entry.selected = false;
    return entries;
}

} // namespace

PLCClipboard& ThePLCClipboard()
{
    static PLCClipboard clipboard;
    return clipboard;
}

PLCEditor::PLCEditor(int editorFlag)
{
    TakeNew();
    m_program.editorFlag = editorFlag;
}

const std::vector<PLCELineInfo>& PLCEditor::Routes() const
{
    if (!m_isRouted)
        m_routes = RouteConnections(Module(), m_textHeight);
    m_isRouted = true;
    return m_routes;
}

PLCModule& PLCEditor::ChangedModule()
{
    m_isRouted = false;
    modified = true;
    return m_program.modules[static_cast<std::size_t>(m_module)];
}

PLCModule& PLCEditor::BeginStep()
{
    // What was changed without a step gets one now, or Undo would take it back together with this change.
    if (const History& history = CurrentHistory();
        !history.IsEmpty() && (Unselected(history.Current().items) != Unselected(Module().items) ||
                               Unselected(history.Current().connections) != Unselected(Module().connections)))
        PushHistory();
    return ChangedModule();
}

void PLCEditor::TakeNew()
{
    m_program.Reset();
    m_histories.assign(1, {});
    ShowModule(0);
    modified = false;
}

void PLCEditor::TakeLoaded(PLCProgram program)
{
    program.editorFlag = m_program.editorFlag;
    m_program = std::move(program);
    m_histories.assign(m_program.modules.size(), {});
    for (int index = static_cast<int>(m_program.modules.size()) - 1; index >= 0; --index) {
        FitItems(m_program.modules[static_cast<std::size_t>(index)]);
        ShowModule(index);
        PushHistory();
    }
    modified = false;
}

bool PLCEditor::Save(const QString& path)
{
    if (!m_program.Save(path))
        return false;
    modified = false;
    return true;
}

void PLCEditor::ShowModule(int index)
{
    if (m_module < std::ssize(m_program.modules))
        ClearSelection();
    m_module = index;
    ClearSelection();
    m_isRouted = false;
}

void PLCEditor::InsertModule(int index)
{
    ClearSelection();
    m_program.modules.emplace(m_program.modules.begin() + index);
    m_histories.emplace(m_histories.begin() + index);
    ShowModule(index);
    PushHistory();
    modified = true;
}

void PLCEditor::RemoveCurrentModule()
{
    if (m_program.modules.size() == 1)
        return;
    m_program.modules.erase(m_program.modules.begin() + m_module);
    m_histories.erase(m_histories.begin() + m_module);
    ShowModule(std::min(m_module, static_cast<int>(m_program.modules.size()) - 1));
    modified = true;
}

void PLCEditor::MoveModule(int from, int to)
{
    const int target = from < to ? to - 1 : to;
    const auto move = [from, target](auto& list) {
        auto element = std::move(list[static_cast<std::size_t>(from)]);
        list.erase(list.begin() + from);
        list.insert(list.begin() + target, std::move(element));
    };
    ClearSelection();
    move(m_program.modules);
    move(m_histories);
    ShowModule(target);
    modified = true;
}

void PLCEditor::ChangeSettings(int gridX, int gridY, const QString& moduleName, const QString& moduleSteps)
{
    m_program.gridX = gridX;
    m_program.gridY = gridY;
    PLCModule& module = ChangedModule();
    module.name = moduleName;
    module.steps = moduleSteps;
}

bool PLCEditor::IsMultiSelection() const
{
    return m_selectedItem < 0 && std::ranges::any_of(Module().items, &PLCItem::selected);
}

bool PLCEditor::HasSelectedConnection() const
{
    return std::ranges::any_of(Module().connections, &PLCItemConnection::selected);
}

std::vector<int> PLCEditor::SelectedItems() const
{
    std::vector<int> selected;
    for (int index = 0; index < std::ssize(Module().items); ++index) {
        if (IsSelected(index))
            selected.push_back(index);
    }
    return selected;
}

Rect PLCEditor::SelectionRect() const
{
    if (m_selectedItem >= 0)
        return Item(m_selectedItem).rect;
    Rect around;
    for (const int index : SelectedItems())
        around = UnitedRect(around, GetObstacleRect(Item(index).rect));
    return around.IsEmpty() ? around : SnapToGrid(around, m_program);
}

Rect PLCEditor::GetItemsBoundingRect() const
{
    Rect around;
    for (const PLCItem& item : Module().items)
        around = UnitedRect(around, item.rect);
    return around;
}

void PLCEditor::ClearSelection()
{
    m_selectedItem = -1;
    for (PLCItem& item : m_program.modules[static_cast<std::size_t>(m_module)].items)
        item.selected = false;
    ClearConnectionSelection();
}

void PLCEditor::Select(int item)
{
    ClearSelection();
    m_selectedItem = item;
}

void PLCEditor::SelectAll()
{
    m_selectedItem = -1;
    for (PLCItem& item : m_program.modules[static_cast<std::size_t>(m_module)].items)
        item.selected = true;
}

void PLCEditor::Mark(const Rect& band)
{
    ClearSelection();
    for (PLCItem& item : m_program.modules[static_cast<std::size_t>(m_module)].items) {
        const Rect needed = item.kind == PLC_ITEM_COMMENT ? item.rect : GetObstacleRect(item.rect);
        item.selected = needed.left >= band.left && needed.top >= band.top && needed.right <= band.right &&
                        needed.bottom <= band.bottom;
    }
    if (IsMultiSelection())
        PushHistory();
}

void PLCEditor::ClearConnectionSelection()
{
    for (PLCItemConnection& wire : m_program.modules[static_cast<std::size_t>(m_module)].connections)
        wire.selected = false;
}

void PLCEditor::HitTestConnection(Point point)
{
    const auto isNear = [point](const Rect& segment) {
        return NormalizedRect(segment).Inflated(WireReach, WireReach).Contains(point);
    };
    const auto route = std::ranges::find_if(
        Routes(), [&](const PLCELineInfo& line) { return std::ranges::any_of(line.segments, isNear); });
    if (route != Routes().end())
        m_program.modules[static_cast<std::size_t>(m_module)]
            .connections[static_cast<std::size_t>(route->connection)]
            .selected = true;
}

int PLCEditor::ItemAt(Point point) const
{
    int index = static_cast<int>(Module().items.size()) - 1;
    while (index >= 0 && !Item(index).rect.Contains(point))
        --index;
    return index;
}

std::optional<PLCPin> PLCEditor::HitTestPin(Point point) const
{
    for (int index = 0; index < std::ssize(Module().items); ++index) {
        for (const PLCItemConnection::Side side : {PLCItemConnection::Input, PLCItemConnection::Output}) {
            for (int pin = 0; const std::optional<Point> place = PinPoint(Item(index), side, pin); ++pin) {
                if (Rect{place->x, place->y, place->x, place->y}.Inflated(PinReach, PinReach).Contains(point))
                    return PLCPin{*place, side, index, pin};
            }
        }
    }
    return std::nullopt;
}

bool PLCEditor::RectHitsItems(const Rect& rect, bool besidesSelected) const
{
    for (int index = 0; index < std::ssize(Module().items); ++index) {
        const PLCItem& item = Item(index);
        if (item.kind != PLC_ITEM_COMMENT && !(besidesSelected && IsSelected(index)) &&
            Intersect(NormalizedRect(GetObstacleRect(item.rect)), rect))
            return true;
    }
    return false;
}

bool PLCEditor::PlaceItem(PLCItem item, Point point)
{
    if (item.kind == PLC_ITEM_COMMENT)
        item.rect = {0, 0, 1, m_textHeight};
    const Rect corner = SnapToGrid({point.x, point.y, point.x, point.y}, m_program);
    item.rect = KeepOnSheet(ComputeItemRect(item, corner.left, corner.top));
    if (item.kind != PLC_ITEM_COMMENT && RectHitsItems(NeededRoom(item.rect), false))
        return false;
    item.step = m_program.NextStepNumber(item.kind, m_module);
    ClearSelection();
    PLCModule& module = BeginStep();
    module.items.push_back(std::move(item));
    FitItems(module);
    m_selectedItem = static_cast<int>(module.items.size()) - 1;
    PushHistory();
    return true;
}

PLCEditor::ConnectResult PLCEditor::Connect(const PLCPin& first, const PLCPin& second)
{
    if (first.side == second.side)
        return ConnectResult::NoPins;
    const PLCPin& output = first.side == PLCItemConnection::Output ? first : second;
    const PLCPin& input = first.side == PLCItemConnection::Output ? second : first;
    if (Item(output.item).kind != PLC_ITEM_FUNCTION && Item(input.item).kind != PLC_ITEM_FUNCTION)
        return ConnectResult::NeedsFunction;
    BeginStep().connections.push_back(
        {.sourceItem = output.item, .targetItem = input.item, .outputPin = output.pin, .inputPin = input.pin});
    PushHistory();
    return ConnectResult::Connected;
}

Rect PLCEditor::DraggedRect(int dx, int dy) const
{
    const Rect before = SelectionRect();
    return KeepOnSheet(SnapToGrid(before.Translated(dx, dy), m_program), before);
}

void PLCEditor::MoveItems(const std::vector<int>& indexes, int dx, int dy)
{
    PLCModule& module = ChangedModule();
    for (const int index : indexes) {
        Rect& rect = module.items[static_cast<std::size_t>(index)].rect;
        rect = rect.Translated(dx, dy);
    }
}

bool PLCEditor::DragSelection(int dx, int dy)
{
    const Rect before = SelectionRect();
    const Rect after = DraggedRect(dx, dy);
    const int right = after.left - before.left;
    const int down = after.top - before.top;
    const std::vector<int> moved = SelectedItems();
    if (right == 0 && down == 0)
        return false;
    for (const int index : moved) {
        const Rect target = Item(index).rect.Translated(right, down);
        if (RectHitsItems(m_selectedItem >= 0 ? NeededRoom(target) : GetObstacleRect(target), true))
            return false;
    }
    BeginStep();
    MoveItems(moved, right, down);
    PushHistory();
    return true;
}

void PLCEditor::MoveSelectionByKey(int stepsRight, int stepsDown)
{
    const Rect before = SelectionRect();
    const Rect after =
        KeepOnSheet(before.Translated(stepsRight * m_program.gridX, stepsDown * m_program.gridY), before);
    if (HasSelectedItems() && after != before)
        MoveItems(SelectedItems(), after.left - before.left, after.top - before.top);
}

void PLCEditor::DeleteSelection()
{
    if (!HasSelectedItems() && !HasSelectedConnection())
        return;
    PLCModule& module = BeginStep();
    if (const auto wire = std::ranges::find_if(module.connections, &PLCItemConnection::selected);
        wire != module.connections.end()) {
        module.connections.erase(wire);
    } else {
        const std::vector<int> selected = SelectedItems();
        for (auto index = selected.rbegin(); index != selected.rend(); ++index) {
            std::erase_if(module.connections, [index](const PLCItemConnection& connection) {
                return connection.sourceItem == *index || connection.targetItem == *index;
            });
            module.items.erase(module.items.begin() + *index);
            for (PLCItemConnection& connection : module.connections) {
                connection.sourceItem -= connection.sourceItem > *index;
                connection.targetItem -= connection.targetItem > *index;
            }
        }
        m_selectedItem = -1;
    }
    PushHistory();
}

void PLCEditor::DuplicateSelection()
{
    const std::vector<int> selected = SelectedItems();
    if (selected.empty())
        return;
    const bool isSingle = m_selectedItem >= 0;
    const int top = Item(std::ranges::min(selected, {}, [this](int index) { return Item(index).rect.top; })).rect.top;
    const int down = GetItemsBoundingRect().bottom - top + CopyGap;
    PLCModule& module = BeginStep();
    std::map<int, int> copies;
    for (const int index : selected) {
        PLCItem copy = Item(index);
        copy.rect = SnapToGrid(copy.rect.Translated(0, down), m_program);
        copy.step = m_program.NextStepNumber(copy.kind, m_module);
        copies[index] = static_cast<int>(module.items.size());
        module.items[static_cast<std::size_t>(index)].selected = false;
        module.items.push_back(std::move(copy));
    }
    if (isSingle)
        m_selectedItem = copies.begin()->second;
    else
        std::ranges::copy(CopyInnerWires(module.connections, copies), std::back_inserter(module.connections));
    PushHistory();
}

void PLCEditor::CopyToClipboard() const
{
    PLCClipboard& clipboard = ThePLCClipboard();
    clipboard = {.module = m_module};
    std::map<int, int> copies;
    for (const int index : SelectedItems()) {
        copies[index] = static_cast<int>(clipboard.items.size());
        clipboard.items.push_back(Item(index));
    }
    clipboard.connections = CopyInnerWires(Module().connections, copies);
}

void PLCEditor::PasteFromClipboard()
{
    const PLCClipboard& clipboard = ThePLCClipboard();
    if (clipboard.items.empty())
        return;
    const int down = clipboard.module == m_module ? GetItemsBoundingRect().Height() + CopyGap : 0;
    ClearSelection();
    PLCModule& module = BeginStep();
    const int first = static_cast<int>(module.items.size());
    for (PLCItem copy : clipboard.items) {
        copy.rect = copy.rect.Translated(0, down);
        copy.step = m_program.NextStepNumber(copy.kind, m_module);
        copy.selected = clipboard.items.size() > 1;
        module.items.push_back(std::move(copy));
    }
    for (PLCItemConnection wire : clipboard.connections) {
        wire.sourceItem += first;
        wire.targetItem += first;
        module.connections.push_back(wire);
    }
    if (clipboard.items.size() == 1)
        m_selectedItem = first;
    PushHistory();
}

int PLCEditor::HighestStep() const
{
    return std::max(0, m_program.NextStepNumber(PLC_ITEM_FUNCTION, m_module) - 1);
}

void PLCEditor::ChangeStep(int step)
{
    const int before = Item(m_selectedItem).step;
    PLCModule& module = ChangedModule();
    for (PLCItem& item : module.items) {
        if (item.kind != PLC_ITEM_FUNCTION)
            continue;
        if (item.step > before && item.step <= step)
            --item.step;
        else if (item.step < before && item.step >= step)
            ++item.step;
    }
    module.items[static_cast<std::size_t>(m_selectedItem)].step = step;
}

void PLCEditor::ChangeText(const QString& text)
{
    PLCModule& module = ChangedModule();
    PLCItem& item = module.items[static_cast<std::size_t>(m_selectedItem)];
    (item.kind == PLC_ITEM_COMMENT ? item.comment : item.operand) = text;
    FitItems(module);
}

void PLCEditor::PushHistory()
{
    CurrentHistory().Add(Snapshot());
}

void PLCEditor::Undo()
{
    if (CanUndo())
        ApplyHistory(&History::Undo);
}

void PLCEditor::Redo()
{
    if (CanRedo())
        ApplyHistory(&History::Redo);
}

PLCEditor::PLCHistoryInfo PLCEditor::Snapshot() const
{
    return {m_selectedItem, Module().items, Module().connections};
}

void PLCEditor::ApplyHistory(void (History::*step)())
{
    History& history = CurrentHistory();
    // The way back leads to what was changed without a step of its own, too.
    history.Current() = Snapshot();
    (history.*step)();
    PLCModule& module = ChangedModule();
    module.items = history.Current().items;
    module.connections = history.Current().connections;
    m_selectedItem = history.Current().selectedItem;
}

void PLCEditor::SetTextMetrics(std::function<int(const QString&)> textWidth, int textHeight)
{
    m_textWidth = std::move(textWidth);
    m_textHeight = textHeight;
    m_isRouted = false;
}

void PLCEditor::FitItems(PLCModule& module) const
{
    for (PLCItem& item : module.items) {
        if (item.kind != PLC_ITEM_COMMENT)
            item.rect = ComputeItemRect(item, item.rect.left, item.rect.top);
        else if (m_textWidth)
            item.rect.right = item.rect.left + m_textWidth(item.comment) + CommentMargin;
    }
}
