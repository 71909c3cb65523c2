#include "core/event.h"

#include <gtest/gtest.h>

#include "base/error.h"

namespace qv {
namespace {

TEST(EventRegistry, maps_keys_and_types_both_ways) {
    EventRegistry events;
    const EventId first = *events.get_id("EVT_EXIT");
    EXPECT_EQ(events.get_id("EVT_CLIENT_SAY")->value, first.value + 8);
    EXPECT_EQ(events.get_id("EVT_CLIENT_SPAWN")->value, first.value + 55);
    EXPECT_EQ(events.get_id("evt_client_say"), std::nullopt);
    EXPECT_EQ(events.get_key({first.value + 21}), "EVT_CLIENT_KILL_TEAM");
    EXPECT_EQ(events.get_key({0}), "");
    EXPECT_EQ(events.get_key({first.value + 56}), "");

    EXPECT_EQ(events.create_event("EVT_EXIT", "Another name"), first);
    const EventId own = events.create_event("EVT_OWN", "Own");
    EXPECT_EQ(events.get_key(own), "EVT_OWN");
}

TEST(EventRegistry, makes_events_of_known_keys_only) {
    const EventRegistry events;
    const Event event = events.make("EVT_CLIENT_SAY", Text{"hi"}, 3);
    EXPECT_EQ(events.get_key(event.event_type), "EVT_CLIENT_SAY");
    EXPECT_EQ(event.client_id, 3);
    EXPECT_EQ(event.target_id, std::nullopt);
    EXPECT_EQ(*event.text(), "hi");
    EXPECT_EQ(event.kill(), nullptr);
    EXPECT_THROW(events.make("EVT_NONE"), Error);
}

template <const char* key>
constexpr bool compiles_as_key =
    requires { typename std::bool_constant<EventKey(key).text().empty()>; };
constexpr char correct_key[] = "EVT_CLIENT_SAY";
constexpr char misspelt_key[] = "EVT_CLIENT_SAYS";
static_assert(compiles_as_key<correct_key> && !compiles_as_key<misspelt_key>);

}  // namespace
}  // namespace qv
