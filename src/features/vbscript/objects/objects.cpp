#include "features/vbscript/objects/objects.h"

#include "features/vbscript/objects/native_object.h"

namespace vbs {

namespace {

class Collection final : public NativeObject<Collection> {
public:
    static constexpr const char* ClassName = "Collection";
    static constexpr const char* DefaultMember = "Item";

    Collection(QString typeName, std::vector<Value> items, std::optional<QStringList> names)
        : m_typeName(std::move(typeName)), m_items(std::move(items)), m_names(std::move(names))
    {
    }

    static std::span<const Member> Members()
    {
        static constexpr Member members[] = {Property("Count", Gives<&Collection::Count>),
                                             Method("Item", 1, 1, Calls<&Collection::Item>)};
        return members;
    }

    QString TypeName() const override { return m_typeName; }
    std::vector<Value> Items() override { return m_items; }

private:
    int Count() const { return static_cast<int>(m_items.size()); }

    Value Item(Arguments a)
    {
        for (int index = 0; m_names && index < Count(); ++index) {
            if (m_names->at(index).compare(ToText(a[0]), Qt::CaseInsensitive) == 0)
                return m_items[index];
        }
        const int index = m_names ? -1 : ToLong(a[0]);
        if (index < 0 || index >= Count())
            Raise(m_names ? Fault::FileNotFound : Fault::InvalidArgument);
        return m_items[index];
    }

    QString m_typeName;
    std::vector<Value> m_items;
    std::optional<QStringList> m_names;
};

class ErrObject final : public NativeObject<ErrObject> {
public:
    static constexpr const char* ClassName = "Object";
    static constexpr const char* DefaultMember = "Number";

    explicit ErrObject(std::shared_ptr<Error> error) : m_error(std::move(error)) {}

    static std::span<const Member> Members()
    {
        static const Member members[] = {Field<&Error::number, ToLong>("Number"),
                                         Field<&Error::description, ToText>("Description"),
                                         Field<&Error::source, ToText>("Source"),
                                         Field<&Error::helpFile, ToText>("HelpFile"),
                                         Field<&Error::helpContext, ToLong>("HelpContext"),
                                         Method("Clear", 0, 0, Calls<&ErrObject::Clear>),
                                         Method("Raise", 1, 5, Calls<&ErrObject::RaiseError>)};
        return members;
    }

private:
    template <auto Part, auto Convert>
    static constexpr Member Field(const char* name)
    {
        return Property(
            name, [](ErrObject& self, Arguments) -> Value { return *self.m_error.*Part; },
            [](ErrObject& self, Arguments a) { *self.m_error.*Part = Convert(a[0]); });
    }

    void Clear(Arguments) { *m_error = {}; }

    /// What is left out keeps the value that it has.
    void RaiseError(Arguments a)
    {
        const int number = ToLong(a[0]);
        if (number == 0 || number > UINT16_MAX)
            Raise(Fault::InvalidArgument);
        const Error& old = *m_error;
        throw Error{.number = number,
                    .description = TextOr(a, 2, old.description.isEmpty() ? DescribeError(number) : old.description),
                    .source = TextOr(a, 1, old.source.isEmpty() ? "VBScript runtime error" : old.source),
                    .helpFile = TextOr(a, 3, old.helpFile),
                    .helpContext = LongOr(a, 4, old.helpContext)};
    }

    std::shared_ptr<Error> m_error;
};

} // namespace

Value CreateObject(const QString& className)
{
    const QString key = className.toLower();
    if (key == "vbscript.regexp")
        return MakeRegExp();
    if (key == "scripting.dictionary")
        return MakeDictionary();
    if (key == "scripting.filesystemobject")
        return MakeFileSystemObject();
    Raise(Fault::CannotCreateObject, className);
}

Value MakeErrObject(std::shared_ptr<Error> error)
{
    return new ErrObject(std::move(error));
}

Value MakeCollection(const QString& typeName, std::vector<Value> items, std::optional<QStringList> names)
{
    return new Collection(typeName, std::move(items), std::move(names));
}

} // namespace vbs
