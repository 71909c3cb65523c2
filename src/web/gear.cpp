#include "web/gear.h"

#include <algorithm>

#include "base/text.h"

namespace qv::web {
namespace {

struct Slot {
    std::string_view name;
    std::string_view category;  // empty: that of the weapon
};

constexpr Slot slots[] = {
    {"Sidearm", "sidearm"}, {"Primary", ""},    {"Secondary", "grenade"}, {"Grenade", "grenade"},
    {"Item 1", "item"},     {"Item 2", "item"}, {"Item 3", "item"},
};

struct Item {
    char letter;
    std::string_view name;
    std::string_view category = "rifle";  // when it is the primary weapon
};

constexpr Item items[] = {
    {'F', "Beretta 92FS"},
    {'G', "Desert Eagle"},
    {'H', "SPAS-12", "shotgun"},
    {'I', "MP5K", "smg"},
    {'J', "UMP45", "smg"},
    {'K', "HK69", "launcher"},
    {'L', "LR-300ML"},
    {'M', "G36"},
    {'N', "PSG-1", "sniper"},
    {'O', "HE Grenade"},
    {'Q', "Smoke Grenade"},
    {'R', "Kevlar Vest"},
    {'S', "NVGs"},
    {'T', "Medkit"},
    {'U', "Silencer"},
    {'V', "Laser Sight"},
    {'W', "Kevlar Helmet"},
    {'X', "Extra Ammo"},
    {'Z', "SR-8", "sniper"},
    {'a', "AK-103"},
    {'c', "Negev"},
    {'e', "M4A1"},
    {'f', "Glock"},
    {'g', "Colt 1911"},
    {'h', "MAC-11", "smg"},
    {'i', "FR-F1", "sniper"},
    {'j', "Benelli M4", "shotgun"},
    {'k', "FNP45", "smg"},
    {'l', "Magnum"},
};

}  // namespace

Json decode_gear(std::string_view letters) {
    Json loadout = Json::array();
    for (const Slot& slot : slots) {
        if (letters.empty()) break;
        const Item* item = std::ranges::find(items, letters.front(), &Item::letter);
        letters.remove_prefix(first_character(letters).length);
        if (item == std::end(items)) continue;
        loadout.push_back({{"slot", slot.name},
                           {"code", std::string(1, item->letter)},
                           {"name", item->name},
                           {"category", slot.category.empty() ? item->category : slot.category}});
    }
    return loadout;
}

}  // namespace qv::web
