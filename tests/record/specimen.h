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

    QV_RECORD(Item,
              QV_FIELD(name),
              QV_FIELD(note),
              QV_FIELD(level).defaulted());
};

struct Stop {
    bool operator==(const Stop&) const = default;

    QV_KIND(Stop);
};
struct Move {
    std::string map;
    std::optional<std::int32_t> steps;
    bool operator==(const Move&) const = default;

    QV_RECORD(Move,
              QV_FIELD(map),
              QV_FIELD(steps).omit_absent());
};
struct Take : Item {
    QV_KIND(Take);
};
struct Order : std::variant<Stop, Move, Take> {
    QV_UNION(Order, "type", "params");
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

    QV_RECORD(Specimen,
              QV_FIELD(flag),
              QV_FIELD(port),
              QV_FIELD(score),
              QV_FIELD(id),
              QV_FIELD(bits),
              QV_FIELD(load),
              QV_FIELD(delay).defaulted(),
              QV_FIELD(name),
              QV_FIELD(password).secret(),
              QV_FIELD(when),
              QV_FIELD(scope),
              QV_FIELD(note),
              QV_FIELD(items),
              QV_FIELD(order),
              QV_FIELD(data),
              QV_FIELD(settings).object().omit_absent().defaulted(),
              QV_FIELD(tags).omit_absent().defaulted());
};

}  // namespace qv::record
