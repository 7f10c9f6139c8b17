/** The line that tells an operator what has started: version, ports, registration and retention. */
import type { Config } from '../config/index.ts';

export function startLine(cfg: Config, version: string, boundPorts: readonly number[], tls: boolean): string {
  const ports = boundPorts.map((port) => `${port}${tls && cfg.tlsPorts.includes(port) ? '🔒' : ''}`);
  const registration = `${cfg.registrationEnabled ? 'ВКЛ' : 'ВЫКЛ'}${cfg.registrationInviteCode ? ' (инвайт)' : ''}`;
  return [
    `Запуск homeserver'а v${version}`,
    ...(ports.length > 0 ? [`слушает порты: ${ports.join(', ')}`] : []),
    `регистрация: ${registration}`,
    `ретеншн: ${cfg.historyRetention}`,
    ...(cfg.relayUrl ? [`relay: ${cfg.relayUrl}`] : []),
  ].join(' · ');
}
