#pragma once

#include "common/compression/ppmd_pool.h"

#include <bitset>

/// The side of the range coder that the model talks to. It lets one walk through the contexts serve both directions.
class PpmdCoder {
public:
    /// The encoder knows the symbol that it looks for, the decoder its place among the frequencies.
    struct Target {
        int symbol = -1;
        std::uint32_t count = UINT32_MAX;
    };

    virtual ~PpmdCoder() = default;
    /// Divides the range into `total` parts.
    virtual Target Divide(std::uint32_t total) = 0;
    /// Narrows the range to some of those parts.
    virtual void Narrow(std::uint32_t start, std::uint32_t size) = 0;
};

/// The context model of PPMd variant H. Its constants and roundings are part of the file format.
class PpmdModel {
public:
    static constexpr int MinOrder = 2;
    static constexpr int MaxOrder = 64;
    /// What an escape from every context stands for.
    static constexpr int EndOfData = -1;

    PpmdModel(int order, std::uint32_t poolSize);

    /// Codes one symbol, learns from it and returns it. Nothing may be coded after EndOfData.
    int Code(PpmdCoder& coder);
    std::uint32_t UsedBytes() const { return m_pool.UsedBytes(); }

private:
    using Ref = PpmdPool::Ref;

    struct [[gnu::packed, gnu::may_alias]] State
    {
        std::uint8_t symbol;
        std::uint8_t frequency;
        Ref successor; ///< the next context, or where the text went on the last time
    };

    struct [[gnu::packed, gnu::may_alias]] Table
    {
        std::uint16_t total; ///< of the frequencies, the escape included
        Ref states;
    };

    struct [[gnu::packed, gnu::may_alias]] Context
    {
        std::uint16_t stateCount;
        union {
            Table table; ///< with several states
            State only;  ///< with one: a binary context
        };
        Ref suffix;
    };
    static_assert(sizeof(Context) == PpmdPool::UnitSize && 2 * sizeof(State) == PpmdPool::UnitSize);

    /// Secondary escape estimation: an adaptive mean of the escape frequency in similar contexts.
    struct SeeContext {
        std::uint16_t sum = 0;
        std::uint8_t shift = 0;
        std::uint8_t count = 0;

        std::uint32_t TakeMean();
        void CountSuccess();
    };

    Context& ContextAt(Ref ref) const { return *m_pool.At<Context>(ref); }
    Context& Current() const { return ContextAt(m_current); }
    State* StatesOf(Context& context) const;
    State* Find(Context& context, std::uint8_t symbol) const;

    void Restart();

    // Each sets m_found and returns true, or codes an escape and excludes the context's symbols.
    bool CodeInBinaryContext(PpmdCoder& coder);
    bool CodeInFirstContext(PpmdCoder& coder);
    bool CodeAfterEscape(PpmdCoder& coder, int excludedCount);
    SeeContext* SeeContextFor(int excludedCount);

    void Reward(State* state);
    void Rescale();
    void DropUnusedStates(int escapeFrequency, int total);

    // These return false or 0 when the pool is exhausted.
    bool Learn();
    void RewardInSuffix();
    Ref CreateSuccessors(bool skipFound);
    std::uint8_t InheritedFrequency(Context& parent, std::uint8_t symbol) const;
    bool MakeRoomForState(Context& context);
    bool AddFoundSymbol(Context& context, Ref successor);

    PpmdPool m_pool;
    int m_order;
    Ref m_longest = 0; ///< the context in which the coding of a symbol begins
    Ref m_current = 0;
    State* m_found = nullptr;
    int m_orderFall = 0; ///< by how much the current context is shorter than the model's order
    int m_runLength = 0;
    bool m_previousSuccess = false;
    bool m_previousSymbolHigh = false;
    int m_initialEscape = 0;
    std::bitset<256> m_excluded;
    std::array<std::array<std::uint16_t, 64>, 128> m_binaryProbabilities{};
    std::array<std::array<SeeContext, 16>, 25> m_see{};
};
