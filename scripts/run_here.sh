#!/bin/bash
# Runs the daemons for a trial: on 127.0.0.1, with one user and a new password, and with all their
# files in one folder. Ctrl-C ends them. `./dev run` calls this.
#
#   run_here.sh BUILD_FOLDER FOLDER
set -euo pipefail

((EUID == 0)) || exec sudo "$0" "$@"
umask 022
build=$(realpath "$1")
folder=$(realpath -m "$2")
account=${SUDO_USER:-$(stat -c %U "$(dirname "$folder")")}
runuser -u "$account" -- test -w "$(dirname "$folder")" 2>/dev/null || account=root

# The folders belong to the calling user, who can then delete what root writes into them.
make_folder() {
  install -d -m "$1" -o "$account" -g "$(id -g "$account")" "$2"
}
make_folder 755 "$folder"
exec 9>>"$folder/lock"
flock --nonblock 9 || { echo "It runs already: $(<"$folder/lock")." && exit 1; }
terminal=$(tty) || terminal="without a terminal"
echo "process $$, $terminal" >"$folder/lock"

# free_port PORT: prints the first free port from this one on.
free_port() {
  local port=$1
  while (: <"/dev/tcp/127.0.0.1/$port") 2>/dev/null; do ((++port)); done
  echo "$port"
}
port=$(free_port 2222)
ftps_port=$(free_port 2121)
https_port=$(free_port 8443)

# All that belongs to one run; the host key and the user's files stay.
rm -rf "${folder:?}"/{*pid,users,log}
make_folder 700 "$folder/log"
make_folder 700 "$folder/home"
openssl req -x509 -config /dev/null -newkey ec -pkeyopt ec_paramgen_curve:P-256 -nodes -days 30 \
  -subj /CN=localhost -addext subjectAltName=DNS:localhost,IP:127.0.0.1 \
  -keyout "$folder/server.key" -out "$folder/server.pem" 2>/dev/null
openssl pkcs12 -export -passout pass: -inkey "$folder/server.key" -in "$folder/server.pem" \
  -out "$folder/server.p12"
rm "$folder/server.key"
cat >"$folder/config" <<END
ListenAddresses { 127.0.0.1 }
Port $port
PidFilename $folder/tervoxd.pid
HostKeyFilename $folder/hostkey
LogFolder $folder/log
UseW3CLogging no

FTPSExplicitListenAddressesV2 { { address 127.0.0.1:$ftps_port, certificatepath $folder/server.p12 } }
FTPSImplicitListenAddressesV2 {}
FTPSPidFilename $folder/tervox-ftpsd.pid

HTTPSListenAddresses { { address 127.0.0.1:$https_port, certificatepath $folder/server.p12 } }
HTTPListenAddresses {}
HTTPSPidFilename $folder/tervox-httpsd.pid
HTTPSEnablePUT yes
HTTPSEnableDELETE yes

# The user «demo» works as the account that started this.
EnableUserDatabase yes
UserDatabaseFile $folder/users
UserDatabaseLocalUserName $account
UserDatabaseHomeDirectory $folder/home/\$USER
RestrictSFTPToHome yes
END
password=$(od -An -N6 -tx1 /dev/urandom | tr -d ' ')
"$build/bin/userloom" --config "$folder/config" add -u demo -p "$password"
# Only now: userloom warns of homes that it finds.
make_folder 700 "$folder/home/demo"
echo "Hello from Tervox." | runuser -u "$account" -- tee "$folder/home/demo/hello.txt" >/dev/null

copied_pages=
stop() {
  local daemon
  trap '' INT TERM HUP # a second Ctrl-C would leave daemons behind
  for daemon in $(cat "$folder"/*.pid 2>/dev/null); do
    # The daemon's sessions would outlive it.
    kill $(cat "/proc/$daemon/task/$daemon/children") "$daemon" || true
  done
  kill $(jobs -p) 2>/dev/null || true
  [[ ! $copied_pages ]] || rm -r "$copied_pages"
}
trap stop EXIT
# A second Ctrl-C may come even before `stop` begins.
trap "trap '' INT TERM HUP; exit" INT TERM HUP

# start PROGRAM [WRAPPER...]
start() {
  "${@:2}" "$build/bin/$1" -f "$folder/config" 9>&-
  for ((i = 0; i < 1200; ++i)); do
    [[ -s $folder/$1.pid ]] && return  # it listens
    grep -qs "has stopped\|exiting" "$folder"/log/* && break
    sleep 0.1
  done
  cat "$folder"/log/*
  exit 1
}
start tervoxd
start tervox-ftpsd

# The HTTPS daemon has a fixed folder for its pages. In a mount namespace of its own, it finds those
# of the checkout there.
pages=$(realpath "$(dirname "$0")/../httpsd/web")
place=/usr/local/etc/HttpsFiles
with_pages=(unshare --mount sh -ec '
  [ -d "$1" ] || { mount -t tmpfs -o mode=755 none "${1%/*}" && mkdir "$1"; }
  mount --bind "$0" "$1"
  shift && exec "$@"' "$pages" "$place")
if ! "${with_pages[@]}" true 2>/dev/null; then
  with_pages=()
  if [[ -e $place ]]; then
    echo "Mount namespaces are refused here: serving the web pages that lie in $place."
  else
    echo "Mount namespaces are refused here: copying the web pages to $place until Ctrl-C."
    mkdir -p "$place" && copied_pages=$place
    cp -r --no-preserve=mode "$pages/." "$place"
  fi
fi
start tervox-httpsd "${with_pages[@]}"

echo "[127.0.0.1]:$port $(ssh-keygen -i -f "$folder/hostkey.pub")" >"$folder/known_hosts"
cat >"$folder/ssh_config" <<END
Port $port
UserKnownHostsFile "$folder/known_hosts"
PreferredAuthentications password
END
cat >"$folder/lftprc" <<END
set ftp:ssl-force yes
set ssl:ca-file "$folder/server.pem"
END
cat <<END

The daemons listen on 127.0.0.1. To log in as «demo» with the password $password, type one of
these in another terminal:

  ssh -F $(printf %q "$folder/ssh_config") demo@127.0.0.1
  sftp -F $(printf %q "$folder/ssh_config") demo@127.0.0.1
  lftp --rcfile $(printf %q "$folder/lftprc") ftp://demo@127.0.0.1:$ftps_port
  curl --cacert $(printf %q "$folder/server.pem") -u demo https://127.0.0.1:$https_port/hello.txt

Browsers and WebDAV clients find the same files at https://127.0.0.1:$https_port/. They warn of the
certificate, which was made for this run alone.
What happens is told here. Ctrl-C ends it.

END
tail -q -n +1 -F "$folder"/log/* 9>&- &
wait
