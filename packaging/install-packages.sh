#!/usr/bin/env bash
# Installs the missing ones of the Debian packages named as arguments, waiting while another apt is
# running. An argument can name alternatives, as in a package's dependencies.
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

# Only apt knows which packages provide others. Without sources, it sees installed ones only, and
# lists those that an interrupted installation has not configured.
if plan=$(apt-get -s -o Dir::Etc::SourceList=/dev/null -o Dir::Etc::SourceParts=/dev/null \
    satisfy "$@" 2>/dev/null) &&
    ! grep -qFf <(printf 'Conf %s \n' "${@%% *}") <<<"$plan"; then exit 0; fi
if [ "$(id -u)" -ne 0 ]; then
    command -v sudo >/dev/null &&
        exec sudo -p "== Installing packages needs root. Password for %p: " "$0" "$@"
    echo "sudo is not available: run this command as root first: $0 ${*@Q}" >&2
    exit 1
fi
echo "== Installing packages"
apt_get update
apt_get satisfy -y --no-remove --no-install-recommends "$@"
