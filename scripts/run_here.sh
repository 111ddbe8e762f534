#!/bin/bash
# Runs tervoxd for somebody who wants to try it: on 127.0.0.1, with one user and a new password, and
# with all its files in one folder. Ctrl-C ends it. `./dev run` calls this.
#
#   run_here.sh BUILD_FOLDER FOLDER PORT
set -euo pipefail

((EUID == 0)) || exec sudo "$0" "$@"
umask 022
build=$(realpath "$1")
mkdir -p "$2"
folder=$(realpath "$2")
port=$3
account=${SUDO_USER:-$(id -un)}

exec 9>"$folder/lock"
flock --nonblock 9 || { echo "It runs already." && exit 1; }

# All that belongs to one run; the host key stays.
rm -rf "$folder"/{pid,users,log}
install -d -m 700 -o "$account" "$folder/home"
cat >"$folder/config" <<END
ListenAddresses { 127.0.0.1 }
Port $port
PidFilename $folder/pid
HostKeyFilename $folder/hostkey
LogFolder $folder/log
UseW3CLogging no

# The user «demo» works as the account that started this.
EnableUserDatabase yes
UserDatabaseFile $folder/users
UserDatabaseLocalUserName $account
UserDatabaseHomeDirectory $folder/home
END
password=$(od -An -N6 -tx1 /dev/urandom | tr -d ' ')
"$build/bin/userloom" --config "$folder/config" add -u demo -p "$password"

stop() {
  local daemon
  if daemon=$(cat "$folder/pid" 2>/dev/null); then
    # Sessions would outlive it.
    kill $(cat "/proc/$daemon/task/$daemon/children") "$daemon"
  fi
  kill $(jobs -p) 2>/dev/null || true
}
trap stop EXIT
trap exit INT TERM HUP

"$build/bin/tervoxd" -f "$folder/config" 9>&-
for ((i = 0; i < 300; ++i)); do
  grep -qs "has started\|has stopped\|exiting" "$folder"/log/* && break
  sleep 0.1
done
[[ -s $folder/pid ]] || { cat "$folder"/log/* && exit 1; }

echo "[127.0.0.1]:$port $(ssh-keygen -i -f "$folder/hostkey.pub")" >"$folder/known_hosts"
cat >"$folder/ssh_config" <<END
Port $port
UserKnownHostsFile "$folder/known_hosts"
PreferredAuthentications password
END
cat <<END

tervoxd listens on 127.0.0.1:$port. To log in as «demo» with the password $password, type one of
these in another terminal:

  ssh -F $(printf %q "$folder/ssh_config") demo@127.0.0.1
  sftp -F $(printf %q "$folder/ssh_config") demo@127.0.0.1

What happens is told here. Ctrl-C ends it.

END
tail -n +1 -F "$folder"/log/* 9>&- &
wait
