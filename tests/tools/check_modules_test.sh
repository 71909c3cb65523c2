#!/usr/bin/env bash
# Runs the module order check, given as the argument, on small source trees.
set -euo pipefail
check=$1
root=$(mktemp -d)
trap 'rm -rf "$root"' EXIT

# expect accepted|rejected MODULE:INCLUDED_MODULE...
expect() {
    local expected=$1 actual=accepted tree dependency
    shift
    tree=$(mktemp -d -p "$root")
    for dependency in "$@"; do
        mkdir -p "$tree/${dependency%:*}"
        echo "#include \"${dependency#*:}/a.h\"" >>"$tree/${dependency%:*}/a.cpp"
    done
    "$check" "$tree" 2>/dev/null || actual=rejected
    [ "$actual" = "$expected" ] || { echo "$*: $actual, expected $expected" && exit 1; }
}

expect accepted web:base web:web sync/client:sync/handlers sync/handlers:sync/protocol
expect rejected base:web
expect rejected base:base/../web
expect rejected sync/client:sync/handlers sync/handlers:hub hub:sync/client
expect rejected unknown:base
