#!/usr/bin/env bash
# Installs the Debian packages named as arguments, waiting while another apt is running. Needs root.
set -euo pipefail
export LC_ALL=C DEBIAN_FRONTEND=noninteractive

# apt's own DPkg::Lock::Timeout covers neither the lock of the lists nor that of the downloads.
apt_get() {
    local errors lock announced='' deadline=$((SECONDS + 1800))
    until { errors=$(apt-get -q "$@" 2>&1 >&3 3>&-); } 3>&1; do
        if ! lock=$(grep -om 1 'Could not get lock .*' <<<"$errors") || [ $SECONDS -gt $deadline ]; then
            echo "$errors" >&2
            exit 1
        fi
        [ "$lock" = "$announced" ] || echo "== Waiting for another apt: $lock"
        announced=$lock
        sleep 5
    done
    [ -z "$errors" ] || echo "$errors" >&2
}

apt_get update
apt_get install -y --no-install-recommends "$@"
