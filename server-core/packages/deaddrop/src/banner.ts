/** What the node tells its operator once it serves. */
import type { BridgeTicket } from '@tarvesk/network';
import type { NodeSettings } from './settings.ts';

export interface BannerFacts {
  settings: NodeSettings;
  version: string;
  nodeId: string;
  idFile: string;
  ticket: BridgeTicket;
}

/** The status key stays out of it: logs are copied and shown around. */
export function banner({ settings, version, nodeId, idFile, ticket }: BannerFacts): string[] {
  const { host, port, dataDir, statusKey, seeds, boot, isPrivate, hasPublicUrl } = settings;
  const local = `http://127.0.0.1:${port}`;
  return [
    `[deaddrop] v${version} слушает http://${host}:${port} · data=${dataDir}`,
    '',
    `  ┌─ TARVESK NODE ${'─'.repeat(50)}`,
    '  │ NODE ID (relayId) — для регистрации узла:',
    `  │   ${nodeId}`,
    `  │ Статус (локально): ${local}/status`,
    ...(statusKey ? [`  │ Статус (удалённо): http://<ВАШ_IP>:${port}/status?key=<DD_STATUS_KEY>`] : []),
    `  │ Код привязки к аккаунту: curl "${local}/dd/claim?user=НИК:ДОМЕН"`,
    `  │ ID также записан в: ${idFile}`,
    `  └${'─'.repeat(65)}`,
    '',
    ...(seeds.length > 0 ? [`[deaddrop] сиды (заданы вручную): ${seeds.join(', ')}`] : []),
    ...(boot
      ? ['[deaddrop] авто-бутстрап сидов включён (DNS-TXT + HTTPS, ключ мейнтейнера) — конфиг не требуется']
      : []),
    ...(hasPublicUrl
      ? []
      : ['[deaddrop] ⚠ не задан DD_PUBLIC (http://адрес:порт): другие узлы и серверы этот узел не найдут']),
    ...(isPrivate
      ? [
          '[deaddrop] 🔒 ПРИВАТНЫЙ (bridge) узел: в общий реестр НЕ анонсируется.',
          '[deaddrop] билет-мост (передайте доверенным серверам в deaddropBridges):',
          `  ${JSON.stringify(ticket)}`,
        ]
      : []),
  ];
}
