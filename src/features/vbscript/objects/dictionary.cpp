#include "features/vbscript/objects/native_object.h"
#include "features/vbscript/objects/objects.h"

#include <QHash>

#include <list>

namespace vbs {

namespace {

class Dictionary final : public NativeObject<Dictionary> {
public:
    static constexpr const char* ClassName = "Dictionary";
    static constexpr const char* DefaultMember = "Item";

    static std::span<const Member> Members()
    {
        using D = Dictionary;
        static constexpr Member members[] = {
            Method(
                "Item", 1, 1, [](D& self, Arguments a) { return self.ItemOf(a[0]); },
                [](D& self, Arguments a) { self.ItemOf(a[0]) = a[1]; }),
            Method("Exists", 1, 1, Calls<&D::Exists>),
            Method("Add", 2, 2, Calls<&D::Add>),
            Property("Count", Gives<&D::Count>),
            Method("Keys", 0, 0, Gives<&D::Items>),
            Method("Items", 0, 0, Gives<&D::Values>),
            Method("Remove", 1, 1, Calls<&D::Remove>),
            Method("RemoveAll", 0, 0, Calls<&D::RemoveAll>),
            Method("Key", 1, 1, nullptr, [](D& self, Arguments a) { self.Rename(a[0], a[1]); }),
            Property("CompareMode", Gives<&D::m_compareMode>,
                     [](D& self, Arguments a) { self.SetMode(ToLong(a[0])); })};
        return members;
    }

    std::vector<Value> Items() override { return Column(&Entry::key); }

private:
    struct Entry {
        Value key;
        Value item;
    };
    using Entries = std::list<Entry>;

    /// Equal for equal keys: numbers of all subtypes are one kind, strings another.
    QString Fingerprint(const Value& key) const
    {
        switch (key.GetType()) {
        case Type::Empty:
        case Type::String:
            return '"' + (m_compareMode == 0 ? ToText(key) : ToText(key).toCaseFolded());
        case Type::Null:
            return "null";
        case Type::Object:
            return '@' + QString::number(reinterpret_cast<quintptr>(key.AsObject()));
        case Type::Array:
            Raise(Fault::InvalidArgument);
        default:
            return QString::number(ToDouble(key), 'g', std::numeric_limits<double>::max_digits10);
        }
    }

    std::vector<Value> Column(Value Entry::*part) const
    {
        std::vector<Value> column;
        for (const Entry& entry : m_entries)
            column.push_back(entry.*part);
        return column;
    }

    std::vector<Value> Values() const { return Column(&Entry::item); }
    int Count() const { return static_cast<int>(m_index.size()); }
    bool Exists(Arguments a) const { return m_index.contains(Fingerprint(a[0])); }

    /// Adds a key that is missing.
    Value& ItemOf(const Value& key)
    {
        const QString fingerprint = Fingerprint(key);
        auto found = m_index.find(fingerprint);
        if (found == m_index.end())
            found = m_index.insert(fingerprint, m_entries.insert(m_entries.end(), {key, {}}));
        return (*found)->item;
    }

    void Add(Arguments a)
    {
        if (Exists(a))
            Raise(Fault::DuplicateKey);
        ItemOf(a[0]) = a[1];
    }

    Entries::iterator Unlist(const Value& key)
    {
        if (!m_index.contains(Fingerprint(key)))
            Raise(Fault::ElementNotFound);
        return m_index.take(Fingerprint(key));
    }

    // What is removed ends only when the dictionary is whole again, since that may run script code.
    void Remove(Arguments a)
    {
        Entries removed;
        removed.splice(removed.end(), m_entries, Unlist(a[0]));
    }

    void RemoveAll(Arguments)
    {
        const Entries removed = std::exchange(m_entries, {});
        m_index.clear();
    }

    void Rename(const Value& key, const Value& newKey)
    {
        if (m_index.contains(Fingerprint(newKey)) && Fingerprint(newKey) != Fingerprint(key))
            Raise(Fault::DuplicateKey);
        const Entries::iterator entry = Unlist(key);
        m_index.insert(Fingerprint(newKey), entry);
        entry->key = newKey;
    }

    void SetMode(int mode)
    {
        if (Count() > 0 || mode < 0)
            Raise(Fault::InvalidArgument);
        m_compareMode = mode;
    }

    Entries m_entries; ///< in the order of adding
    QHash<QString, Entries::iterator> m_index;
    int m_compareMode = 0;
};

} // namespace

Value MakeDictionary()
{
    return new Dictionary;
}

} // namespace vbs
