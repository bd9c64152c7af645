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
unset CDPATH  # which cd searches first
name=brask-tolmo
entry=$name.desktop

# What can't be drawn shows as an empty box: flags, as in the names of nodes, and Chinese characters.
missing_fonts() {
    [ -n "$(fc-list :charset=1f1ed 2>/dev/null)" ] || echo fonts-noto-color-emoji
    [ -n "$(fc-list :charset=6e2f 2>/dev/null)" ] || echo fonts-noto-cjk
}

# Prints the command that installs what isn't linked in; libyaml is linked in only on Debian. All else comes with these.
install_command() {
    case $(. /etc/os-release; echo "$ID ${ID_LIKE:-}") in
        *arch*) echo pacman -Syu --needed webkit2gtk-4.1 libyaml ;;
        *suse*) echo zypper install libwebkit2gtk-4_1-0 libyaml-0-2 ;;
        *fedora*) echo dnf install webkit2gtk4.1 libyaml ;;
        *)
            command -v apt-get >/dev/null || return 0
            echo apt-get install libwebkit2gtk-4.1-0 libcurl4 libarchive13 libglib2.0-bin librsvg2-common $(missing_fonts) ;;
    esac
}

# Tells why nothing was installed on the terminal, and in a window, since a file manager shows no terminal.
tell() {
    set -- "Nimbro couldn't be installed.

$1"
    echo "$1" >&2
    [ -n "${DISPLAY:-}${WAYLAND_DISPLAY:-}" ] || return 0
    if command -v zenity >/dev/null; then zenity --error --no-markup --no-wrap --title=Nimbro --text="$1"
    elif command -v kdialog >/dev/null; then kdialog --title=Nimbro --error "$1"
    else xmessage -center "$1"
    fi >/dev/null 2>&1 || true
}

# The kind of processor that a program is built for: bytes 19 and 20 of its ELF header. Prints nothing for a script.
processor_of() { od -An -tx1 -w20 -N20 "$1" | sed -n 's/^ 7f 45 4c 46 .* \(.. ..\)$/\1/p'; }

# Fails if the system lacks a library that the programs in this folder need, or has another kind of processor.
check_libraries() {
    case $(processor_of "$1/$name") in
        "" | "$(processor_of /bin/sh)") ;;
        *)
            echo "It was built for another kind of processor." >&2
            return 1 ;;
    esac
    missing=$(find "$1" -type f -name "$name*" -exec env LC_ALL=C ldd {} + 2>&1 | grep 'not found' || true)
    [ -n "$missing" ] || return 0
    case $missing in
        *": version "*)
            echo "It needs a newer system: Debian 12, Ubuntu 24.04 or later." ;;
        *)
            echo "It needs packages that this system lacks. Install them in a terminal, then try again:"
            echo
            command=$(install_command)
            if [ -n "$command" ]; then echo "    sudo $command"
            else echo "$missing" | awk '{ print $1 }' | sort -u
            fi ;;
    esac >&2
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

# Everything is unpacked first, beside its place, so that a full disk leaves the old version whole. The program comes
# last: if this is interrupted, it is still the old one and offers the update again.
install() (
    set -e
    mkdir -p "$folder"
    cd "$folder"
    exec 9<.
    flock 9  # two runs would remove each other's files
    rm -rf .update-??????
    staging=$(mktemp -d .update-XXXXXX)
    trap 'rm -rf "$staging"' EXIT
    tail -n +"$(awk '/^#ARCHIVE$/ { print NR + 1; exit }' "$package")" "$package" |
        tar -xzpf - --no-same-owner -C "$staging" || {
        echo "The disk is full, or this file is incomplete: then download it again." >&2
        exit 1
    }
    check_libraries "$staging"
    for core in tolmo-mihomo tolmo-mihomo-alpha; do
        [ -f "$staging/$core" ] || continue
        # Without the latter, an upgrade of the core that was cut short would be taken back over ours.
        if keeps_core "$core" "$staging"; then rm "$staging/$core"; else rm -f ".$core.rollback"; fi
    done
    sync -f "$staging"
    (cd "$staging" && find . -type f | LC_ALL=C sort -r) | while read -r file; do
        mkdir -p "$(dirname "$file")"
        mv -fT "$staging/$file" "$file"
    done
)

# `install && …` would ignore each "set -e" in it.
try_install() {
    set +e
    problem=$(install 2>&1)
    status=$?
    set -e
}

start() (cd "$folder" && setsid "./$name" </dev/null >/dev/null 2>&1 &)

package=$(readlink -f "$0")
if [ "${1:-}" = --passive ]; then
    cat >/dev/null
    folder=$PWD
    try_install
    start
    [ $status = 0 ] || tell "$problem"
    exit $status
fi

# The user who has become root for this. Without a login, as in a container, it is the highest number.
user=${SUDO_UID:-$(cat /proc/self/loginuid 2>/dev/null || echo 0)}
if [ "$(id -u)" = 0 ] && [ "$user" != 0 ] && [ "$user" != 4294967295 ]; then
    exec setpriv --reuid="$user" --regid="$(id -g "$user")" --init-groups --reset-env sh "$package" --without-start
fi

# In the terminal of VS Code's snap, a second variable holds the user's own folder, as src/main.cpp explains.
data=${XDG_DATA_HOME:-}
case ${XDG_DATA_HOME_VSCODE_SNAP_ORIG+kept}$data in
    kept*/snap/*)
        snap=${data##*/snap/}
        data=$XDG_DATA_HOME_VSCODE_SNAP_ORIG
        case $data in */snap/"${snap%%/*}"/*) data= ;; esac ;;
esac
data=${data:-$HOME/.local/share}
entries=$data/applications
folder=$(sed -n 's|^Icon=\(.*\)/icons/.*|\1|p' "$entries/$entry" 2>/dev/null || true)
# The entry can also be that of a build, which has no such file.
[ -f "$folder/$entry" ] && [ -w "$folder" ] || folder=$HOME/.local/opt/$name
try_install
if [ $status != 0 ]; then
    rmdir "$folder" 2>/dev/null || true
    tell "$problem"
    exit $status
fi

# The program writes it anew at each start, so that it may be moved. Not every desktop runs what is quoted.
case $folder in *[!A-Za-z0-9/._-]*) quote='"' ;; *) quote= ;; esac
mkdir -p "$entries"
{
    cat "$folder/$entry"
    printf 'Exec=%s %%u\nIcon=%s\n' "$quote$folder/$name$quote" "$folder/icons/128x128@2x.png"
} >"$entries/$entry"

echo "Nimbro is installed in $folder. To remove it, run $folder/$name-uninstall"
fonts=$(missing_fonts)
[ -z "$fonts" ] || echo "Some names will show as empty boxes without these fonts:" $fonts
if [ "${1:-}" = --without-start ]; then
    echo "Start it from the desktop's menu, without sudo."
else
    start  # one that runs already starts anew with the new version
fi
exit 0
#ARCHIVE
