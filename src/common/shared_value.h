#pragma once

#include <atomic>

/// A single value that several threads read and write. Unlike `std::atomic` it can be copied, which copies its present
/// value, so the record that holds it stays a plain value.
template <class T>
class SharedValue : public std::atomic<T> {
public:
    constexpr SharedValue(T value = {}) : std::atomic<T>(value) {}
    SharedValue(const SharedValue& other) noexcept : std::atomic<T>(other.load()) {}

    SharedValue& operator=(const SharedValue& other) noexcept { return *this = other.load(); }
    SharedValue& operator=(T value) noexcept
    {
        this->store(value);
        return *this;
    }
};
