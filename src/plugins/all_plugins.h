#pragma once

#include <memory>
#include <vector>

#include "plugins/support/built_in_plugin.h"

namespace qv {

// Every plugin, new and with its default settings, in the order in which they are registered.
std::vector<std::unique_ptr<BuiltInPlugin>> make_plugins();

}  // namespace qv
