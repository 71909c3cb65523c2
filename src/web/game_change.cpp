#include "web/game_change.h"

#include "rcon/changes.h"

namespace qv::web {

void run_audited_change(const Call& call, std::string_view action, const std::string& detail,
                        const std::function<void()>& change) {
    try {
        change();
    } catch (const rcon::RefusedError& refusal) {
        throw Failure(400, refusal.what());
    } catch (const RconPasswordError&) {
        throw;
    } catch (const Error&) {
        call.audit(action, detail);
        throw;
    }
    call.audit(action, detail);
}

}  // namespace qv::web
