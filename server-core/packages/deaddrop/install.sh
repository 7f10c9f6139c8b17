#!/usr/bin/env bash
# Installs or updates a dead-drop node as a system service. Run from the unpacked archive:
#   sudo DD_PUBLIC=http://203.0.113.5:8820 ./install.sh
# Every DD_ variable that is given is saved; earlier ones stay as they were. DESTDIR puts all files below another root.
set -euo pipefail

NAME=tarvesk-node
SERVICE_USER=tarvesk-node
NODE_MAJOR=24
ENTRY=packages/deaddrop/src/node.js

root=${DESTDIR:-}
app=/opt/$NAME
unit=/etc/systemd/system/$NAME.service
settings=/etc/$NAME.env
source_dir=$(cd "$(dirname "$0")" && pwd -P)

fail() { printf '%s\n' "$*" >&2; exit 1; }

[ "$(id -u)" = 0 ] || fail 'Запустите через sudo:  sudo ./install.sh'
[ -f "$source_dir/$ENTRY" ] || fail "Запускайте install.sh из корня распакованного архива $NAME."
command -v systemctl >/dev/null || fail 'Нужен systemd (systemctl не найден).'
node=$(command -v node || true)
[ -n "$node" ] && [ "$("$node" -p 'process.versions.node.split(".")[0]')" -ge "$NODE_MAJOR" ] ||
  fail "Нужен Node.js $NODE_MAJOR или новее, установленный для всей системы."
case $(readlink -f "$node") in
  /root/* | /home/*) fail "Node.js стоит в домашней папке ($node), куда сервису нельзя." ;;
esac

# The operator may keep the data on another disk. The service needs access to that folder.
data=${DD_DATA:-$(sed -n 's/^DD_DATA="\{0,1\}\([^"]*\).*/\1/p' "$root$settings" 2>/dev/null || true)}
data=${data:-$app/data}
if [ "$data" != "$app/data" ]; then
  case $data in
    [!/]* | /root/* | /home/*) fail "DD_DATA=$data: нужен полный путь, и не в домашней папке." ;;
  esac
  [ -e "$root$data/identity.json" ] || [ -z "$(ls -A "$root$data" 2>/dev/null)" ] ||
    fail "DD_DATA=$data: там лежит чужое. Назовите папку, которая будет только у узла."
fi

id "$SERVICE_USER" >/dev/null 2>&1 || useradd --system --no-create-home --shell /usr/sbin/nologin "$SERVICE_USER"

# Files are written before the service is stopped: on a full disk the old version goes on running.
# The settings have a file of their own. They may hold keys, and any local user can read a service's unit.
mkdir -p "$root/etc/systemd/system"
touch "$root$settings"
(
  umask 077
  given=$(compgen -e | grep '^DD_' || true)
  grep -vE "^(${given//$'\n'/|})=" "$root$settings" >"$root$settings.new" || true
  for name in $given; do
    printf '%s="%s"\n' "$name" "$(printf '%s' "${!name}" | sed 's/[\\"`$]/\\&/g')" >>"$root$settings.new"
  done
)
mv "$root$settings.new" "$root$settings"

cat >"$root$unit.new" <<UNIT
[Unit]
Description=Tarvesk dead-drop node
After=network-online.target
Wants=network-online.target

[Service]
User=$SERVICE_USER
WorkingDirectory=$app
Environment=DD_DATA=$app/data
EnvironmentFile=$settings
ExecStart=$node start.mjs $ENTRY
Restart=always
RestartSec=3
SuccessExitStatus=3
LimitNOFILE=65536
NoNewPrivileges=true
ProtectSystem=strict
ProtectHome=true
PrivateTmp=true
ReadWritePaths=$app "$data"
AmbientCapabilities=CAP_NET_BIND_SERVICE

[Install]
WantedBy=multi-user.target
UNIT
mv "$root$unit.new" "$root$unit"

# The data folder is kept: it holds the node's key.
mkdir -p "$root$app" "$root$data"
fresh=$root$app/new
rm -rf "$fresh"
if [ "$source_dir" != "$(cd "$root$app" && pwd -P)" ]; then
  mkdir "$fresh"
  (cd "$source_dir" && cp -R packages start.mjs package.json VERSION install.sh "$fresh/" 2>/dev/null) ||
    { rm -rf "$fresh"; fail "В $app не скопировать новую версию: есть ли место на диске? Узел остался, каким был."; }
fi
systemctl stop "$NAME" 2>/dev/null || true
for path in "$fresh"/*; do
  [ -e "$path" ] || break
  rm -rf "$root$app/${path##*/}"
  mv "$path" "$root$app/"
done
rm -rf "$fresh"
chown -R "$SERVICE_USER:" "$root$app" "$root$data"
chmod 700 "$root$data"

systemctl daemon-reload
systemctl enable "$NAME" >/dev/null 2>&1 || true
systemctl restart "$NAME"
echo "Узел установлен. Что он делает: journalctl -u $NAME -f"
grep -q '^DD_PUBLIC=' "$root$settings" ||
  echo '⚠ Не задан адрес узла снаружи, и другие его не найдут:  sudo DD_PUBLIC=http://ВАШ_IP:8820 ./install.sh'
