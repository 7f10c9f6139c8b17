#!/usr/bin/env bash
# Installs or updates the UDP relay node as a system service. Run from the unpacked archive:
#   sudo URT_SERVERS='https://example.org|TOKEN' ./install.sh
# What is not given stays as it was installed. DESTDIR puts all files below another root, as packagers need.
set -euo pipefail

NAME=tarvesk-udp-relay
SERVICE_USER=tarvesk
NODE_MAJOR=24
ENTRY=packages/relay/bin/udp-vps.js

root=${DESTDIR:-}
app=/opt/$NAME
unit=/etc/systemd/system/$NAME.service
settings=/etc/$NAME.env
source_dir=$(cd "$(dirname "$0")" && pwd -P)

say() { printf '%s\n' "$*"; }
fail() { say "$@" >&2; exit 1; }

[ "$(id -u)" = 0 ] || fail 'Запустите через sudo:  sudo ./install.sh'
[ -f "$source_dir/$ENTRY" ] ||
  fail "Не найден $ENTRY. Запускайте install.sh из корня распакованного архива $NAME."
command -v systemctl >/dev/null || fail 'Нужен systemd (systemctl не найден).'
node=$(command -v node || true)
[ -n "$node" ] && [ "$("$node" -p 'process.versions.node.split(".")[0]')" -ge "$NODE_MAJOR" ] ||
  fail "Нужен Node.js $NODE_MAJOR или новее: установите его из хранилища вашей системы или с сайта проекта."
case $(readlink -f "$node") in
  /root/* | /home/*) fail "Node.js стоит в домашней папке ($node), куда сервису нельзя: установите его для всей системы." ;;
esac

# --- Settings: what the caller gives, else what is installed. ---

# Reads the file as the service manager does, never as a script: a token may hold any characters.
saved() {
  [ -f "$root$settings" ] || return 0
  "$node" -e '
    const text = require("fs").readFileSync(process.argv[1], "utf8");
    const line = new RegExp(`^${process.argv[2]}=(?:"((?:[^"\\\\]|\\\\[^])*)"|(.*))$`, "m").exec(text);
    process.stdout.write(line ? (line[1]?.replace(/\\([\\"`$])/g, "$1") ?? line[2].trim()) : "");
  ' "$root$settings" "$1"
}
quoted() { printf '%s' "$1" | sed 's/[\\"`$]/\\&/g'; }

names=(TARVESK_RENDEZVOUS_PORT TARVESK_UDP_RELAY_PORT URT_SERVERS URT_SERVER URT_TOKEN URT_PUBLIC_HOST URT_COUNTRY
  URT_AUTOUPDATE URT_UPDATE_FEED)
for name in "${names[@]}"; do
  [ -n "${!name+given}" ] || printf -v "$name" '%s' "$(saved "$name")"
done
: "${TARVESK_RENDEZVOUS_PORT:=8811}" "${TARVESK_UDP_RELAY_PORT:=8812}"
say "Node.js $("$node" -v), порты: rendezvous $TARVESK_RENDEZVOUS_PORT/udp, реле $TARVESK_UDP_RELAY_PORT/udp"

# URT_IP_ECHO and URT_GEOIP name services that tell this machine its address and its country. Over IPv4, as calls are.
ask() { [ -n "$1" ] && curl -4 -fsS --proto '=https' --max-time 8 "$1" 2>/dev/null | head -c 100 | tr -d '[:space:]' || true; }
if [ -z "$URT_PUBLIC_HOST" ]; then
  answer=$(ask "${URT_IP_ECHO:-}")
  [[ $answer =~ ^[0-9]{1,3}(\.[0-9]{1,3}){3}$ ]] && URT_PUBLIC_HOST=$answer
fi
if [ -z "$URT_COUNTRY" ]; then
  answer=$(ask "${URT_GEOIP:-}")
  [[ $answer =~ ^[A-Za-z]{2}$ ]] && URT_COUNTRY=$answer
fi
URT_COUNTRY=$(printf '%s' "$URT_COUNTRY" | tr '[:lower:]' '[:upper:]' | tr -cd 'A-Z' | head -c 2)
[ -z "$URT_COUNTRY" ] || say "→ страна ноды: $URT_COUNTRY (переопределить: URT_COUNTRY=XX)"

# Addresses only: the part after "|" is a token.
urls=$(printf '%s;%s' "$URT_SERVERS" "${URT_TOKEN:+$URT_SERVER|}" | tr ';' '\n' | sed -n 's/^[[:space:]]*\([^|]\{1,\}\)|.*/\1/p' | paste -sd ' ')
if [ -z "$urls" ]; then
  say "⚠ В URT_SERVERS нет ни одной пары 'адрес|токен' — нода НЕ будет саморегистрироваться."
  say '  Возьмите токен в админке каждого сервера (Звонки → UDP-ноды → Токен) и переустановите с ним.'
fi

# --- Files. ---

if ! id "$SERVICE_USER" >/dev/null 2>&1; then
  useradd --system --no-create-home --shell /usr/sbin/nologin "$SERVICE_USER" 2>/dev/null ||
    useradd --system --no-create-home --shell /sbin/nologin "$SERVICE_USER"
  say "→ создан системный пользователь $SERVICE_USER"
fi
mkdir -p "$root$app"
# The archive may have been unpacked in the very folder where the node lives, or below it.
if [ "$source_dir" != "$(cd "$root$app" && pwd -P)" ]; then
  fresh="$root$app.new"
  rm -rf "$fresh" && mkdir "$fresh"
  find "$source_dir" -mindepth 1 -maxdepth 1 ! -name data ! -name install.sh ! -name .git -exec cp -R {} "$fresh/" \;
  # Only now: on a full disk the copying fails, and the node goes on as it was.
  systemctl stop "$NAME" 2>/dev/null || true
  find "$root$app" -mindepth 1 -maxdepth 1 ! -name data -exec rm -rf {} +
  find "$fresh" -mindepth 1 -maxdepth 1 -exec mv {} "$root$app/" \;
  rmdir "$fresh"
fi
mkdir -p "$root$app/data"
chown -R "$SERVICE_USER:$SERVICE_USER" "$root$app"
find "$root$app" -type d -exec chmod a+rx {} +

if command -v ufw >/dev/null && ufw status | grep -q '^Status: active'; then
  ufw allow "$TARVESK_RENDEZVOUS_PORT/udp" >/dev/null
  ufw allow "$TARVESK_UDP_RELAY_PORT/udp" >/dev/null
  say "→ ufw: открыл UDP $TARVESK_RENDEZVOUS_PORT и $TARVESK_UDP_RELAY_PORT"
else
  say "→ firewall не ufw/не активен — откройте UDP $TARVESK_RENDEZVOUS_PORT и $TARVESK_UDP_RELAY_PORT сами (панель провайдера / Security Group)"
fi
if [ "$URT_AUTOUPDATE" = 0 ]; then say '→ автообновление ВЫКЛЮЧЕНО (URT_AUTOUPDATE=0)'
else say '→ автообновление включено (выключить: URT_AUTOUPDATE=0)'; fi

# The tokens stand here and not in the unit, whose lines any local user may ask for.
mkdir -p "$root/etc/systemd/system"
(
  umask 077
  for name in "${names[@]}"; do
    [ -z "${!name}" ] || printf '%s="%s"\n' "$name" "$(quoted "${!name}")"
  done >"$root$settings.new"
)
mv "$root$settings.new" "$root$settings"

cat >"$root$unit" <<UNIT
[Unit]
Description=Tarvesk UDP relay node for calls (rendezvous + media relay)
After=network-online.target
Wants=network-online.target

[Service]
Type=simple
User=$SERVICE_USER
Group=$SERVICE_USER
WorkingDirectory=$app
EnvironmentFile=$settings
Environment=HOME=$app/data
ExecStart=$node start.mjs $ENTRY
Restart=always
RestartSec=3
SuccessExitStatus=3
NoNewPrivileges=true
ProtectSystem=strict
ProtectHome=true
PrivateTmp=true
ReadWritePaths=$app
AmbientCapabilities=CAP_NET_BIND_SERVICE

[Install]
WantedBy=multi-user.target
UNIT

systemctl daemon-reload
systemctl enable "$NAME" >/dev/null 2>&1 || true
systemctl restart "$NAME" || true
sleep 0.8

# --- Summary. ---

line() { printf "$1%.0s" {1..64}; echo; }
line ═
if systemctl is-active --quiet "$NAME"; then say '  ✅ Нода UDP-реле звонков работает (автозапуск при ребуте включён).'
else say "  ⚠ Сервис не поднялся. Смотрите: journalctl -u $NAME -n 30 --no-pager"; fi
line ─
ports="$TARVESK_RENDEZVOUS_PORT/$TARVESK_UDP_RELAY_PORT"
if [ -n "$urls" ]; then
  say "  Нода регистрируется на: $urls"
  say "  Внешний адрес (клиентам): ${URT_PUBLIC_HOST:-<по входящему IP>}  порты $ports"
  say '  Через минуту она появится в админке сервера: Звонки → UDP-ноды.'
else
  say '  Саморегистрация выключена. Впишите в админке сервера вручную:'
  say "      Хост/IP: ${URT_PUBLIC_HOST:-<внешний IP этой VPS>}   порты $ports"
fi
line ═
say ''
say "Лог:     journalctl -u $NAME -f"
say "Статус:  systemctl status $NAME --no-pager"
