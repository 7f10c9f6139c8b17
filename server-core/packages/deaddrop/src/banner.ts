/** The lines that a node prints for its operator once it runs. */
import { type BridgeTicket, webEndpoint } from '@tarvesk/network';
import type { NodeSettings } from './settings.ts';

export interface BannerFacts {
  settings: NodeSettings;
  version: string;
  nodeId: string;
  idFile: string;
  ticket: BridgeTicket;
}

/** Why others can't find the node; null when they can. */
export function addressFault({ hasPublicUrl, publicUrl }: NodeSettings): string | null {
  if (hasPublicUrl && webEndpoint(publicUrl)) return null;
  const reason = hasPublicUrl
    ? `DD_PUBLIC «${publicUrl}» не вида http://адрес:порт`
    : 'не задан DD_PUBLIC (http://адрес:порт)';
  return `${reason}: другие узлы и серверы этот узел не найдут`;
}

/**
 * Writes the operator's lines. The status key is never among them, since operators copy logs and show them to others.
 */
export function banner({ settings, version, nodeId, idFile, ticket }: BannerFacts): string[] {
  const { host, port, dataDir, statusKey, seeds, boot, isPrivate } = settings;
  const fault = addressFault(settings);
  const local = `http://127.0.0.1:${port}`;
  return [
    `[deaddrop] v${version} слушает ${host ? `http://${host}:${port}` : `порт ${port} на всех адресах`} · data=${dataDir}`,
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
    ...(fault ? [`[deaddrop] ⚠ ${fault}`] : []),
    ...(isPrivate
      ? [
          '[deaddrop] 🔒 ПРИВАТНЫЙ (bridge) узел: в общий реестр НЕ анонсируется.',
          '[deaddrop] билет-мост (передайте доверенным серверам в deaddropBridges):',
          `  ${JSON.stringify(ticket)}`,
        ]
      : []),
  ];
}
