/** Shows the homeserver's state. */
import type { Status } from '../src/supervisor/status.ts';
import { renderClusterStatus } from './cluster-view.ts';
import { fmtBytes } from './format.ts';
import { I18N } from './i18n/index.ts';
import { at, write } from './page.ts';

const { t } = I18N;
type Running = Extract<Status, { running: true }>;

let lastStatus: Status | undefined;

export function regLabel({ registrationEnabled, requiresInvite }: Running): string {
  if (registrationEnabled === false) return t('reg.off');
  return t(requiresInvite ? 'reg.onInvite' : 'reg.on');
}

export function servicesLabel({ federation, relay, rendezvous }: Running): string {
  const names = [federation && t('svc.federation'), relay && 'relay', rendezvous && 'rendezvous'].filter(
    Boolean,
  );
  return names.join(' · ') || t('svc.none');
}

function storageUse({ storageBytes, storageMaxBytes }: Running): string {
  if (!storageMaxBytes) return '—';
  const pct = Math.round((storageBytes / storageMaxBytes) * 100);
  return `${fmtBytes(storageBytes)} / ${fmtBytes(storageMaxBytes)} · ${pct}%`;
}

function renderServer(status: Running): void {
  const faults = [status.problem, ...status.warnings].filter((fault) => fault !== null);
  write('problem', faults.map((fault) => `⚠ ${I18N.cause(fault)}`).join('\n'));
  write('stUsers', String(status.users ?? 0));
  write('stStore', fmtBytes(status.storageBytes));
  write('stStoreSub', storageUse(status));
  const ports = status.boundPorts.join(', ') || status.port || '—';
  write('stAddress', t('addr.line', { ports, reg: regLabel(status) }));
  write('stServices', servicesLabel(status));
  write('stServerId', status.serverId ?? '—');
  renderClusterStatus(status.cluster);
}

function renderNoServer(error: string | undefined): void {
  for (const id of ['stUsers', 'stStore', 'stServices', 'stServerId']) write(id, '—');
  write('stStoreSub', '—');
  const reason = error ? t('err.prefix', { e: I18N.cause(error) }) : '';
  write('stAddress', reason || '—');
  write('problem', reason);
  renderClusterStatus(undefined);
}

export function renderStatus(status: Status): void {
  lastStatus = status;
  write('badge', t(`badge.${status.look}`));
  at('badge').className = `badge ${status.look}`;
  if (status.version) for (const id of ['ver', 'updCur']) write(id, `v${status.version}`);
  if (status.running) renderServer(status);
  else renderNoServer(status.error);
  write('stDomain', status.domain || 'localhost');
  write('stData', status.dataDir || '—');
}

/** Shows the last state again, after a change of the language. */
export function renderLastStatus(): void {
  if (lastStatus) renderStatus(lastStatus);
}
