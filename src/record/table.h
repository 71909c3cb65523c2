#pragma once

#include <array>
#include <cstddef>
#include <optional>
#include <string>
#include <string_view>
#include <tuple>
#include <utility>

// A record is a plain struct that describes itself once:
//
//     struct Alias {
//         std::int64_t id = 0;
//         std::string  alias;
//         std::optional<Time> last_used;
//
//         QV_RECORD(Alias,
//                   QV_FIELD(id).defaulted(),
//                   QV_FIELD(alias),
//                   QV_FIELD(last_used));
//     };
//
// All readers and writers (JSON text, Json values, TOML, query strings, log text) are derived from
// that table. Its order is the output order and the order of the array form. A std::optional field
// is absent when its key is missing or null. A record must be default-constructible and must not
// contain itself.
namespace qv::record {

// A minimal tuple. std::tuple would add a second of compile time to every file that includes
// records.
template <std::size_t, class F>
struct Leaf {
    F value;
};
template <class Order, class... F>
struct Leaves;
template <std::size_t... I, class... F>
struct Leaves<std::index_sequence<I...>, F...> : Leaf<I, F>... {
    // Calls the function once, with all values.
    template <class Use>
    constexpr decltype(auto) apply(Use&& use) const {
        return use(static_cast<const Leaf<I, F>&>(*this).value...);
    }
};
template <class... F>
using FieldList = Leaves<std::index_sequence_for<F...>, F...>;

template <class... F>
constexpr FieldList<F...> field_list(F... values) {
    return {{values}...};
}

struct FieldTraits {
    std::string_view key;
    bool has_default = false;
    bool omits_absent = false;
    bool is_secret = false;
    bool is_written = true;
    bool is_object = false;
    bool logs_length = false;
    std::string (*masked)(const void* record) = nullptr;
};

template <class R, class M>
struct Field : FieldTraits {
    M R::* member;

    // A missing key keeps the member's default, and the array form may end before this field.
    // Without this, even an optional field needs its position in the array form.
    constexpr Field defaulted() const { return with(&FieldTraits::has_default, true); }
    // An absent value or an empty list is left out, not written as null or [].
    constexpr Field omit_absent() const { return with(&FieldTraits::omits_absent, true); }
    // Log text shows *** in place of the value.
    constexpr Field secret() const { return with(&FieldTraits::is_secret, true); }
    // For a text or a generic value that is large or may contain secrets: log text shows its
    // length.
    constexpr Field logged_by_length() const { return with(&FieldTraits::logs_length, true); }
    // Log text shows what this member function of the record returns in place of the value.
    template <std::string (R::*Mask)() const>
    constexpr Field logged_as() const {
        Field changed = *this;
        changed.masked = [](const void* record) {
            return (static_cast<const R*>(record)->*Mask)();
        };
        return changed;
    }
    // The field is read but never written.
    constexpr Field never_written() const { return with(&FieldTraits::is_written, false); }
    // For a generic value: only an object is accepted.
    constexpr Field object() const { return with(&FieldTraits::is_object, true); }

private:
    constexpr Field with(bool FieldTraits::* flag, bool value) const {
        Field changed = *this;
        changed.*flag = value;
        return changed;
    }
};

// The member may belong to a base of the record.
template <class R, class Base, class M>
constexpr Field<R, M> field(std::string_view key, M Base::* member) {
    return {{key}, member};
}

template <class R, class... M>
struct Table {
    std::string_view name;  // as error messages name the record
    FieldList<Field<R, M>...> fields;
};

template <class R, class... M>
constexpr Table<R, M...> table(std::string_view name, Field<R, M>... fields) {
    return {name, field_list(fields...)};
}

// A tagged union is a std::variant of kinds. It is written as an object with a tag, which is the
// kind's name, and the kind's content:
//
//     struct Restart {  // no content: {"type":"Restart"}
//         QV_KIND(Restart);
//     };
//     struct ChangeMap {  // its own fields, always as an object
//         std::string map;
//         QV_RECORD(ChangeMap, QV_FIELD(map));
//     };
//     struct Punish : Penalty {  // another record, read as that record is, array form included
//         QV_KIND(Punish);
//     };
//     struct Request : std::variant<Restart, ChangeMap, Punish> {
//         QV_UNION(Request, "type", "params");
//     };
struct TaggedUnion {
    std::string_view name;
    std::string_view tag;
    std::string_view content;
};

// A record or a tagged union.
template <class T>
concept Record = requires { T::table(); };

// An enumeration that is serialized as words declares them next to it, in the order of its values,
// which must start at 0:
//
//     constexpr auto words(PenaltyType) { return std::to_array<std::string_view>({"Warning", …}); }
template <class E>
concept WordEnum = requires(E value) { words(value); };

template <WordEnum E>
constexpr std::string_view word(E value) {
    return words(value)[static_cast<std::size_t>(value)];
}

template <WordEnum E>
constexpr std::optional<E> from_word(std::string_view text) {
    constexpr auto all = words(E{});
    for (std::size_t i = 0; i < all.size(); ++i) {
        if (all[i] == text) return static_cast<E>(i);
    }
    return std::nullopt;
}

}  // namespace qv::record

// Declares the field table of the enclosing struct. The table must be the struct's last member.
#define QV_RECORD(Type, ...)                            \
    static constexpr auto table() {                     \
        using Self = Type;                              \
        return ::qv::record::table(#Type, __VA_ARGS__); \
    }                                                   \
    static_assert(true)

// A field whose key is the member's name. For another key, write
// record::field<Self>("key", &Self::name).
#define QV_FIELD(name) ::qv::record::field<Self>(#name, &Self::name)

// Names a kind of a tagged union that has no fields of its own.
#define QV_KIND(Type)                               \
    static constexpr std::string_view kind_name() { \
        return #Type;                               \
    }                                               \
    static_assert(true)

// Makes the enclosing std::variant a tagged union with these tag and content keys.
#define QV_UNION(Type, tag, content)                     \
    using variant::variant;                              \
    static constexpr ::qv::record::TaggedUnion table() { \
        return {#Type, tag, content};                    \
    }                                                    \
    static_assert(true)
