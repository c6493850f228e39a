#include "common/compression/ppmd_model.h"

#include <algorithm>

namespace {

constexpr int SymbolCount = 256;
constexpr int MaxFrequency = 124;
constexpr int MaxBinaryFrequency = 128;
constexpr int FrequencyStep = 4;
constexpr int PeriodBits = 7;
constexpr std::uint32_t BinaryInterval = 1 << 7;
constexpr std::uint32_t BinaryScale = BinaryInterval << PeriodBits;

constexpr std::uint16_t InitialBinaryEscapes[] = {0x3CDD, 0x1F3F, 0x59BF, 0x48F3, 0x64A1, 0x5ABC, 0x6632, 0x6051};
/// The escape frequency with which a binary context becomes a table, by its top four probability bits.
constexpr std::uint8_t EscapeOfProbability[] = {25, 14, 9, 7, 5, 5, 4, 4, 4, 3, 3, 3, 2, 2, 2, 2};

/// The row of SEE contexts for a number of candidates less one: 0, 1, 2, 3, then ever longer runs.
constexpr auto SeeRows = [] {
    std::array<std::uint8_t, SymbolCount> rows{0, 1, 2};
    for (int index = 3, row = 3; index < SymbolCount; ++row) {
        for (int run = row - 2; run > 0 && index < SymbolCount; --run)
            rows[index++] = static_cast<std::uint8_t>(row);
    }
    return rows;
}();

int SuffixSizeClass(int stateCount)
{
    return stateCount <= 2 ? stateCount - 1 : stateCount <= 11 ? 2 : 3;
}

bool IsHighSymbol(int symbol)
{
    return symbol >= 0x40;
}

int InitialRunLength(int order)
{
    return -std::min(order, 12) - 1;
}

int UnitsFor(int stateCount)
{
    return (stateCount + 1) / 2;
}

bool Hits(PpmdCoder::Target target, int symbol, std::uint32_t end)
{
    return target.symbol == symbol || target.count < end;
}

} // namespace

std::uint32_t PpmdModel::SeeContext::TakeMean()
{
    const std::uint16_t mean = sum >> shift;
    sum -= mean;
    return std::max<std::uint32_t>(mean, 1);
}

void PpmdModel::SeeContext::CountSuccess()
{
    if (shift < PeriodBits && --count == 0) {
        sum += sum;
        count = static_cast<std::uint8_t>(3 << shift++);
    }
}

PpmdModel::PpmdModel(int order, std::uint32_t poolSize) : m_pool(poolSize), m_order(order)
{
    Restart();
}

PpmdModel::State* PpmdModel::StatesOf(Context& context) const
{
    return context.stateCount == 1 ? &context.only : m_pool.At<State>(context.table.states);
}

/// A context holds every symbol of the longer contexts that end in it.
PpmdModel::State* PpmdModel::Find(Context& context, std::uint8_t symbol) const
{
    State* state = StatesOf(context);
    for (int left = context.stateCount - 1; left > 0 && state->symbol != symbol; --left)
        ++state;
    return state;
}

void PpmdModel::Restart()
{
    m_pool.Reset();
    m_orderFall = m_order;
    m_runLength = InitialRunLength(m_order);
    m_previousSuccess = false;

    m_longest = m_current = m_pool.AllocateContext();
    Context& root = Current();
    root.stateCount = SymbolCount;
    root.table = {SymbolCount + 1, m_pool.Allocate(UnitsFor(SymbolCount))};
    root.suffix = 0;
    m_found = StatesOf(root);
    for (int symbol = 0; symbol < SymbolCount; ++symbol)
        m_found[symbol] = {static_cast<std::uint8_t>(symbol), 1, 0};

    for (std::size_t row = 0; row < m_binaryProbabilities.size(); ++row) {
        for (std::size_t column = 0; column < m_binaryProbabilities[row].size(); ++column) {
            const std::uint16_t escape = InitialBinaryEscapes[column % std::size(InitialBinaryEscapes)];
            m_binaryProbabilities[row][column] = static_cast<std::uint16_t>(BinaryScale - escape / (row + 2));
        }
    }
    constexpr std::uint8_t InitialShift = PeriodBits - 4;
    for (std::size_t row = 0; row < m_see.size(); ++row)
        m_see[row].fill({static_cast<std::uint16_t>((5 * row + 10) << InitialShift), InitialShift, 4});
}

// Coding

int PpmdModel::Code(PpmdCoder& coder)
{
    m_excluded.reset();
    m_previousSymbolHigh = IsHighSymbol(m_found->symbol);
    bool found = Current().stateCount == 1 ? CodeInBinaryContext(coder) : CodeInFirstContext(coder);
    while (!found) {
        const int excludedCount = Current().stateCount;
        do {
            if (!Current().suffix)
                return EndOfData;
            ++m_orderFall;
            m_current = Current().suffix;
        } while (Current().stateCount == excludedCount);
        found = CodeAfterEscape(coder, excludedCount);
    }

    const int symbol = m_found->symbol;
    if (m_orderFall == 0 && m_found->successor > m_pool.TextEnd())
        m_longest = m_current = m_found->successor;
    else if (!Learn())
        Restart();
    return symbol;
}

bool PpmdModel::CodeInBinaryContext(PpmdCoder& coder)
{
    State& state = Current().only;
    const int column = m_previousSuccess + 2 * SuffixSizeClass(ContextAt(Current().suffix).stateCount) +
                       8 * m_previousSymbolHigh + 16 * IsHighSymbol(state.symbol) + 32 * (m_runLength < 0);
    std::uint16_t& probability = m_binaryProbabilities[state.frequency - 1][column];
    const std::uint16_t mean = (probability + (1 << (PeriodBits - 2))) >> PeriodBits;

    m_previousSuccess = Hits(coder.Divide(BinaryScale), state.symbol, probability);
    if (m_previousSuccess) {
        coder.Narrow(0, probability);
        probability += BinaryInterval - mean;
        state.frequency += state.frequency < MaxBinaryFrequency;
        m_runLength = std::min(m_runLength + 1, 0); // only its sign is ever used
        m_found = &state;
    } else {
        coder.Narrow(probability, BinaryScale - probability);
        probability -= mean;
        m_initialEscape = EscapeOfProbability[probability >> 10];
        m_excluded.set(state.symbol);
    }
    return m_previousSuccess;
}

bool PpmdModel::CodeInFirstContext(PpmdCoder& coder)
{
    Context& context = Current();
    State* const first = StatesOf(context);
    const std::uint32_t total = context.table.total;
    const PpmdCoder::Target target = coder.Divide(total);

    m_previousSuccess = false;
    std::uint32_t start = 0;
    for (State* state = first; state != first + context.stateCount; start += state++->frequency) {
        m_excluded.set(state->symbol);
        if (!Hits(target, state->symbol, start + state->frequency))
            continue;

        coder.Narrow(start, state->frequency);
        if (state == first) {
            m_previousSuccess = 2u * state->frequency > total;
            m_runLength = std::min(m_runLength + m_previousSuccess, 0);
            Reward(state);
        } else if (state->frequency + FrequencyStep > state[-1].frequency) {
            std::swap(state[0], state[-1]);
            Reward(state - 1);
        } else {
            m_found = state;
            state->frequency += FrequencyStep;
            context.table.total += FrequencyStep;
        }
        return true;
    }
    coder.Narrow(start, total - start);
    return false;
}

/// None for the root, from which only the end of the data escapes.
PpmdModel::SeeContext* PpmdModel::SeeContextFor(int excludedCount)
{
    const Context& context = Current();
    if (context.stateCount == SymbolCount)
        return nullptr;
    const int candidates = context.stateCount - excludedCount;
    const int column = (candidates < ContextAt(context.suffix).stateCount - context.stateCount) +
                       2 * (context.table.total < 11 * context.stateCount) + 4 * (excludedCount > candidates) +
                       8 * m_previousSymbolHigh;
    return &m_see[SeeRows[candidates - 1]][column];
}

bool PpmdModel::CodeAfterEscape(PpmdCoder& coder, int excludedCount)
{
    State* const first = StatesOf(Current());
    State* const end = first + Current().stateCount;
    SeeContext* const see = SeeContextFor(excludedCount);
    std::uint32_t total = see ? see->TakeMean() : 1;
    for (const State* state = first; state != end; ++state)
        total += m_excluded[state->symbol] ? 0 : state->frequency;
    const PpmdCoder::Target target = coder.Divide(total);

    std::uint32_t start = 0;
    for (State* state = first; state != end; ++state) {
        if (m_excluded[state->symbol])
            continue;
        if (Hits(target, state->symbol, start + state->frequency)) {
            coder.Narrow(start, state->frequency);
            if (see)
                see->CountSuccess();
            Reward(state);
            m_runLength = InitialRunLength(m_order);
            return true;
        }
        start += state->frequency;
        m_excluded.set(state->symbol);
    }
    coder.Narrow(start, total - start);
    if (see)
        see->sum += total;
    return false;
}

// Frequencies

void PpmdModel::Reward(State* state)
{
    m_found = state;
    state->frequency += FrequencyStep;
    Current().table.total += FrequencyStep;
    if (state->frequency > MaxFrequency)
        Rescale();
}

/// Halves the frequencies of the current context and sorts its states by them, the found one first.
void PpmdModel::Rescale()
{
    Context& context = Current();
    State* const first = StatesOf(context);
    for (; m_found != first; --m_found)
        std::swap(m_found[0], m_found[-1]);

    int escapeFrequency = context.table.total + FrequencyStep;
    int total = 0;
    first->frequency += FrequencyStep;
    for (State* state = first; state != first + context.stateCount; ++state) {
        escapeFrequency -= state->frequency;
        // Only the longest contexts may forget a symbol.
        state->frequency = static_cast<std::uint8_t>((state->frequency + (m_orderFall != 0)) / 2);
        total += state->frequency;
        for (State* place = state; place != first && place[0].frequency > place[-1].frequency; --place)
            std::swap(place[0], place[-1]);
    }
    DropUnusedStates(escapeFrequency, total);
    m_found = StatesOf(context);
}

void PpmdModel::DropUnusedStates(int escapeFrequency, int total)
{
    Context& context = Current();
    const State* const first = StatesOf(context);
    const int oldUnits = UnitsFor(context.stateCount);
    for (; first[context.stateCount - 1].frequency == 0; --context.stateCount)
        ++escapeFrequency;

    if (context.stateCount > 1) {
        context.table.states = m_pool.Shrink(context.table.states, oldUnits, UnitsFor(context.stateCount));
        context.table.total = static_cast<std::uint16_t>(total + escapeFrequency - escapeFrequency / 2);
        return;
    }
    State only = *first;
    do {
        only.frequency -= only.frequency / 2;
        escapeFrequency /= 2;
    } while (escapeFrequency > 1);
    m_pool.Free(context.table.states, oldUnits);
    context.only = only;
}

// Growth

/// Adds the found symbol to the contexts that escaped, and moves on to the context that it leads to.
bool PpmdModel::Learn()
{
    RewardInSuffix();
    if (m_orderFall == 0) {
        m_longest = m_current = m_found->successor = CreateSuccessors(true);
        return m_current != 0;
    }
    if (!m_pool.AppendText(m_found->symbol))
        return false;

    Ref successor = m_pool.TextEnd();
    Ref next = m_found->successor;
    if (!next) {
        m_found->successor = successor;
        next = m_current;
    } else {
        if (next <= m_pool.TextEnd() && !(next = CreateSuccessors(false)))
            return false;
        if (--m_orderFall == 0) {
            successor = next;
            if (m_longest != m_current)
                m_pool.DropLastText();
        }
    }
    for (Ref escaped = m_longest; escaped != m_current; escaped = ContextAt(escaped).suffix) {
        if (!AddFoundSymbol(ContextAt(escaped), successor))
            return false;
    }
    m_longest = m_current = next;
    return true;
}

/// A symbol that is still rare here counts a little in the next shorter context too.
void PpmdModel::RewardInSuffix()
{
    if (m_found->frequency >= MaxFrequency / 4 || !Current().suffix)
        return;

    Context& suffix = ContextAt(Current().suffix);
    State* state = Find(suffix, m_found->symbol);
    if (suffix.stateCount == 1) {
        state->frequency += state->frequency < 32;
        return;
    }
    if (state != StatesOf(suffix) && state[0].frequency >= state[-1].frequency) {
        std::swap(state[0], state[-1]);
        --state;
    }
    if (state->frequency < MaxFrequency - 9) {
        state->frequency += 2;
        suffix.table.total += 2;
    }
}

/// Gives a binary context to each state of the found symbol that so far only points into the text.
PpmdModel::Ref PpmdModel::CreateSuccessors(bool skipFound)
{
    const Ref textPosition = m_found->successor;
    State* waiting[MaxOrder + 1];
    int waitingCount = 0;
    if (!skipFound)
        waiting[waitingCount++] = m_found;

    Ref parent = m_current;
    while (ContextAt(parent).suffix) {
        parent = ContextAt(parent).suffix;
        State* const state = Find(ContextAt(parent), m_found->symbol);
        if (state->successor != textPosition) {
            parent = state->successor;
            break;
        }
        waiting[waitingCount++] = state;
    }
    if (waitingCount == 0)
        return parent;

    const std::uint8_t symbol = *m_pool.At<std::uint8_t>(textPosition);
    const State only{symbol, InheritedFrequency(ContextAt(parent), symbol), textPosition + 1};
    while (waitingCount > 0) {
        const Ref child = m_pool.AllocateContext();
        if (!child)
            return 0;
        Context& context = ContextAt(child);
        context.stateCount = 1;
        context.only = only;
        context.suffix = parent;
        parent = waiting[--waitingCount]->successor = child;
    }
    return parent;
}

std::uint8_t PpmdModel::InheritedFrequency(Context& parent, std::uint8_t symbol) const
{
    if (parent.stateCount == 1)
        return parent.only.frequency;
    const std::uint32_t own = Find(parent, symbol)->frequency - 1;
    const std::uint32_t others = parent.table.total - parent.stateCount - own;
    const std::uint32_t bonus = 2 * own <= others ? 5 * own > others : (2 * own + 3 * others - 1) / (2 * others);
    return static_cast<std::uint8_t>(1 + bonus);
}

bool PpmdModel::MakeRoomForState(Context& context)
{
    const int count = context.stateCount;
    const int foundCount = Current().stateCount;
    if (count == 1) {
        const Ref states = m_pool.Allocate(1);
        if (!states)
            return false;
        State& state = *m_pool.At<State>(states) = context.only;
        state.frequency = state.frequency < MaxFrequency / 4 - 1 ? 2 * state.frequency : MaxFrequency - FrequencyStep;
        context.table = {static_cast<std::uint16_t>(state.frequency + m_initialEscape + (foundCount > 3)), states};
        return true;
    }
    if (count % 2 == 0) {
        const Ref states = m_pool.GrowByOneUnit(context.table.states, UnitsFor(count));
        if (!states)
            return false;
        context.table.states = states;
    }
    context.table.total += (2 * count < foundCount) + 2 * (4 * count <= foundCount && context.table.total <= 8 * count);
    return true;
}

bool PpmdModel::AddFoundSymbol(Context& context, Ref successor)
{
    if (!MakeRoomForState(context))
        return false;

    // The first frequency follows the symbol's share in the context where it was found.
    const std::uint32_t others = Current().table.total - Current().stateCount - (m_found->frequency - 1);
    const std::uint32_t weight = 2 * m_found->frequency * (context.table.total + 6);
    const std::uint32_t scale = others + context.table.total;
    std::uint8_t frequency = 0;
    if (weight < 6 * scale) {
        frequency = 1 + (weight > scale) + (weight >= 4 * scale);
        context.table.total += 3;
    } else {
        frequency = 4 + (weight >= 9 * scale) + (weight >= 12 * scale) + (weight >= 15 * scale);
        context.table.total += frequency;
    }
    m_pool.At<State>(context.table.states)[context.stateCount++] = {m_found->symbol, frequency, successor};
    return true;
}
