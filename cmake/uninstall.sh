#!/bin/sh
# Removes Nimbro: the program beside this file, its entries in the desktop, and the service for TUN mode.
#
#     brask-tolmo-uninstall           keeps profiles, settings and backups
#     brask-tolmo-uninstall --data    deletes them too
set -eu
[ $# = 0 ] || [ "$*" = --data ] || { echo "usage: brask-tolmo-uninstall [--data]" >&2; exit 2; }
name=brask-tolmo
folder=$(dirname "$(readlink -f "$0")")
user=$(id -u)
[ "$user" != 0 ] || user=$(stat -c %u "$folder")  # with sudo

# Also the user's program in another folder, from which ./run may have started it: it would run on without its files.
processes() {
    for process in /proc/[0-9]*; do
        program=$(readlink "$process/exe") || continue
        program=${program% (deleted)}
        [ "${program##*/}" = $name ] || continue
        [ "$program" = "$folder/$name" ] || [ "$(stat -c %u "$process")" = "$user" ] || continue
        echo "${process#/proc/}"
    done 2>/dev/null
}
# The program turns the system proxy off before it ends.
kill $(processes) 2>/dev/null || true
for _ in $(seq 100); do
    [ -n "$(processes)" ] || break
    sleep .1
done
[ -z "$(processes)" ] || { echo "Nimbro is still running. Quit it, then run this again." >&2; exit 1; }

# A service that only other users have installed stays.
service=/var/opt/$name
service_users=$(sed -n 's/.*"approved_users":\[\([0-9,]*\)\].*/\1/p' $service/service.json 2>/dev/null || true)
case ",$service_users," in
    ,, | *",$user,"*) ;;
    *) service= ;;
esac
if [ -e "$service" ] && ! "$folder/$name-service-uninstall"; then
    echo "The service for TUN mode couldn't be removed, so all else stays too. Try:" >&2
    echo "    sudo '$folder/$name-uninstall' $*" >&2
    exit 1
fi
[ "$(id -u)" = "$user" ] ||
    exec setpriv --reuid="$user" --regid="$(id -g "$user")" --init-groups --reset-env "$folder/$name-uninstall" "$@"

# In the terminal of VS Code's snap, a second variable holds the user's own folder, as src/main.cpp explains.
data=${XDG_DATA_HOME:-}
case ${XDG_DATA_HOME_VSCODE_SNAP_ORIG+kept}$data in
    kept*/snap/*)
        snap=${data##*/snap/}
        data=$XDG_DATA_HOME_VSCODE_SNAP_ORIG
        case $data in */snap/"${snap%%/*}"/*) data= ;; esac ;;
esac
data=${data:-$HOME/.local/share}
config=${XDG_CONFIG_HOME:-$HOME/.config}
profiles=$data/@APP_IDENTIFIER@

# After a power cut, the desktop may still point at the core.
addresses=$profiles/.proxy-addresses
if [ -e "$addresses" ] && ! xargs -d '\n' timeout 20 "$folder/$name-proxy-cleanup" "$profiles" <"$addresses"; then
    echo "The system proxy is still on. Switch it off in the desktop's settings." >&2
fi
rm -f "$addresses"

rm -f "$data/applications/$name.desktop" "$config/autostart/$name.desktop"
if [ -f "$config/mimeapps.list" ]; then
    sed -i --follow-symlinks -e "/^x-scheme-handler\/.*=$name\.desktop;*$/d" \
        -e "s/^\(x-scheme-handler\/.*[=;]\)$name\.desktop;/\1/" "$config/mimeapps.list"
    grep -q = "$config/mimeapps.list" || rm "$config/mimeapps.list"  # only headings are left
fi
rm -rf "${XDG_CACHE_HOME:-$HOME/.cache}/$name" "$data/$name-run"
[ $# = 0 ] || rm -rf "$profiles"

# By name, since other files may have come into this folder. In the build's, packages (*.run) lie beside the program.
cd "$folder"
find . -maxdepth 1 -name "$name*" ! -name '*.run' -exec rm -rf {} +
rm -rf tolmo-mihomo tolmo-mihomo-alpha .tolmo-mihomo* .update-??????
[ ! -L sidecar ] || rm sidecar  # which ./run has made
rm -f icons/*x*.png resources/*.dat resources/*.mmdb resources/*.metadb
rmdir icons resources "$folder" 2>/dev/null || true

echo "Nimbro is removed."
[ ! -e "$profiles" ] || echo "Your profiles and settings are still in $profiles"
