#pragma once

namespace qv {

// Runs the executable anew, with the same arguments, in place of this process: its number, standard
// streams and working directory stay. A newer file under the executable's name is the one that is
// run. Throws Error when that fails; the process then goes on.
[[noreturn]] void restart_process();

}  // namespace qv
