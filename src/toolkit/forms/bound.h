#pragma once

#include <concepts>
#include <functional>
#include <type_traits>
#include <utility>

/// The link between a field and the place where its value lives: a variable of any type that converts to and from
/// `Value` (which must outlive the form), a pair of functions, or nothing (`{}`).
template <class Value>
struct Bound {
    Bound() = default;

    template <class Variable>
    requires(!std::same_as<std::remove_const_t<Variable>, Bound> && !std::is_const_v<Variable>)
        Bound(Variable& variable)
        : get([&variable] { return static_cast<Value>(variable); }),
          set([&variable](const Value& value) { variable = static_cast<Variable>(value); })
    {
    }

    Bound(std::function<Value()> getter, std::function<void(const Value&)> setter)
        : get(std::move(getter)), set(std::move(setter))
    {
    }

    explicit operator bool() const { return static_cast<bool>(get); }

    std::function<Value()> get;
    std::function<void(const Value&)> set;
};

/// One bit of a Flags or AtomicFlags word, for a check box.
template <class FlagWord, class Enum>
Bound<bool> FlagBit(FlagWord& word, Enum bit)
{
    return {[&word, bit] { return word.Has(bit); }, [&word, bit](bool on) { word.Assign(bit, on); }};
}

/// For a check box that says the opposite of its variable.
inline Bound<bool> Inverted(const Bound<bool>& value)
{
    return {[value] { return !value.get(); }, [value](bool on) { value.set(!on); }};
}
