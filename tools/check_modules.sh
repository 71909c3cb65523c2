#!/usr/bin/env bash
# Checks the includes below a source directory against the module order: a module may include
# modules of earlier rows and of its own row, without cycles.
set -euo pipefail
cd "${1:?usage: check_modules.sh SOURCE_DIRECTORY}"

rows='
base
record
net
model
config
storage
rcon
core
parsers/urbanterror
sync/protocol
gamefiles
host
update
plugins
bot
sync/master sync/client sync/handlers hub
maprepo mapscan aibug
web
main
'

# Reports violations on standard error and prints "includer included" for each dependency.
# shellcheck disable=SC2016 # the dollar signs belong to awk
dependencies() {
    find . \( -name '*.h' -o -name '*.cpp' \) -printf '%P\0' | xargs -0 awk -v rows="$rows" '
        function module_of(path,    name) {
            for (name in row) if (index(path, name "/") == 1) return name
            return ""
        }
        function report(message) {
            printf "%s:%d: %s\n", FILENAME, FNR, message > "/dev/stderr"
            failed = 1
        }
        BEGIN {
            row_count = split(rows, lines, "\n")
            for (i = 1; i <= row_count; i++) {
                for (j = split(lines[i], names, " "); j > 0; j--) row[names[j]] = i
            }
        }
        FNR == 1 {
            from = module_of(FILENAME)
            if (from == "") report("the file belongs to no known module")
        }
        from != "" && /^ *# *include *"/ {
            split($0, parts, "\"")
            to = module_of(parts[2])
            if (to == "" || index(parts[2], "..")) report("the include must start with its module")
            else if (row[to] > row[from]) report(from " must not include " to)
            else print from, to
        }
        END { exit failed }'
}

# tsort fails on a cycle and names its modules.
dependencies | tsort >/dev/null
