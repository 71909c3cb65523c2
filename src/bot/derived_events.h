#pragma once

#include <vector>

#include "core/clients.h"
#include "core/event.h"

// Plugins wait for events that no line of the game log gives directly. These are made here, from
// what the log does give and from the table of players.
namespace qv {

// A kill or a hit as it counts: among team mates it is a team kill or a team hit instead, so that
// nobody's statistics take it for the other, and who falls to his death has no killer. Every other
// event comes back as it is.
Event classify_team_event(Event event, const EventRegistry& events, const Clients& clients);

// What the event means besides: a flag taken, dropped, returned or captured.
std::vector<Event> derive_flag_events(const Event& event, const EventRegistry& events);

}  // namespace qv
