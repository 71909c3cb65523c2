#pragma once

#include <vector>

#include "core/clients.h"
#include "core/event.h"

// Events that have no log line of their own, derived from logged events and the player table.
namespace qv {

// Turns a kill or hit between team mates into a team kill or team hit, and removes the attacker
// when it is not a player (a fall, for example). Other events are returned unchanged.
Event classify_team_event(Event event, const EventRegistry& events, const Clients& clients);

// The flag pickup, drop, return or capture that the event stands for, if any.
std::vector<Event> derive_flag_events(const Event& event, const EventRegistry& events);

}  // namespace qv
