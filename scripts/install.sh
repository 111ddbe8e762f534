#!/bin/bash
# Installs what is built, and says what comes next. `./dev install` calls this, as root.
#
#   install.sh BUILD_FOLDER
set -euo pipefail

umask 022
# If the disk is too full, this trial fails, and the installed programs stay whole.
trial=$(mktemp -d /usr/local/.tervox-XXXXXX)
trap 'rm -rf "$trial"' EXIT
DESTDIR=$trial cmake --install "$1" --strip >/dev/null
rm -rf "$trial"
cmake --install "$1" --strip
[[ ! -d /run/systemd/system ]] || systemctl daemon-reload
echo

# Better told here than by the first start.
warn_of_taken_ports() {
  local daemon=$1 port listeners holder
  for port in "${@:2}"; do
    listeners=$(ss -Hltnp "sport = :$port")
    holder=$(sed -n '1s/.*users:(("\([^"]*\)".*/\1/p' <<<"$listeners")
    [[ $listeners && $holder != "$daemon" ]] || continue
    echo "Warning: port $port is taken${holder:+ by $holder}. $daemon wants it by default."
  done
}
warn_of_taken_ports tervoxd 22
warn_of_taken_ports tervox-ftpsd 21 990
warn_of_taken_ports tervox-httpsd 80 443

cat <<END
Nothing was started or restarted. The configuration is /usr/local/etc/tervoxd_config, and
$(realpath "$(dirname "$0")/../docs/administration.md") goes on from here.
END
