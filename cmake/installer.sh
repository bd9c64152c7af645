#!/bin/sh
# Installs Nimbro into the current folder and starts it. The rest of this file is a gzipped tar archive.
#
# With --passive the running program has started this, and holds the pipe on the standard input until it
# has ended. There is nothing to show, so /LANG= is ignored.
set -eu
[ "${1:-}" != --passive ] || cat >/dev/null

# Everything is unpacked first, beside its place, so that a full disk leaves the old version whole.
install() (
    set -e
    rm -rf .update-??????
    staging=$(mktemp -d .update-XXXXXX)
    trap 'rm -rf "$staging"' EXIT
    tail -n +"$(awk '/^#ARCHIVE$/ { print NR + 1; exit }' "$0")" "$0" | tar -xzpf - --no-same-owner -C "$staging"
    sync -f "$staging"
    (cd "$staging" && find . -type f) | while read -r file; do
        mkdir -p "$(dirname "$file")"
        mv -fT "$staging/$file" "$file"
    done
)

set +e
install
status=$?
[ $status = 0 ] || echo "The update failed; starting the version that is there." >&2
setsid ./brask-tolmo </dev/null >/dev/null 2>&1 &
exit $status
#ARCHIVE
