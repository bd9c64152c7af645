#!/bin/sh
# Installs Nimbro, or a newer version of it, and starts it. The rest of this file is a gzipped tar archive.
#
#     sh brask-tolmo-2.6.0.run
#
# It installs into ~/.local/opt/brask-tolmo, or into the folder to which the user has moved it. With sudo it does the
# same for the user who called that, and starts nothing.
#
# With --passive the running program has started this in its own folder, and holds the pipe on the standard
# input until it has ended. There is nothing to show, so /LANG= is ignored.
set -eu
umask 022
name=brask-tolmo
entry=$name.desktop

# What isn't linked in, by the names that Debian and Ubuntu give it. All else comes with these.
packages="libwebkit2gtk-4.1-0 libcurl4 libarchive13 libglib2.0-bin"

# Tells it on the terminal, and in a window, since a file manager shows no terminal.
tell() {
    echo "$1" >&2
    [ -n "${DISPLAY:-}${WAYLAND_DISPLAY:-}" ] || return 0
    if command -v zenity >/dev/null; then zenity --error --no-markup --no-wrap --title=Nimbro --text="$1"
    elif command -v kdialog >/dev/null; then kdialog --title=Nimbro --error "$1"
    else xmessage -center "$1"
    fi >/dev/null 2>&1 || true
}

# Fails if the system lacks a library that the programs in this folder need.
check_libraries() {
    missing=$(find "$1" -type f -name "$name*" -exec env LC_ALL=C ldd {} + 2>&1 | awk '/not found/ { print $1 }' | sort -u)
    [ -n "$missing" ] || return 0
    if command -v apt-get >/dev/null; then
        tell "Nimbro needs packages that aren't installed here. Install them in a terminal, then run this file again:

    sudo apt-get install $packages"
    else
        tell "Nimbro needs libraries that aren't installed here. Install the packages that hold them, then run this file again:

$missing"
    fi
    return 1
}

version_of() { timeout 10 "$1" -v 2>/dev/null | awk 'NR == 1 { print $3 }'; }

# Whether the core that is there is at least as new: the user may have upgraded it. Alpha versions have no
# number, so the files' times decide.
keeps_core() {
    there=$(version_of "./$1")
    ours=$(version_of "$2/$1")
    case $there/$ours in
        v[0-9]*/v[0-9]*) [ "$(printf '%s\n' "$there" "$ours" | sort -V | tail -n 1)" = "$there" ] ;;
        *) [ -n "$there" ] && [ "./$1" -nt "$2/$1" ] ;;
    esac
}

# Everything is unpacked first, beside its place, so that a full disk leaves the old version whole.
install() (
    set -e
    rm -rf .update-??????
    staging=$(mktemp -d .update-XXXXXX)
    trap 'rm -rf "$staging"' EXIT
    tail -n +"$(awk '/^#ARCHIVE$/ { print NR + 1; exit }' "$package")" "$package" | tar -xzpf - --no-same-owner -C "$staging"
    check_libraries "$staging"
    for core in tolmo-mihomo tolmo-mihomo-alpha; do
        if [ -f "$staging/$core" ] && keeps_core "$core" "$staging"; then rm "$staging/$core"; fi
    done
    sync -f "$staging"
    (cd "$staging" && find . -type f) | while read -r file; do
        mkdir -p "$(dirname "$file")"
        mv -fT "$staging/$file" "$file"
    done
)

start() { setsid "./$name" </dev/null >/dev/null 2>&1 & }

package=$(readlink -f "$0")
if [ "${1:-}" = --passive ]; then
    cat >/dev/null
    set +e
    install
    status=$?
    [ $status = 0 ] || echo "The update failed; starting the version that is there." >&2
    start
    exit $status
fi

# The user who has become root for this. Without a login, as in a container, it is the highest number.
user=${SUDO_UID:-$(cat /proc/self/loginuid 2>/dev/null || echo 0)}
if [ "$(id -u)" = 0 ] && [ "$user" != 0 ] && [ "$user" != 4294967295 ]; then
    exec setpriv --reuid="$user" --regid="$(id -g "$user")" --init-groups --reset-env sh "$package" --without-start
fi

entries=${XDG_DATA_HOME:-$HOME/.local/share}/applications
program=$(sed -n 's/^TryExec=//p' "$entries/$entry" 2>/dev/null || true)
folder=${program%/*}
# The entry can also be that of a build, which has no such file.
[ -f "$folder/$entry" ] && [ -w "$folder" ] || folder=$HOME/.local/opt/$name
mkdir -p "$folder"
cd "$folder"
set +e
install
status=$?
set -e
[ $status = 0 ] || { rmdir "$folder" 2>/dev/null || true; exit $status; }

# The program writes it anew at each start, so that it may be moved.
mkdir -p "$entries"
{
    cat $entry
    printf 'Exec="%s" %%u\nTryExec=%s\nIcon=%s\n' "$folder/$name" "$folder/$name" "$folder/icons/128x128@2x.png"
} >"$entries/$entry"

echo "Nimbro is installed in $folder. To remove it, run $folder/$name-uninstall"
if [ "${1:-}" = --without-start ]; then
    echo "Start it from the desktop's menu, without sudo."
else
    start  # one that runs already starts anew with the new version
fi
exit 0
#ARCHIVE
