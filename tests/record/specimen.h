#pragma once

#include <optional>
#include <string>
#include <variant>
#include <vector>

#include "base/time.h"
#include "record/json.h"

// A record with every kind of field.
namespace qv::record {

enum class Scope : std::uint8_t { Local, Global };
constexpr auto words(Scope) {
    return std::to_array<std::string_view>({"local", "global"});
}

struct Item {
    std::string name;
    std::optional<std::string> note;
    std::uint8_t level = 1;
    bool operator==(const Item&) const = default;

    static constexpr auto table() {
        return record::table("Item", field("name", &Item::name), field("note", &Item::note),
                             field("level", &Item::level).defaulted());
    }
};

struct Stop {
    bool operator==(const Stop&) const = default;
};
struct Move {
    std::string map;
    std::optional<std::int32_t> steps;
    bool operator==(const Move&) const = default;
};
struct Order : std::variant<Stop, Move, Item> {
    using variant::variant;

    static constexpr auto table() {
        return record::tagged_union("Order", "type", "params", kind<Stop>("Stop"),
                                    kind<Move>("Move", field("map", &Move::map),
                                               field("steps", &Move::steps).omit_absent()),
                                    kind<Item>("Take"));
    }
};

struct Specimen {
    bool flag = false;
    std::uint16_t port = 0;
    std::int32_t score = 0;
    std::int64_t id = 0;
    std::uint64_t bits = 0;
    float load = 0;
    double delay = 0.33;
    std::string name;
    std::string password;
    Time when;
    Scope scope = Scope::Local;
    std::optional<std::string> note;
    std::vector<Item> items;
    Order order;
    Json data;
    std::optional<Json> settings;
    std::vector<std::string> tags = {"new"};
    bool operator==(const Specimen&) const = default;

    static constexpr auto table() {
        using S = Specimen;
        return record::table(
            "Specimen", field("flag", &S::flag), field("port", &S::port), field("score", &S::score),
            field("id", &S::id), field("bits", &S::bits), field("load", &S::load),
            field("delay", &S::delay).defaulted(), field("name", &S::name),
            field("password", &S::password).secret(), field("when", &S::when),
            field("scope", &S::scope), field("note", &S::note), field("items", &S::items),
            field("order", &S::order), field("data", &S::data),
            field("settings", &S::settings).object().omit_absent().defaulted(),
            field("tags", &S::tags).omit_absent().defaulted());
    }
};

}  // namespace qv::record
