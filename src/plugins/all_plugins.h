#pragma once

#include <memory>
#include <vector>

#include "plugins/support/built_in_plugin.h"

namespace qv {

// Creates all plugins with their default settings, in registration order.
std::vector<std::unique_ptr<BuiltInPlugin>> make_plugins();

}  // namespace qv
