#pragma once

#include <array>
#include <cstddef>
#include <optional>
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
// The readers and writers of this room (JSON text, generic values, TOML, query strings, log text)
// are derived from that table. Fields stand in the order in which they are written and which the
// array form uses. A std::optional field is absent when its key is missing or null. A record can be
// made without arguments, and does not contain itself.
namespace qv::record {

// Values of different types in a row. Does what records need of std::tuple, which takes the
// compiler a second for every file that sees the records of this system.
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

template <class R, class M>
struct Field {
    std::string_view key;
    M R::*member;
    bool has_default = false;
    bool omits_absent = false;
    bool is_secret = false;
    bool is_written = true;
    bool is_object = false;

    // A missing key leaves the value that a new record has, and the array form may end before the
    // field. An optional field without it needs its place in the array form, if only for a null.
    constexpr Field defaulted() const { return with(&Field::has_default, true); }
    // An absent value or an empty list is left out, not written as null or [].
    constexpr Field omit_absent() const { return with(&Field::omits_absent, true); }
    // Log text shows *** in place of the value.
    constexpr Field secret() const { return with(&Field::is_secret, true); }
    // Readers know the field, writers leave it out.
    constexpr Field never_written() const { return with(&Field::is_written, false); }
    // For a generic value: only an object is accepted.
    constexpr Field object() const { return with(&Field::is_object, true); }

private:
    constexpr Field with(bool Field::*flag, bool value) const {
        Field changed = *this;
        changed.*flag = value;
        return changed;
    }
};

template <class R, class M>
constexpr Field<R, M> field(std::string_view key, M R::*member) {
    return {key, member};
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

// A tagged union is a std::variant that describes itself in the same way. It travels as an object
// of a tag, the name of the kind, and the kind's content:
//
//     struct Restart {};
//     struct ChangeMap {
//         std::string map;
//     };
//     struct Request : std::variant<Restart, ChangeMap, Penalty> {
//         using variant::variant;
//
//         static constexpr auto table() {
//             return record::tagged_union(
//                 "Request", "type", "params",
//                 record::kind<Restart>("Restart"),  // {"type":"Restart"}
//                 record::kind<ChangeMap>("ChangeMap", record::field("map", &ChangeMap::map)),
//                 record::kind<Penalty>("Penalty"));  // a record, which has a table of its own
//         }
//     };
//
// The kinds stand in the order of the variant. The content of a kind with fields is always an
// object; the content of a kind that is a record reads as that record does, array form included.
template <class T, class... F>
struct Kind {
    std::string_view name;
    FieldList<F...> fields;
};

template <class T, class... F>
constexpr Kind<T, F...> kind(std::string_view name, F... fields) {
    return {name, field_list(fields...)};
}

template <class... K>
struct TaggedUnion {
    std::string_view name;
    std::string_view tag;
    std::string_view content;
    std::tuple<K...> kinds;
};

template <class... K>
constexpr TaggedUnion<K...> tagged_union(std::string_view name, std::string_view tag,
                                         std::string_view content, K... kinds) {
    return {name, tag, content, {kinds...}};
}

// A record or a tagged union.
template <class T>
concept Record = requires {
    T::table();
};

// An enumeration whose values travel as words declares them beside it, in the order of its values,
// which count from 0:
//
//     constexpr auto words(PenaltyType) { return std::to_array<std::string_view>({"Warning", …}); }
template <class E>
concept WordEnum = requires(E value) {
    words(value);
};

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

// A field whose key is the member's name. For another key, write record::field("key", &Self::name).
#define QV_FIELD(name) ::qv::record::field(#name, &Self::name)
