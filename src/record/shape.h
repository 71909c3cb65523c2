#pragma once

#include <chrono>
#include <cstddef>
#include <cstdint>
#include <nlohmann/json_fwd.hpp>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <tuple>
#include <type_traits>
#include <utility>
#include <variant>
#include <vector>

#include "record/table.h"

// Run-time type descriptions. Each is derived once per type, so that readers and writers are
// ordinary code instead of templates instantiated for every record.
namespace qv::record {

struct Shape;

struct Member : FieldTraits {
    std::size_t offset;
    const Shape* shape;
};

struct UnionKind {
    std::string_view name;
    std::string expected;     // "unit variant Request::Restart"
    const Shape* content;     // null for a kind without content
    void* (*make)(void* it);  // emplaces this kind
    const void* (*get)(const void* it);
};

struct Shape {
    enum class Form : std::uint8_t {
        Boolean,
        Signed,
        Unsigned,
        Float,
        Text,
        Time,
        Word,
        Generic,
        Optional,
        List,
        Record,
        Union
    };

    Form form;
    std::uint8_t size = 0;       // of a number or a word, in bytes
    std::string_view name = {};  // of a record or a union
    std::string expected = {};   // for error messages: "u16", "a string", "struct Alias"

    // Of an optional, which is a list of at most one, and of a list.
    const Shape* element = nullptr;
    std::size_t (*count)(const void* list) = nullptr;
    const void* (*at)(const void* list, std::size_t index) = nullptr;
    void (*clear)(void* list) = nullptr;
    void* (*add)(void* list) = nullptr;

    std::vector<std::string_view> words = {};  // of an enumeration, or the names of the kinds

    std::vector<Member> members = {};
    bool has_array_form = true;

    std::string_view tag = {};
    std::string_view content = {};
    std::vector<UnionKind> kinds = {};
    std::size_t (*kind_index)(const void* it) = nullptr;
};

// Valid for the life of the process. The shape of a large union is worth compiling only once, with
// an `extern template` declaration beside the union.
template <class T>
const Shape& shape_of();

namespace detail {

template <class T>
struct Parts;
template <class T>
struct Parts<std::optional<T>> {
    using Element = T;
    static std::size_t count(const void* list) { return get(list).has_value(); }
    static const void* at(const void* list, std::size_t) { return &*get(list); }
    static void clear(void* list) { static_cast<std::optional<T>*>(list)->reset(); }
    static void* add(void* list) { return &static_cast<std::optional<T>*>(list)->emplace(); }
    static const std::optional<T>& get(const void* list) {
        return *static_cast<const std::optional<T>*>(list);
    }
};
template <class T>
struct Parts<std::vector<T>> {
    using Element = T;
    static std::size_t count(const void* list) { return get(list).size(); }
    static const void* at(const void* list, std::size_t index) { return &get(list)[index]; }
    static void clear(void* list) { static_cast<std::vector<T>*>(list)->clear(); }
    static void* add(void* list) { return &static_cast<std::vector<T>*>(list)->emplace_back(); }
    static const std::vector<T>& get(const void* list) {
        return *static_cast<const std::vector<T>*>(list);
    }
};
template <class T>
concept List = requires { typename Parts<T>::Element; };

template <class T>
Shape shape_of_list(Shape::Form form) {
    using P = Parts<T>;
    Shape shape{form};
    shape.expected = "a sequence";
    shape.element = &shape_of<typename P::Element>();
    shape.count = P::count;
    shape.at = P::at;
    shape.clear = P::clear;
    shape.add = P::add;
    return shape;
}

template <class T, class... F>
std::vector<Member> members(const FieldList<F...>& fields) {
    const T sample{};
    const auto place = [](const auto& part) { return reinterpret_cast<std::uintptr_t>(&part); };
    const auto member = [&]<class R, class M>(const Field<R, M>& field) {
        return Member{field, place(sample.*field.member) - place(sample), &shape_of<M>()};
    };
    return fields.apply([&](const auto&... field) { return std::vector{member(field)...}; });
}

template <class T, class R, class... M>
Shape shape_of_table(const Table<R, M...>& table) {
    static_assert(sizeof...(M) <= 64, "readers count the fields they have seen in 64 bits");
    Shape shape{Shape::Form::Record};
    shape.name = table.name;
    shape.expected = std::string("struct ").append(table.name);
    shape.members = members<T>(table.fields);
    return shape;
}

// The content of a kind that has fields of its own.
template <class K>
const Shape& shape_of_kind(std::string_view union_name) {
    static const Shape shape = [&] {
        Shape made = shape_of_table<K>(K::table());
        made.expected = "struct variant " + std::string(union_name) + "::" + std::string(made.name);
        made.has_array_form = false;
        return made;
    }();
    return shape;
}

template <class T, class K>
UnionKind union_kind(std::string_view union_name) {
    UnionKind kind{};
    if constexpr (requires { K::kind_name(); }) {
        kind.name = K::kind_name();
        if constexpr (Record<K>) kind.content = &shape_of<K>();
    } else {
        kind.content = &shape_of_kind<K>(union_name);
        kind.name = kind.content->name;
    }
    kind.expected = "unit variant " + std::string(union_name) + "::" + std::string(kind.name);
    kind.make = [](void* it) -> void* { return &static_cast<T*>(it)->template emplace<K>(); };
    kind.get = [](const void* it) -> const void* {
        return std::get_if<K>(static_cast<const T*>(it));
    };
    return kind;
}

template <class T, class... K>
std::vector<UnionKind> union_kinds(std::string_view union_name, const std::variant<K...>*) {
    return {union_kind<T, K>(union_name)...};
}

template <class T>
Shape shape_of_table(const TaggedUnion& table) {
    Shape shape{Shape::Form::Union};
    shape.name = table.name;
    shape.expected = "adjacently tagged enum " + std::string(table.name);
    shape.tag = table.tag;
    shape.content = table.content;
    shape.kinds = union_kinds<T>(table.name, static_cast<const T*>(nullptr));
    for (const UnionKind& kind : shape.kinds) shape.words.push_back(kind.name);
    shape.kind_index = [](const void* it) { return static_cast<const T*>(it)->index(); };
    return shape;
}

template <class T>
Shape make_shape() {
    using Form = Shape::Form;
    constexpr auto size = static_cast<std::uint8_t>(sizeof(T) <= 8 ? sizeof(T) : 0);
    if constexpr (std::is_same_v<T, bool>) {
        return {.form = Form::Boolean, .expected = "a boolean"};
    } else if constexpr (std::is_integral_v<T>) {
        return {.form = std::is_signed_v<T> ? Form::Signed : Form::Unsigned,
                .size = size,
                .expected = (std::is_signed_v<T> ? "i" : "u") + std::to_string(8 * sizeof(T))};
    } else if constexpr (std::is_floating_point_v<T>) {
        return {.form = Form::Float, .size = size, .expected = "f" + std::to_string(8 * sizeof(T))};
    } else if constexpr (std::is_same_v<T, std::string>) {
        return {.form = Form::Text, .expected = "a string"};
    } else if constexpr (std::is_same_v<T, std::chrono::system_clock::time_point>) {
        return {.form = Form::Time, .expected = "an RFC 3339 formatted date and time string"};
    } else if constexpr (std::is_same_v<T, nlohmann::json>) {
        return {.form = Form::Generic, .expected = "a map"};
    } else if constexpr (WordEnum<T>) {
        const auto all = words(T{});
        return {.form = Form::Word, .size = size, .words = {all.begin(), all.end()}};
    } else if constexpr (List<T>) {
        return shape_of_list<T>(std::is_same_v<T, std::optional<typename Parts<T>::Element>>
                                    ? Form::Optional
                                    : Form::List);
    } else {
        return shape_of_table<T>(T::table());
    }
}

}  // namespace detail

template <class T>
const Shape& shape_of() {
    static const Shape shape = detail::make_shape<T>();
    return shape;
}

}  // namespace qv::record
