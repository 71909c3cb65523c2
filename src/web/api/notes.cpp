#include "model/accounts.h"
#include "web/route.h"

namespace qv::web {
namespace {

struct NoteBody {
    std::string content;

    QV_RECORD(NoteBody,
              QV_FIELD(content));
};

// A store error is reported: shown as an empty note, it would be saved over the real one.
Response get_note(const Call& call) {
    const auto note = call.storage().get_admin_note(call.claims.user_id);
    return json({{"content", note ? note->content : ""}});
}

Response save_note(const Call& call) {
    call.storage().save_admin_note(call.claims.user_id, call.body<NoteBody>().content);
    return json({{"ok", true}});
}

}  // namespace

RouteTable note_routes() {
    using enum Guard;
    static constexpr Route routes[] = {
        {"GET", "/notes", AuthUser, get_note, "The caller's personal note"},
        {"PUT", "/notes", AuthUser, save_note, "Replace the caller's personal note"},
    };
    return routes;
}

}  // namespace qv::web
