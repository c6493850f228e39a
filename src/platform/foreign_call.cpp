#include "platform/foreign_call.h"

#include <algorithm>
#include <cstring>
#include <deque>

#include <ffi.h>

namespace platform {
namespace {

/// Owns the descriptions of the structures of one call.
class TypeTable {
public:
    ffi_type* Of(std::int32_t) { return &ffi_type_sint32; }
    ffi_type* Of(std::int64_t) { return &ffi_type_sint64; }
    ffi_type* Of(float) { return &ffi_type_float; }
    ffi_type* Of(double) { return &ffi_type_double; }
    ffi_type* Of(void*) { return &ffi_type_pointer; }
    ffi_type* Of(const StructureBytes& bytes) { return OfStructure(bytes.size()); }

    ffi_type* OfStructure(std::size_t size)
    {
        std::vector<ffi_type*>& members = m_members.emplace_back(size, &ffi_type_uint8);
        members.push_back(nullptr);
        return &m_structures.emplace_back(ffi_type{0, 0, FFI_TYPE_STRUCT, members.data()});
    }

    ffi_type* OfResult(CallResult result, std::size_t structureSize)
    {
        switch (result) {
        case CallResult::Float:
            return &ffi_type_float;
        case CallResult::Double:
            return &ffi_type_double;
        case CallResult::Structure:
            return OfStructure(structureSize);
        case CallResult::Integer:
            break;
        }
        return &ffi_type_sint64;
    }

private:
    std::deque<std::vector<ffi_type*>> m_members;
    std::deque<ffi_type> m_structures;
};

/// Whole registers are loaded and stored, so a buffer must end on a register's boundary.
std::size_t WordsFor(std::size_t bytes)
{
    return bytes / sizeof(std::int64_t) + 1;
}

void* AddressOf(StructureBytes& bytes)
{
    bytes.resize(WordsFor(bytes.size()) * sizeof(std::int64_t));
    return bytes.data();
}

template <class Scalar>
void* AddressOf(Scalar& value)
{
    return &value;
}

} // namespace

std::optional<std::int64_t> CallWithArguments(void* function, std::span<const CallArgument> arguments,
                                              CallResult result, std::span<std::byte> structure)
{
    TypeTable table;
    std::vector<CallArgument> copies(arguments.begin(), arguments.end());
    std::vector<ffi_type*> types;
    std::vector<void*> values;
    for (CallArgument& argument : copies) {
        types.push_back(std::visit([&](const auto& value) { return table.Of(value); }, argument));
        values.push_back(std::visit([](auto& value) { return AddressOf(value); }, argument));
    }

    ffi_cif call;
    ffi_type* resultType = table.OfResult(result, structure.size());
    if (!function ||
        ffi_prep_cif(&call, FFI_DEFAULT_ABI, static_cast<unsigned>(types.size()), resultType, types.data()) != FFI_OK)
        return std::nullopt;

    std::vector<std::int64_t> returned(WordsFor(structure.size()));
    ffi_call(&call, FFI_FN(function), returned.data(), values.data());
    if (result == CallResult::Structure)
        std::memcpy(structure.data(), returned.data(), structure.size());
    return returned.front();
}

} // namespace platform
