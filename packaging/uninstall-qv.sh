#!/usr/bin/env bash
# Removes what install-qv.sh and Quorvane have put on this host. Debian packages stay.
set -euo pipefail
shopt -s nullglob

readonly data_root=/var/lib/quorvane unit_dir=/etc/systemd/system
target='' only_user='' confirmed=false remove_gameserver=false
removed=() # the directories of the services that are removed
declare -A kept=() # the directories of games that another bot uses

usage() {
    cat >&2 <<'TEXT'
Usage: uninstall-qv.sh (--all | UNIT) [-y] [--remove-gameserver] [--only-user USER]

Removes services together with their configuration, certificates and databases.

  UNIT                 quorvane-standalone, quorvane-master, quorvane-client-NAME,
                       quorvane-hub (with its bots) or qv-client@SLUG (one bot of a hub)
  -y                   do not ask for confirmation
  --remove-gameserver  also remove their game servers
  --only-user USER     leave the services of other users alone
TEXT
    exit 2
}

fail() {
    echo "uninstall-qv.sh: $*" >&2
    exit 1
}

parse_arguments() {
    while [ $# -gt 0 ]; do
        case $1 in
        -y) confirmed=true ;;
        --remove-gameserver) remove_gameserver=true ;;
        --only-user)
            [ $# -ge 2 ] || usage
            only_user=$2
            shift
            ;;
        --all | [a-z]*)
            [ -z "$target" ] || usage
            target=${1%.service}
            ;;
        *) usage ;;
        esac
        shift
    done
    [ -n "$target" ] || usage
}

# setting FILE KEY
setting() { sed -n "s/^$2=//p" "$1" 2>/dev/null || true; }

is_installed_unit() { grep -qs '^# Installed by install-qv.sh' "$unit_dir/$1"; }
is_selected() { [[ -z $only_user || $1 == "$only_user" ]]; }

# files_of USER FILE...: the unit files and drop-ins among them that name the user.
files_of() {
    [ $# -eq 1 ] || grep -lsxF "User=$1" "${@:2}" || true
}

remove_unit() {
    echo "Removing $1"
    systemctl disable --quiet "$1" || true
    systemctl stop "$1" || true
    systemctl reset-failed "$1" 2>/dev/null || true
    rm -rf "${unit_dir:?}/$1" "$unit_dir/$1.d"
}

# as_user USER COMMAND...: the user can take over the command, so it gets no access to the terminal.
as_user() { setsid -w runuser -u "$1" -- "${@:2}" </dev/null 2> >(cat >&2) | cat; }

# remove_as USER PATH: for paths that the user controls, which root must not trust.
remove_as() {
    as_user "$1" rm -rf -- "$2" || echo "Could not remove all of $2" >&2
}

# names_file_in DIRECTORY TEXT: whether a quoted path in the text leads there.
names_file_in() {
    local path
    while read -r path; do
        [[ $(realpath -m -- "${path:1}") != "$1"/* ]] || return 0
    done < <(grep -aoE "\"/[^\"]*|'/[^']*" <<<"$2")
    return 1
}

# keep_game DIRECTORY: whether another bot's qv.toml names a file there, or cannot be read.
keep_game() {
    local game config directory text
    [ -n "$1" ] || return 1
    game=$(realpath -m -- "$1")
    [ -z "${kept[$game]:-}" ] || return 0
    for config in "$data_root"/{*,hub/clients/*}/qv.toml; do
        for directory in "${removed[@]}"; do
            [[ $config != "$directory"/* ]] || continue 2
        done
        if ! text=$(as_user "$(stat -c %U "${config%/*}")" cat "$config") ||
            names_file_in "$game" "$text"; then
            echo "Keeping $game: $config may name it"
            kept[$game]=true
            return 0
        fi
    done
    return 1
}

# remove_game_files USER DIRECTORY
remove_game_files() {
    local home
    home=$(getent passwd "$1" | cut -d : -f 6)
    [[ $2 == /* && -d $2/q3ut4 && $home/ != "$(realpath "$2")"/* ]] || return 0
    ! keep_game "$2" || return 0
    remove_as "$1" "$2"
}

# remove_game DROP_IN
remove_game() {
    local user directory
    user=$(setting "$1" User)
    directory=$(setting "$1" WorkingDirectory)
    ! keep_game "$directory" || return 0
    remove_unit "$(basename "${1%.d/*}")"
    remove_game_files "$user" "$directory"
}

# remove_game_of_bot USER DIRECTORY
remove_game_of_bot() {
    local state unit drop_in
    $remove_gameserver || return 0
    state=$(as_user "$1" cat "$2/state/urt-install.json" 2>/dev/null) || return 0
    unit=$(jq -r .service_name <<<"$state") || return 0
    for drop_in in $(files_of "$1" "$unit_dir"/urt@*.service.d/override.conf); do
        [ "$drop_in" != "$unit_dir/$unit.d/override.conf" ] || remove_game "$drop_in"
    done
    remove_game_files "$1" "$(jq -r .install_path <<<"$state")"
}

# remove_all_games ROLE
remove_all_games() {
    local drop_in
    $remove_gameserver || return 0
    for drop_in in $(files_of "qv-$1" "$unit_dir"/urt@*.service.d/override.conf); do
        remove_game "$drop_in"
    done
    keep_game "$data_root/$1" || rm -rf "${data_root:?}/$1"
}

# remove_hub_bot UNIT
remove_hub_bot() {
    local drop_in slug=${1#*@}
    slug=${slug%.service}
    remove_unit "$1"
    remove_game_of_bot qv-hub "$data_root/hub/clients/$slug"
    remove_as qv-hub "$data_root/hub/clients/$slug"
    $remove_gameserver || return 0
    # The bot has no record of a game server whose installation failed or was done separately.
    for drop_in in $(files_of qv-hub "$unit_dir/urt@$slug.service.d/override.conf"); do
        remove_game "$drop_in"
    done
    remove_game_files qv-hub "$data_root/hub/urbanterror/$slug"
}

remove_hub_files() {
    local directory
    for directory in "$unit_dir"/qv-client@?*.service.d; do
        remove_hub_bot "$(basename "$directory" .d)"
    done
    rm -f "$unit_dir/qv-client@.service"
    remove_all_games hub
    [ -d "$data_root/hub" ] || return 0
    remove_as qv-hub "$data_root/hub/urbanterror/.cache"
    find "$data_root/hub" -mindepth 1 -maxdepth 1 \( ! -name urbanterror -o -empty \) -exec rm -rf {} +
}

# directory_of UNIT
directory_of() {
    local name=${1#quorvane-}
    name=${name%.service}
    name=${name/#qv-client@/hub/clients/}
    echo "$data_root/${name/#client-/qv-}"
}

# remove_service UNIT: also what an installation left that failed before it wrote the unit.
remove_service() {
    local directory user
    directory=$(directory_of "$1")
    user=$(owner_of "$1")
    if is_installed_unit "$1"; then remove_unit "$1"; fi
    if [ "$1" = quorvane-hub.service ]; then
        remove_hub_files
    else
        remove_game_of_bot "$user" "$directory"
        rm -rf "$directory"
    fi
}

# owner_of UNIT: prints nothing when there is no such service.
owner_of() {
    if [[ $1 =~ ^qv-client@[A-Za-z0-9_][A-Za-z0-9._-]*\.service$ ]]; then
        setting "$unit_dir/$1.d/install.conf" User
    elif [[ ! $1 =~ ^quorvane-(standalone|master|hub|client-[a-z0-9-]+)\.service$ ]]; then
        return 0
    elif is_installed_unit "$1"; then
        setting "$unit_dir/$1" User
    else
        stat -c %U "$(directory_of "$1")" 2>/dev/null || true
    fi
}

selected_units() {
    local path name
    if [ "$target" != --all ]; then
        echo "$target.service"
        return
    fi
    for path in "$unit_dir"/quorvane-*.service "$data_root"/*; do
        name=$(basename "$path" .service)
        name=${name#quorvane-}
        echo "quorvane-${name/#qv-/client-}.service"
    done | sort -u
}

# A user stays while it has a service, a game server or game files.
remove_unused_user() {
    local user=qv-$1 home=$data_root/$1
    [ "$(getent passwd "$user" | cut -d : -f 6)" = "$home" ] || return 0
    [ -z "$(files_of "$user" "$unit_dir"/quorvane-*.service)" ] || return 0
    rm -f "/etc/sudoers.d/$user"-{self-removal,game-servers,hub}
    [ "$target" != --all ] || remove_all_games "$1"
    if [ -n "$(files_of "$user" "$unit_dir"/urt@*.service.d/override.conf)" ] ||
        { [ -d "$home" ] && ! rmdir "$home" 2>/dev/null; }; then
        echo "Keeping the user $user and its game servers"
        return
    fi
    userdel "$user" || echo "Could not remove the user $user" >&2
}

remove_unused_shared_files() {
    local rules=(/etc/sudoers.d/qv-*-self-removal)
    local games=(/etc/sudoers.d/qv-*-game-servers "$unit_dir"/urt@?*.service.d)
    [ ${#rules[@]} -gt 0 ] || rm -rf /usr/local/lib/quorvane
    if [ ${#games[@]} -eq 0 ] && is_installed_unit urt@.service; then rm "$unit_dir/urt@.service"; fi
    if rmdir "$data_root" 2>/dev/null; then rm -f /usr/local/sbin/uninstall-qv.sh; fi
}

confirm() {
    local answer
    ! $confirmed || return 0
    read -rp "Remove ${*:-the remaining files} with all data? [y/N] " answer </dev/tty || true
    [[ ${answer:-} == [yY]* ]] || fail "nothing was removed"
}

main() {
    local unit owner role units=()
    parse_arguments "$@"
    [ "$(id -u)" -eq 0 ] || fail "run this script as root"
    PATH=$PATH:/usr/sbin
    cd /
    while read -r unit; do
        owner=$(owner_of "$unit")
        if [ -n "$owner" ] && is_selected "$owner"; then units+=("$unit"); fi
    done < <(selected_units)
    [[ $target == --all || ${#units[@]} -gt 0 ]] || fail "$target is not an installed Quorvane service"
    confirm "${units[@]}"
    for unit in "${units[@]}"; do removed+=("$(directory_of "$unit")"); done

    for unit in "${units[@]}"; do
        if [[ $unit == qv-client@* ]]; then remove_hub_bot "$unit"; else remove_service "$unit"; fi
    done
    for role in standalone master client hub; do
        if is_selected "qv-$role"; then remove_unused_user "$role"; fi
    done
    remove_unused_shared_files
    systemctl daemon-reload
    echo "Done"
}

main "$@"
