#pragma once

#include <atomic>
#include <initializer_list>
#include <type_traits>

/// A word of the bits that an enum names. Bits without a name are kept, so a stored word survives.
template <class Enum>
class Flags {
public:
    using Word = std::underlying_type_t<Enum>;

    constexpr Flags() = default;
    constexpr Flags(Enum bit) : m_word(static_cast<Word>(bit)) {}
    constexpr Flags(std::initializer_list<Enum> bits)
    {
        for (const Enum bit : bits)
            m_word |= static_cast<Word>(bit);
    }

    static constexpr Flags FromRaw(Word word) { return Flags(static_cast<Enum>(word)); }
    constexpr Word Raw() const { return m_word; }

    /// All of the given bits.
    constexpr bool Has(Flags bits) const { return (m_word & bits.m_word) == bits.m_word; }
    constexpr bool HasAny(Flags bits) const { return (m_word & bits.m_word) != 0; }
    constexpr bool IsEmpty() const { return m_word == 0; }

    constexpr void Set(Flags bits) { m_word |= bits.m_word; }
    constexpr void Clear(Flags bits) { m_word &= static_cast<Word>(~bits.m_word); }
    constexpr void Toggle(Flags bits) { m_word ^= bits.m_word; }
    constexpr void Assign(Flags bits, bool on) { on ? Set(bits) : Clear(bits); }

    friend constexpr Flags operator|(Flags a, Flags b) { return FromRaw(static_cast<Word>(a.m_word | b.m_word)); }
    friend constexpr Flags operator&(Flags a, Flags b) { return FromRaw(static_cast<Word>(a.m_word & b.m_word)); }
    friend constexpr bool operator==(Flags, Flags) = default;

private:
    Word m_word = 0;
};

/// A flag word that several threads change. Copying it copies its present value.
template <class Enum>
class AtomicFlags {
public:
    using Value = Flags<Enum>;
    using Word = typename Value::Word;

    AtomicFlags() = default;
    AtomicFlags(Value bits) : m_word(bits.Raw()) {}
    AtomicFlags(const AtomicFlags& other) : m_word(other.Raw()) {}
    AtomicFlags& operator=(const AtomicFlags& other)
    {
        Store(other.Load());
        return *this;
    }

    Value Load() const { return Value::FromRaw(m_word.load()); }
    void Store(Value bits) { m_word.store(bits.Raw()); }
    Word Raw() const { return m_word.load(); }

    bool Has(Value bits) const { return Load().Has(bits); }
    bool HasAny(Value bits) const { return Load().HasAny(bits); }
    bool IsEmpty() const { return Load().IsEmpty(); }

    void Set(Value bits) { m_word.fetch_or(bits.Raw()); }
    void Clear(Value bits) { m_word.fetch_and(static_cast<Word>(~bits.Raw())); }
    void Assign(Value bits, bool on) { on ? Set(bits) : Clear(bits); }

    /// Clears the bits and tells whether any was set, in one step: a request is taken exactly once.
    bool Take(Value bits) { return (m_word.fetch_and(static_cast<Word>(~bits.Raw())) & bits.Raw()) != 0; }

private:
    std::atomic<Word> m_word = 0;
};
