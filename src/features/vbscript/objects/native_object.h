#pragma once

#include "features/vbscript/values/conversions.h"

namespace vbs {

/// A row of an object's table. With `put` or without parameters and side effects it is a property.
template <class Self>
struct NativeMember {
    const char* name;
    Object::MemberKind kind;
    int fewest; ///< arguments, without the new value
    int most;
    Value (*get)(Self&, Arguments);
    void (*put)(Self&, Arguments) = nullptr; ///< the new value comes last
};

/// The base of an object that is written in C++. `Self` has `ClassName`, a static `Members()` that gives its table,
/// and may have a `DefaultMember`.
template <class Self>
class NativeObject : public Object {
public:
    using Member = NativeMember<Self>;
    static constexpr const char* DefaultMember = "";

    QString TypeName() const override { return Self::ClassName; }

    MemberKind KindOf(const QString& name) const override
    {
        const Member* member = Find(name);
        return member ? member->kind : MemberKind::None;
    }

    Value Invoke(const QString& name, Access access, Arguments arguments) override
    {
        const Member* member = Find(name);
        if (!member)
            Raise(Fault::NoSuchMember, name);
        Self& self = static_cast<Self&>(*this);
        const auto count = std::ssize(arguments) - (access == Access::Get ? 0 : 1);
        if (count > 0 && member->most == 0 && member->get) {
            Value holder = member->get(self, {});
            if (holder.Is(Type::Object) || holder.Is(Type::Array))
                return Index(holder, access, arguments);
        }
        if (count < member->fewest || count > member->most || (access == Access::Get ? !member->get : !member->put))
            Raise(Fault::WrongArgumentCount, member->name);
        if (access == Access::Get)
            return member->get(self, arguments);
        member->put(self, arguments);
        return {};
    }

protected:
    static constexpr Member Property(const char* name, decltype(Member::get) get, decltype(Member::put) put = nullptr)
    {
        return {name, MemberKind::Property, 0, 0, get, put};
    }

    /// A method, or with `put` a property that takes arguments.
    static constexpr Member Method(const char* name, int fewest, int most, decltype(Member::get) call,
                                   decltype(Member::put) put = nullptr)
    {
        return {name, MemberKind::Method, fewest, most, call, put};
    }

    /// For the table: a member function that takes the arguments and may give nothing.
    template <auto Function>
    static Value Calls(Self& self, Arguments arguments)
    {
        if constexpr (std::is_void_v<decltype((self.*Function)(arguments))>) {
            (self.*Function)(arguments);
            return {};
        } else {
            return (self.*Function)(arguments);
        }
    }

    template <auto Field>
    static Value Gives(Self& self, Arguments)
    {
        return std::invoke(Field, self);
    }

private:
    static const Member* Find(const QString& name)
    {
        const QString wanted = name.isEmpty() ? QString(Self::DefaultMember) : name;
        for (const Member& member : Self::Members()) {
            if (wanted.compare(QLatin1String(member.name), Qt::CaseInsensitive) == 0)
                return &member;
        }
        return nullptr;
    }
};

} // namespace vbs
