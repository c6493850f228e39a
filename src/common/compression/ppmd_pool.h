#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <vector>

/// The memory of a PPMd model: recent text grows from the bottom, blocks of 12-byte units fill the rest.
///
/// The model starts afresh when the pool runs out, so encoder and decoder must run out at the same symbol. That makes
/// every choice of block here a part of the file format.
class PpmdPool {
public:
    /// An offset into the pool; 0 is none.
    using Ref = std::uint32_t;

    static constexpr std::uint32_t UnitSize = 12;
    static constexpr int SizeClassCount = 38;

    explicit PpmdPool(std::uint32_t size);

    void Reset();
    std::uint32_t UsedBytes() const;

    template <typename T>
    T* At(Ref ref) const
    {
        return reinterpret_cast<T*>(m_memory.get() + ref);
    }

    // These give 0 when the pool is exhausted.
    Ref AllocateContext();
    Ref Allocate(int units);
    Ref GrowByOneUnit(Ref block, int units);

    Ref Shrink(Ref block, int oldUnits, int newUnits);
    void Free(Ref block, int units);

    /// False when the text has reached the blocks.
    bool AppendText(std::uint8_t symbol);
    void DropLastText() { --m_textEnd; }
    /// References up to this one point into the text, higher ones to blocks.
    Ref TextEnd() const { return m_textEnd; }

private:
    Ref TakeFree(int sizeClass);
    Ref AllocateScarce(int sizeClass);
    void FreeRange(Ref block, int units);
    void Split(Ref block, int oldClass, int newClass);
    void MergeFreeBlocks();

    std::uint32_t m_size;
    std::unique_ptr<std::uint8_t[]> m_memory;
    Ref m_textEnd = 0;
    Ref m_blocksStart = 0;
    Ref m_gapStart = 0; ///< the gap is untouched memory: symbol tables come from its start, contexts from its end
    Ref m_gapEnd = 0;
    int m_missesUntilMerge = 0;
    std::array<std::vector<Ref>, SizeClassCount> m_free;
};
