#include "common/compression/ppmd_pool.h"

#include <algorithm>
#include <cstring>
#include <unordered_map>

namespace {

constexpr PpmdPool::Ref Origin = 4; // keeps 0 free for "none" and the blocks aligned
constexpr int LargestBlock = 128;
constexpr int LargestMergedBlock = 0xFFFF;
constexpr int MissesBetweenMerges = 255;

/// Four sizes each in steps of 1, 2 and 3 units, then steps of 4.
constexpr auto UnitsOfClass = [] {
    std::array<int, PpmdPool::SizeClassCount> units{};
    for (int index = 0, size = 0; index < PpmdPool::SizeClassCount; ++index)
        units[index] = size += std::min(index / 4 + 1, 4);
    return units;
}();

/// The smallest class that holds that many units.
int ClassOf(int units)
{
    return static_cast<int>(std::ranges::lower_bound(UnitsOfClass, units) - UnitsOfClass.begin());
}

std::uint32_t BytesOf(int units)
{
    return units * PpmdPool::UnitSize;
}

} // namespace

PpmdPool::PpmdPool(std::uint32_t size)
    : m_size(size), m_memory(std::make_unique_for_overwrite<std::uint8_t[]>(Origin + size))
{
    Reset();
}

void PpmdPool::Reset()
{
    for (auto& blocks : m_free)
        blocks.clear();
    m_textEnd = Origin;
    m_gapEnd = Origin + m_size;
    m_gapStart = m_blocksStart = m_gapEnd - m_size / 8 / UnitSize * 7 * UnitSize;
    m_missesUntilMerge = 0;
}

std::uint32_t PpmdPool::UsedBytes() const
{
    std::size_t unused = (m_gapEnd - m_gapStart) + (m_blocksStart - m_textEnd);
    for (int sizeClass = 0; sizeClass < SizeClassCount; ++sizeClass)
        unused += m_free[sizeClass].size() * BytesOf(UnitsOfClass[sizeClass]);
    return static_cast<std::uint32_t>(m_size - unused);
}

PpmdPool::Ref PpmdPool::AllocateContext()
{
    if (m_gapStart != m_gapEnd)
        return m_gapEnd -= UnitSize;
    return Allocate(1);
}

PpmdPool::Ref PpmdPool::Allocate(int units)
{
    const int sizeClass = ClassOf(units);
    if (const Ref block = TakeFree(sizeClass))
        return block;

    const std::uint32_t bytes = BytesOf(UnitsOfClass[sizeClass]);
    if (bytes > m_gapEnd - m_gapStart)
        return AllocateScarce(sizeClass);
    m_gapStart += bytes;
    return m_gapStart - bytes;
}

PpmdPool::Ref PpmdPool::GrowByOneUnit(Ref block, int units)
{
    if (ClassOf(units) == ClassOf(units + 1))
        return block;
    const Ref larger = Allocate(units + 1);
    if (larger) {
        std::memcpy(At<void>(larger), At<void>(block), BytesOf(units));
        Free(block, units);
    }
    return larger;
}

PpmdPool::Ref PpmdPool::Shrink(Ref block, int oldUnits, int newUnits)
{
    if (ClassOf(oldUnits) == ClassOf(newUnits))
        return block;
    if (const Ref smaller = TakeFree(ClassOf(newUnits))) {
        std::memcpy(At<void>(smaller), At<void>(block), BytesOf(newUnits));
        Free(block, oldUnits);
        return smaller;
    }
    Split(block, ClassOf(oldUnits), ClassOf(newUnits));
    return block;
}

void PpmdPool::Free(Ref block, int units)
{
    m_free[ClassOf(units)].push_back(block);
}

bool PpmdPool::AppendText(std::uint8_t symbol)
{
    m_memory[m_textEnd++] = symbol;
    return m_textEnd < m_blocksStart;
}

PpmdPool::Ref PpmdPool::TakeFree(int sizeClass)
{
    std::vector<Ref>& blocks = m_free[sizeClass];
    if (blocks.empty())
        return 0;
    const Ref block = blocks.back();
    blocks.pop_back();
    return block;
}

/// Tries merging, then a larger block, then the room that is left for the text.
PpmdPool::Ref PpmdPool::AllocateScarce(int sizeClass)
{
    if (m_missesUntilMerge == 0) {
        MergeFreeBlocks();
        if (const Ref block = TakeFree(sizeClass))
            return block;
    }
    for (int larger = sizeClass + 1; larger < SizeClassCount; ++larger) {
        if (const Ref block = TakeFree(larger)) {
            Split(block, larger, sizeClass);
            return block;
        }
    }
    --m_missesUntilMerge;
    const std::uint32_t bytes = BytesOf(UnitsOfClass[sizeClass]);
    return m_blocksStart - m_textEnd > bytes ? m_blocksStart -= bytes : 0;
}

/// Frees any number of units as blocks of the sizes that exist.
void PpmdPool::FreeRange(Ref block, int units)
{
    for (; units > LargestBlock; units -= LargestBlock, block += BytesOf(LargestBlock))
        Free(block, LargestBlock);
    if (const int sizeClass = ClassOf(units); UnitsOfClass[sizeClass] != units) {
        const int head = UnitsOfClass[sizeClass - 1];
        Free(block + BytesOf(head), units - head);
        units = head;
    }
    Free(block, units);
}

void PpmdPool::Split(Ref block, int oldClass, int newClass)
{
    FreeRange(block + BytesOf(UnitsOfClass[newClass]), UnitsOfClass[oldClass] - UnitsOfClass[newClass]);
}

void PpmdPool::MergeFreeBlocks()
{
    m_missesUntilMerge = MissesBetweenMerges;

    std::vector<Ref> order;
    std::unordered_map<Ref, int> unitsAt;
    for (int sizeClass = SizeClassCount - 1; sizeClass >= 0; --sizeClass) {
        for (const Ref block : m_free[sizeClass]) {
            order.push_back(block);
            unitsAt[block] = UnitsOfClass[sizeClass];
        }
        m_free[sizeClass].clear();
    }
    for (const Ref block : order) {
        const auto entry = unitsAt.find(block);
        while (entry != unitsAt.end()) {
            const auto neighbour = unitsAt.find(block + BytesOf(entry->second));
            if (neighbour == unitsAt.end() || entry->second + neighbour->second > LargestMergedBlock)
                break;
            entry->second += neighbour->second;
            unitsAt.erase(neighbour);
        }
    }
    for (const Ref block : order) {
        if (const auto entry = unitsAt.find(block); entry != unitsAt.end())
            FreeRange(block, entry->second);
    }
}
