#!/usr/bin/env bash
# Prints the notices of the libraries that the executable is built from.
set -euo pipefail
shopt -s nullglob nocaseglob
cd "$(dirname "$0")/../ui"

# print_notice NAME FILE...: only the name if the package came without its notice.
print_notice() {
    printf '===== %s =====\n\n' "$1"
    cat "${@:2}" </dev/null 2>/dev/null || true
    echo
}

npm ls --omit=dev --all --parseable | sed 1d | while read -r package; do
    print_notice "${package#*/node_modules/}" "$package"/licen[cs]e*
done
sed -n '/\[build\]/,/^$/s/^\([^ ]*-dev\).*/\1/p' ../packages.txt | while read -r package; do
    print_notice "$package" "/usr/share/doc/$package/copyright"
done
