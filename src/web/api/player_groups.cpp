#include "model/player_groups.h"

#include <algorithm>

#include "base/text.h"
#include "model/fleet.h"
#include "web/route.h"
#include "web/store_reads.h"

namespace qv::web {
namespace {

struct CreateGroupBody {
    std::string name;
    std::string description;

    QV_RECORD(CreateGroupBody,
              QV_FIELD(name),
              QV_FIELD(description).defaulted());
};

struct UpdateGroupBody {
    std::optional<std::string> name;
    std::optional<std::string> description;

    QV_RECORD(UpdateGroupBody,
              QV_FIELD(name),
              QV_FIELD(description));
};

struct UpsertMemberBody {
    std::optional<std::string> client_guid;
    std::uint64_t group_bits = 0;
    std::string note;

    QV_RECORD(UpsertMemberBody,
              QV_FIELD(client_guid),
              QV_FIELD(group_bits),
              QV_FIELD(note).defaulted());
};

struct SetServerGroupsBody {
    std::vector<std::int64_t> group_ids;

    QV_RECORD(SetServerGroupsBody,
              QV_FIELD(group_ids));
};

PlayerGroup load_group(const Call& call, Storage::Id id) {
    return or_404(or_empty(call, [&](Storage& store) { return store.get_player_group(id); }),
                  "Not found");
}

Json assigned_servers(const Call& call, Storage::Id group_id) {
    Json assigned = Json::array();
    for (const auto& server : or_empty(call, [](Storage& store) { return store.get_servers(); })) {
        const auto groups = or_empty(
            call, [&](Storage& store) { return store.get_server_player_groups(server.id); });
        if (std::ranges::count(groups, group_id, &PlayerGroup::id) > 0) {
            assigned.push_back({{"id", server.id}, {"name", server.name}});
        }
    }
    return assigned;
}

Response list_player_groups(const Call& call) {
    return json({{"player_groups", record::to_value(call.storage().list_player_groups())}});
}

Response create_group(const Call& call) try {
    const auto body = call.body<CreateGroupBody>();
    const std::string_view name = trim(body.name);
    if (name.empty()) throw Failure(400, "name is required");
    return json({{"id", call.storage().create_player_group(name, body.description)}});
} catch (const StorageError& error) {
    throw Failure(409, error.what());
}

Response get_group(const Call& call) {
    const PlayerGroup group = load_group(call, call.id());
    const auto members = [&](Storage& store) { return store.list_player_group_members(group.id); };
    return json({{"player_group", record::to_value(group)},
                 {"members", value_or_empty(call, members)},
                 {"assigned_servers", assigned_servers(call, group.id)}});
}

Response update_group(const Call& call) {
    const Storage::Id id = call.id();
    const auto body = call.body<UpdateGroupBody>();

    const PlayerGroup group = load_group(call, id);
    call.storage().update_player_group(id, body.name.value_or(group.name),
                                       body.description.value_or(group.description));
    return ok();
}

Response delete_group(const Call& call) {
    call.storage().delete_player_group(call.id());
    return ok();
}

Response list_members(const Call& call) {
    const auto members = call.storage().list_player_group_members(call.id());
    return json({{"members", record::to_value(members)}});
}

Response add_member(const Call& call) try {
    const Storage::Id id = call.id();
    const auto body = call.body<UpsertMemberBody>();

    const std::string guid(trim(body.client_guid.value_or("")));
    if (guid.empty()) throw Failure(400, "client_guid is required");
    return json(
        {{"id", call.storage().upsert_player_group_member(id, guid, body.group_bits, body.note)}});
} catch (const StorageError& error) {
    throw Failure(409, error.what());
}

Response update_member(const Call& call) {
    const Storage::Id id = call.id();
    const std::string guid = call.path.text("guid");
    const auto body = call.body<UpsertMemberBody>();

    call.storage().upsert_player_group_member(id, guid, body.group_bits, body.note);
    return ok();
}

Response delete_member(const Call& call) {
    const Storage::Id id = call.id();
    call.storage().delete_player_group_member(id, call.path.text("guid"));
    return ok();
}

Response get_server_groups(const Call& call) {
    const auto groups = call.storage().get_server_player_groups(call.id());
    return json({{"player_groups", record::to_value(groups)}});
}

Response set_server_groups(const Call& call) {
    const Storage::Id id = call.id();
    call.storage().set_server_player_groups(id, call.body<SetServerGroupsBody>().group_ids);
    return ok();
}

Response get_server_users(const Call& call) {
    return json({{"users", record::to_value(call.storage().get_effective_users(call.id()))}});
}

Response get_server_known_users(const Call& call) {
    return json({{"users", record::to_value(call.storage().get_server_known_users(call.id()))}});
}

}  // namespace

RouteTable player_group_routes() {
    using enum Guard;
    static constexpr Route routes[] = {
        {"GET", "/player-groups", AdminOnly, list_player_groups, "The player groups"},
        {"POST", "/player-groups", AdminOnly, create_group, "Create a player group"},
        {"GET", "/player-groups/:id", AdminOnly, get_group, "A group with its members and servers"},
        {"PUT", "/player-groups/:id", AdminOnly, update_group, "Rename or describe a group"},
        {"DELETE", "/player-groups/:id", AdminOnly, delete_group, "Delete a group and its members"},
        {"GET", "/player-groups/:id/members", AdminOnly, list_members, "The members of a group"},
        {"POST", "/player-groups/:id/members", AdminOnly, add_member, "Add a member"},
        {"PUT", "/player-groups/:id/members/:guid", AdminOnly, update_member, "Change a member"},
        {"DELETE", "/player-groups/:id/members/:guid", AdminOnly, delete_member, "Remove a member"},
        {"GET", "/servers/:id/player-groups", AdminOnly, get_server_groups, "A server's groups"},
        {"PUT", "/servers/:id/player-groups", AdminOnly, set_server_groups,
         "Assign groups, in order"},
        {"GET", "/servers/:id/users", AdminOnly, get_server_users,
         "Players with rights on a server"},
        {"GET", "/servers/:id/known-users", AdminOnly, get_server_known_users,
         "Players known there"},
    };
    return routes;
}

}  // namespace qv::web
