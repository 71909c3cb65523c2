#!/usr/bin/env bash
# Copies a release into a directory that any static web server can serve as the update server.
set -euo pipefail

usage() {
    cat >&2 <<'TEXT'
Usage: publish.sh --base-url URL [--executable FILE] CHANNEL DIRECTORY

  URL        the address at which DIRECTORY is served; `url` in [update]
  FILE       the executable to publish; default build/release/quorvane
  CHANNEL    production, beta, alpha or dev
TEXT
    exit 2
}

fail() {
    echo "publish.sh: $*" >&2
    exit 1
}

# publish_file MODE TARGET: writes standard input to TARGET, so that no reader sees a partial file.
publish_file() {
    cat >"$2.tmp"
    chmod "$1" "$2.tmp"
    mv -f "$2.tmp" "$2"
}

# publish_program DIRECTORY NAME: standard input as NAME, and NAME.sha256.
publish_program() {
    publish_file 755 "$1/$2"
    (cd "$1" && sha256sum "$2") | publish_file 644 "$1/$2.sha256"
}

# The installer's function `asset`, with the files that it reads inside it.
embedded_assets() {
    local file
    # shellcheck disable=SC2016 # for the installer to expand
    printf 'asset() {\n    case $1 in\n'
    for file in "$here"/{runtime-packages.txt,{install-packages,uninstall-qv}.sh,{systemd,sudoers,wrappers}/*}; do
        printf "    %s) cat <<'END_OF_ASSET'\n%s\nEND_OF_ASSET\n        ;;\n" "${file#"$here"/}" "$(<"$file")"
    done
    printf '    esac\n}\n'
}

# install-qv.sh as a single file that knows its update server.
bundled_installer() {
    local line
    while IFS= read -r line; do
        case $line in
        update_url=) printf 'update_url=%q\n' "$base_url" ;;
        'asset() '*) embedded_assets ;;
        source_dir=*) ;;
        *) printf '%s\n' "$line" ;;
        esac
    done <"$here/install-qv.sh"
}

here=$(cd "$(dirname "$0")" && pwd)
executable=$here/../build/release/quorvane
base_url=
while [[ ${1:-} == --* ]]; do
    [ $# -ge 2 ] || usage
    case $1 in
    --base-url) base_url=$2 ;;
    --executable) executable=$2 ;;
    *) usage ;;
    esac
    shift 2
done
[[ $# -eq 2 && -n $base_url ]] || usage
channel=$1
directory=$2

[[ $channel =~ ^(production|beta|alpha|dev)$ ]] || fail "unknown channel '$channel'"
[[ $base_url =~ ^https?://[^[:space:]\"\\]+$ ]] || fail "'$base_url' is not an http or https address"
while [[ $base_url == */ ]]; do base_url=${base_url%/}; done
[ -x "$executable" ] || fail "$executable does not exist; run ./dev build first"

build=$("$(realpath "$executable")" --build-hash | tail -n 1)
[[ $build =~ ^([0-9.]+)-([0-9a-f]{8})-[0-9]{14}$ ]] || fail "$executable reports no build id"
version=${BASH_REMATCH[1]}
commit=${BASH_REMATCH[2]}

mkdir -p "$directory/$channel"
publish_program "$directory/$channel" quorvane <"$executable"
publish_program "$directory" uninstall-qv.sh <"$here/uninstall-qv.sh"
bundled_installer | publish_program "$directory" install-qv.sh

# Last, so that the manifest never names a file that is not there yet.
publish_file 644 "$directory/$channel/latest.json" <<JSON
{
  "channel": "$channel",
  "version": "$version",
  "build_hash": "$build",
  "git_commit": "$commit",
  "released_at": "$(date -u +%Y-%m-%dT%H:%M:%SZ)",
  "platforms": {
    "linux-x86_64": {
      "url": "$base_url/$channel/quorvane",
      "sha256": "$(head -c 64 "$directory/$channel/quorvane.sha256")",
      "size": $(stat -c %s "$directory/$channel/quorvane")
    }
  }
}
JSON
echo "Published $build to $base_url/$channel/latest.json"
