#!/usr/bin/env bash
# Builds a checkout and publishes it to the dev channel. The fix runner calls this after a push.
set -euo pipefail

usage() {
    cat >&2 <<'TEXT'
Usage: build-and-publish-dev.sh --dir CHECKOUT --branch BRANCH

Both environment variables are required:
  QV_PUBLISH_DIR   the directory that the update server serves
  QV_PUBLISH_URL   its address; `url` in [update]
TEXT
    exit 2
}

checkout=
branch=
while [ $# -ge 2 ]; do
    case $1 in
    --dir) checkout=$2 ;;
    --branch) branch=$2 ;;
    *) usage ;;
    esac
    shift 2
done
[[ $# -eq 0 && -n $checkout && -n $branch ]] || usage
if [[ -z ${QV_PUBLISH_DIR:-} || -z ${QV_PUBLISH_URL:-} ]]; then
    echo "Cannot publish: set QV_PUBLISH_DIR to the update server's directory" \
        "and QV_PUBLISH_URL to its address." >&2
    exit 1
fi

echo "Building $branch in $checkout"
"$checkout/dev" build --release
"$(dirname "$0")/packaging/publish.sh" --base-url "$QV_PUBLISH_URL" \
    --executable "$checkout/build/release/quorvane" dev "$QV_PUBLISH_DIR"
