#!/usr/bin/env bash
# Installs the npm packages of the web interface unless they are up to date. All build directories
# share ui/node_modules, so concurrent calls take turns.
set -euo pipefail
cd "$(dirname "$0")/../ui"

exec {lock}<.
flock "$lock"

installed=node_modules/.package-lock.json # npm writes it last
for input in package.json package-lock.json .npmrc; do
    if [ "$input" -nt "$installed" ]; then
        npm ci --include=dev --loglevel error # even with NODE_ENV=production
        break
    fi
done
