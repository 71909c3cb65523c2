#!/usr/bin/env bash
# Installs Quorvane as a systemd service on Debian 12 or 13.
set -euo pipefail

# publish.sh replaces these two lines, so that the published script needs no other file.
update_url=
asset() { cat "$source_dir/$1"; }

# A proxy cannot reach a master on this host.
no_proxy=${no_proxy:-${NO_PROXY:-}}
[ "$no_proxy" = '*' ] || export no_proxy=localhost,127.0.0.1,::1,$no_proxy

readonly data_root=/var/lib/quorvane unit_dir=/etc/systemd/system
source_dir=$(dirname "$(realpath "${BASH_SOURCE[0]:-.}")")
role='' name_hint='' executable='' channel=beta master='' key='' name='' public_address='' user='' add_urt=false
given=() # the options with a value that are on the command line

usage() {
    cat <<'TEXT'
Usage: install-qv.sh standalone [--channel CHANNEL] [--user USER]
       install-qv.sh master --public-address ADDRESS [--channel CHANNEL]
       install-qv.sh client --master URL [--key KEY] [--name NAME] [--add-urt | --user USER]
       install-qv.sh hub --master URL [--key KEY] [--name NAME]
       install-qv.sh --add-urt

  --executable FILE         install this file instead of the update server's build
  --update-url URL          the update server
  --channel CHANNEL         production, beta (default), alpha or dev; for a hub or client bot it is
                            set on the master
  --public-address ADDRESS  the host name or IP address at which bots and hubs reach the master
  --master URL              the master's web interface, such as https://master.example.org
  --key KEY                 the quick-connect key from the master's web interface. Only for scripts:
                            every user of this host can read it here, and sudo logs it
  --name NAME               the name shown on the master; default: the host name
  --add-urt                 let the client bots run game servers as services; a hub always can
  --user USER               run as this existing user, to look after that user's game server;
                            such a bot gets no sudo rules

Missing values are asked for on a terminal. A second run replaces the executable and the units,
and keeps the configuration, the certificates and the data. To pair a host again, or to give a master
another address, rename its qv.toml first; the database is kept.
TEXT
}

say() { printf '== %s\n' "$*"; }
warn() { printf 'install-qv.sh: warning: %s\n' "$*" >&2; }

fail() {
    printf 'install-qv.sh: %s\n' "$*" >&2
    exit 1
}

parse_arguments() {
    local variable
    while [ $# -gt 0 ]; do
        case $1 in
        standalone | master | client | hub)
            [ -z "$role" ] || fail "name one role, not $role and $1"
            role=$1
            ;;
        --add-urt) add_urt=true ;;
        --executable | --update-url | --channel | --public-address | --master | --key | --name | --user)
            [ $# -ge 2 ] || fail "$1 needs a value"
            given+=("$1")
            variable=${1#--}
            printf -v "${variable//-/_}" %s "$2"
            shift
            ;;
        -h | --help)
            usage
            exit 0
            ;;
        *) fail "unknown argument '$1'; see --help" ;;
        esac
        shift
    done
    update_url=${update_url%/}
}

is_given() { [[ " ${given[*]} " == *" $1 "* ]]; }

# refuse_options REASON OPTION...
refuse_options() {
    local option
    for option in "${@:2}"; do
        ! is_given "$option" || fail "$option $1"
    done
}

# require VARIABLE PROMPT: asks on the terminal unless the variable is set. Standard input may be
# this script itself.
require() {
    if [ -z "${!1}" ] && { : </dev/tty; } 2>/dev/null; then read -rp "$2: " "$1" </dev/tty; fi
    [ -n "${!1}" ] || fail "missing: $2; see --help"
}

is_secure_url() {
    [[ $1 == https://* || $1 =~ ^http://(localhost|127\.[0-9.]+|\[::1\])(:[0-9]+)?(/|$) ]]
}

# Sets unit, directory, user, home and name_hint. Each role has its own user, so that a game server
# cannot read the keys of a master on the same host.
choose_names() {
    local slug
    require role "The role (standalone, master, client or hub)"
    [[ $role =~ ^(standalone|master|client|hub)$ ]] || fail "unknown role '$role'"
    name=${name:-$(uname -n)}
    home=$data_root/$role
    directory=$home
    unit=quorvane-$role.service
    if [ "$role" = client ]; then
        name_hint=' Another bot needs a --name of its own.'
        slug=$(LC_ALL=C tr -cs 'A-Za-z0-9' - <<<"${name,,}" | cut -c 1-64 | sed 's/^-//; s/-$//')
        [ -n "$slug" ] || fail "the name needs an ASCII letter or a digit"
        directory=$data_root/qv-$slug # the bot derives its game server's slug from this name
        unit=quorvane-client-$slug.service
    fi
    if [ -z "$user" ] && [ -f "$unit_dir/$unit" ]; then
        user=$(sed -n 's/^User=//p' "$unit_dir/$unit")
    fi
    user=${user:-qv-$role}
}

check_role_options() {
    case $role in
    standalone) refuse_options "is not for a standalone bot" --public-address --master --key --name ;;
    master) refuse_options "is not for a master" --master --key --name ;;
    client | hub)
        refuse_options "is not for a $role" --public-address
        refuse_options "is not for a $role: its update channel is set on the master" --channel
        ;;
    esac
}

# configured TABLE KEY [DEFAULT]: a value of the installed qv.toml, without its quotes. The service
# user can write anything there.
configured() {
    local value=''
    if [ -f "$directory/qv.toml" ]; then
        value=$(as_user cat "$directory/qv.toml" |
            sed -nE "/^\s*\[$1\]/,/^\s*\[/ s/^\s*$2\s*=\s*(\"([^\"]*)\"|'([^']*)'|(\w+)).*/\2\3\4/p" |
            tr -d '[:cntrl:]')
    fi
    printf '%s\n' "${value:-${3:-}}"
}

# refuse_change OPTION VALUE TABLE KEY [DEFAULT]
refuse_change() {
    [ "$2" = "$(configured "${@:3}")" ] ||
        refuse_options "would be ignored: change $4 in [$3] of $directory/qv.toml instead" "$1"
}

# A second run keeps qv.toml, so the options that go into it would have no effect.
check_second_run() {
    local steps="run 'sudo mv -T --backup=t $directory/qv.toml $directory/qv.toml.old' and repeat this command.
The database is kept, and the other settings start from their defaults.
If no new qv.toml is written, rename the old one back: the service cannot start without it."
    refuse_options "would be ignored: this $role is paired already. To update it, leave out --master and --key.$name_hint
To pair it again, $steps" --master --key
    [ "$public_address" = "$(configured server public_ip)" ] ||
        refuse_options "would be ignored: this master has another address.
To change it, $steps" --public-address
    [ "$role" != hub ] || refuse_change --name "$name" hub hub_name
    refuse_change --update-url "$update_url" update url
    refuse_change --channel "$channel" update channel beta
    channel=$(configured update channel beta) # for the download
}

check_options() {
    [[ -z $update_url || $update_url =~ ^https?:// ]] || fail "'$update_url' is not an http or https URL"
    if [ "$user" != "qv-$role" ]; then
        [[ $role =~ ^(standalone|client)$ ]] || fail "--user is for a standalone or client bot"
        [[ $user =~ ^[A-Za-z_][A-Za-z0-9._-]*$ && $(id -u "$user") -gt 0 ]] ||
            fail "--user needs an existing user other than root"
    fi
    if $add_urt && [[ ! $user =~ ^qv-(client|hub)$ ]]; then
        fail "--add-urt is for a hub, or a client bot without --user"
    fi
    if [ -e "$directory" ] && [ "$(stat -c %U "$directory")" != "$user" ]; then
        fail "$directory belongs to another user than $user.$name_hint To hand it over,
run 'sudo systemctl stop $unit; sudo chown -R $user: $directory' and repeat this command"
    fi
    [ ! -f "$directory/qv.toml" ] || check_second_run
    [[ $channel =~ ^(production|beta|alpha|dev)$ ]] || fail "unknown channel '$channel'"
    if [ -z "$update_url" ] && [ ! -f "$directory/quorvane" ]; then
        require executable "The path of the quorvane executable"
    fi
    [ -z "$executable" ] || executable=$(realpath -e "$executable")
}

ask_for_configuration() {
    case $role in
    master)
        require public_address "The address at which bots and hubs reach this master"
        [[ $public_address =~ ^([A-Za-z0-9.-]+|[0-9A-Fa-f]*:[0-9A-Fa-f.]*:[0-9A-Fa-f:.]*)$ ]] ||
            fail "'$public_address' is not a host name or an IP address"
        ;;
    client | hub)
        require master "The address of the master's web interface"
        require key "The quick-connect key"
        [[ $master == *://* ]] || master=http://$master
        is_secure_url "$master" ||
            warn "$master is plain http: this host's private key will cross the network unencrypted"
        ;;
    esac
}

install_packages() {
    local packages
    mapfile -t packages < <(asset runtime-packages.txt)
    asset install-packages.sh >"$work/install-packages.sh"
    bash "$work/install-packages.sh" "${packages[@]}"
    # Those that came with the build packages would be removed with them. Debian 13 has renamed some.
    mapfile -t packages < <(asset runtime-packages.txt | sed 's/+/[+]/g; s/.*/^&(t64)?$/')
    apt-mark manual "${packages[@]}" >/dev/null || true
}

# check_port TABLE DEFAULT_PORT: fails when another program listens where the service will.
check_port() {
    local port address own_pid listeners
    port=$(configured "$1" port "$2")
    address=$(configured "$1" bind_address 0.0.0.0)
    own_pid=$(systemctl show --value -p MainPID "$unit")
    listeners=$(ss -Hltnp | awk -v port="$port" -v address="$address" -v own="pid=$own_pid," '
        { host = $4; sub(/:[0-9]+$/, "", host) }
        $4 == host ":" port && !index($6, own) &&
            (host == "*" || host == "0.0.0.0" || host == address ||
             (address == "0.0.0.0" && host !~ /^\[/)) { print $4, $6 }')
    [ -z "$listeners" ] ||
        fail "TCP port $port is taken; stop the program that uses it, or give it another port: $listeners"
}

# The service keeps running when it cannot listen, so its state would not show the conflict.
check_ports() {
    [[ $role =~ standalone|master ]] || return 0
    [ "$(configured web enabled)" = false ] || check_port web 2727
    [ "$role" != master ] || check_port master 9443
}

download_executable() {
    local url=$update_url/$channel/quorvane
    is_secure_url "$url" || warn "$update_url is plain http: the download can be tampered with"
    say "Downloading $url"
    curl -fsSLg --proto-redir =https -o "$work/quorvane" "$url"
    curl -fsSLg --proto-redir =https -o "$work/digest" "$url.sha256"
    [ "$(sha256sum <"$work/quorvane" | cut -c 1-64)" = "$(head -c 64 "$work/digest")" ] ||
        fail "the download does not match $url.sha256"
    executable=$work/quorvane
}

# The user controls the contents of its directory, links included, so root never writes there. It can
# also take over the command, which therefore gets no access to root's terminal.
as_user() { setsid -w runuser -u "$user" -- "$@" 2> >(cat >&2) | cat; }

# write_user_file NAME MODE: from standard input, atomically.
write_user_file() {
    as_user install -D -m "$2" /dev/null "$directory/$1.new"
    as_user dd status=none bs=1M conv=fsync of="$directory/$1.new"
    as_user mv -fT "$directory/$1.new" "$directory/$1"
}

create_user() {
    install -d -m 755 "$data_root"
    if ! id "$user" >/dev/null 2>&1; then
        useradd --system --user-group --home-dir "$home" --shell /usr/sbin/nologin "$user"
    fi
    [ "$user" != "qv-$role" ] || install -d -m 750 -o "$user" -g "$user" "$home"
    install -d -m 750 -o "$user" -g "$(id -g "$user")" "$directory"
}

# Each service has its own copy, which it replaces when it updates itself.
install_executable() {
    write_user_file quorvane.staged 755 <"$executable"
    if ! as_user "$directory/quorvane.staged" --build-hash >/dev/null; then
        as_user rm -f "$directory/quorvane.staged"
        fail "the executable does not run on this host"
    fi
    as_user mv -fT "$directory/quorvane.staged" "$directory/quorvane"
}

# A JSON string is also a TOML string.
toml_string() { jq -n --arg text "$1" '$text'; }

new_key() { openssl genpkey -algorithm EC -pkeyopt ec_paramgen_curve:P-256 -out "$1"; }

create_certificates() {
    local file subject_name=DNS:$public_address
    [[ ! $public_address =~ ^[0-9.]+$|: ]] || subject_name=IP:$public_address
    if [ -f "$directory/certs/ca.key" ]; then # paired hosts trust only this authority
        for file in ca.crt ca.key; do as_user cat "$directory/certs/$file" >"$work/$file"; done
    else
        new_key "$work/ca.key"
        openssl req -x509 -key "$work/ca.key" -subj "/CN=Quorvane fleet CA" -days 7300 \
            -addext basicConstraints=critical,CA:TRUE -addext keyUsage=critical,keyCertSign,cRLSign \
            -out "$work/ca.crt"
    fi
    new_key "$work/master.key"
    # Without a request, OpenSSL 3.5 prints a warning.
    openssl req -new -key "$work/master.key" -subj "/CN=Quorvane master" |
        openssl req -x509 -in /dev/stdin -copy_extensions none -days 3650 \
            -CA "$work/ca.crt" -CAkey "$work/ca.key" -addext basicConstraints=critical,CA:FALSE \
            -addext extendedKeyUsage=serverAuth -addext "subjectAltName=$subject_name" \
            -out "$work/master.crt"
    for file in ca.crt ca.key master.crt master.key; do
        write_user_file "certs/$file" 600 <"$work/$file"
    done
}

# Writes the certificates and sets sync_url.
pair() {
    local kind=server status answer=$work/paired.json
    [ "$role" = client ] || kind=hub
    say "Pairing with $master"
    status=$(key=$key jq -n --arg name "$name" --arg kind "$kind" \
        '{token: env.key, server_name: $name, client_kind: $kind}' |
        curl -sSg --max-time 60 -H 'Content-Type: application/json' --data-binary @- -o "$answer" \
            -w '%{http_code}' "${master%/}/api/v1/pairing/pair") ||
        fail "cannot reach the master's web interface at $master"
    if [ "$status" != 200 ] || ! sync_url=$(jq -er .master_sync_url "$answer" 2>/dev/null); then
        fail "pairing failed: $(jq -er .error "$answer" 2>/dev/null || echo "HTTP status $status")"
    fi
    jq -j .ca_cert "$answer" | write_user_file certs/ca.crt 600
    jq -j .client_cert "$answer" | write_user_file "certs/$role.crt" 600
    jq -j .client_key "$answer" | write_user_file "certs/$role.key" 600
}

# A firewall in front of the master's second port would otherwise show only in the journal.
check_sync_port() {
    as_user curl -sSg --max-time 10 -o /dev/null --cacert "$directory/certs/ca.crt" \
        --cert "$directory/certs/$role.crt" --key "$directory/certs/$role.key" "$sync_url" ||
        warn "cannot reach the master at $sync_url: check its firewall and its public address"
}

common_tables() {
    local address=$public_address port=0
    [ "$role" != standalone ] || address=127.0.0.1 port=27960
    cat <<TOML
[quorvane]
bot_name = "Quorvane"
database = "sqlite://$directory/quorvane.db"
logfile = "quorvane.log"

[server]
public_ip = "${address:-0.0.0.0}"
port = $port
rcon_password = ""

[update]
channel = "$channel"
TOML
    [ -z "$update_url" ] || echo "url = $(toml_string "$update_url")"
}

web_table() {
    printf '\n[web]\nenabled = true\nport = 2727\njwt_secret = "%s"\n' "$(openssl rand -hex 32)"
}

fleet_table() {
    cat <<TOML

[$role]
tls_cert = "$directory/certs/$role.crt"
tls_key = "$directory/certs/$role.key"
ca_cert = "$directory/certs/ca.crt"
TOML
    [ "$role" = master ] || echo "master_url = $(toml_string "$sync_url")"
    case $role in
    master) echo "ca_key = \"$directory/certs/ca.key\"" ;;
    client) echo "server_name = $(toml_string "$name")" ;;
    hub) printf 'hub_name = %s\nheartbeat_interval = 10\n' "$(toml_string "$name")" ;;
    esac
}

configure() {
    case $role in
    master) create_certificates ;;
    client | hub)
        pair
        check_sync_port
        [[ $role = hub || ! -f $unit_dir/quorvane-standalone.service ]] ||
            say "To keep the bans and levels of this host's standalone bot, see \"Take a standalone bot along\" in docs/operating.md"
        ;;
    esac
    {
        common_tables
        [[ $role =~ client|hub ]] || web_table
        [ "$role" = standalone ] || fleet_table
    } >"$work/qv.toml"
    write_user_file qv.toml 600 <"$work/qv.toml"
}

# render ASSET: with its placeholders filled in.
render() {
    local groups='' restart_delay=5
    [ "$role" != hub ] || groups=systemd-journal restart_delay=15
    asset "$1" | sed "s|@ROLE@|$role|g; s|@USER@|$user|g; s|@DIRECTORY@|${directory:-}|g
        s|@GROUPS@|$groups|; s|@RESTART_DELAY@|$restart_delay|
        s|@SLUG@|[A-Za-z0-9_][A-Za-z0-9._-]{0,63}|"
}

# install_file MODE PATH COMMAND...: writes the command's output, atomically. systemd and sudo ignore
# the temporary name.
install_file() {
    install -D -m "$1" /dev/null "$2.new"
    "${@:3}" >"$2.new"
    sync "$2.new"
    mv -fT "$2.new" "$2"
}

# install_unit ASSET [NAME]
install_unit() {
    local file=$unit_dir/${2:-$1}
    if [ -e "$file" ] && ! grep -q '^# Installed by install-qv.sh' "$file"; then
        fail "$file was not installed by this script; move it away and run the script again"
    fi
    install_file 644 "$file" render "systemd/$1"
}

# A file with a syntax error could disable sudo for everybody.
install_sudoers() {
    render "sudoers/$1" >"$work/sudoers"
    visudo -cqf "$work/sudoers" || fail "this version of sudo does not accept the rules.
Where it is sudo-rs, choose the original: sudo update-alternatives --set sudo /usr/bin/sudo.ws"
    install_file 440 "/etc/sudoers.d/$user-$1" cat "$work/sudoers"
}

# install_script ASSET DIRECTORY
install_script() {
    install_file 755 "$2/${1##*/}" asset "$1"
}

install_game_support() {
    install_unit urt@.service
    install_sudoers game-servers
}

install_service() {
    install_unit quorvane.service "$unit"
    if [[ $user =~ ^qv-(client|hub)$ ]]; then
        install_script wrappers/tee /usr/local/lib/quorvane/bin
        install_script wrappers/systemd-run /usr/local/lib/quorvane/bin
        install_sudoers self-removal
    fi
    if [ "$role" = hub ]; then
        install_unit qv-client@.service
        install_sudoers hub
    fi
    if [ "$role" = hub ] || $add_urt; then install_game_support; fi
    systemctl daemon-reload
}

start_service() {
    systemctl enable --quiet "$unit"
    systemctl restart "$unit"
    [ "$role" != hub ] || systemctl try-restart 'qv-client@*.service' # they run the same executable
    sleep 2
    if ! systemctl is-active --quiet "$unit"; then
        journalctl -u "$unit" -n 20 --no-pager >&2
        fail "$unit did not start"
    fi
}

print_summary() {
    say "$unit is running"
    echo "Configuration: $directory/qv.toml"
    echo "Log:           sudo journalctl -u $unit"
    echo "Removal:       sudo uninstall-qv.sh ${unit%.service}"
    [[ $role =~ standalone|master ]] || return 0
    echo "Web interface: port $(configured web port 2727), user admin, password in $directory/initial-admin-password"
    if [ "$role" = master ]; then
        echo "Bots and hubs connect to TCP port $(configured master port 9443)."
    else
        echo "Enter the game server's address, RCON password and log in the web interface."
    fi
}

add_urt_to_clients() {
    role=client user=qv-client
    refuse_options "needs a role; see --help" "${given[@]}"
    [ -f "/etc/sudoers.d/$user-self-removal" ] || fail "no client bot is installed on this host"
    install_game_support
    systemctl daemon-reload
    say "The client bots can now run game servers as services"
}

install_role() {
    choose_names
    check_role_options
    check_options
    [ -f "$directory/qv.toml" ] || ask_for_configuration
    cd / # the service user may not enter the current directory
    install_packages
    check_ports
    if [ -z "$executable" ] && [ -n "$update_url" ]; then download_executable; fi
    install_script uninstall-qv.sh /usr/local/sbin
    create_user
    [ -z "$executable" ] || install_executable
    if [ -f "$directory/qv.toml" ]; then
        say "Keeping the configuration and the certificates in $directory"
    else
        configure
    fi
    install_service
    start_service
    print_summary
}

main() {
    parse_arguments "$@"
    [ "$(id -u)" -eq 0 ] || fail "run this script as root"
    [ -d /run/systemd/system ] || fail "this host does not run systemd"
    asset runtime-packages.txt >/dev/null 2>&1 ||
        fail "copy the whole packaging directory, or use the script that publish.sh wrote"
    PATH=$PATH:/usr/sbin
    umask 022
    work=$(mktemp -d)
    trap 'rm -rf "$work"' EXIT
    if [ -z "$role" ] && $add_urt; then add_urt_to_clients; else install_role; fi
}

main "$@" </dev/null
