/** The updates card: what the updater says, and its buttons. */
import type { UpdateNotice } from '@tarvesk/updates/desktop';
import { changelogUrl } from './changelog.ts';
import { I18N } from './i18n/index.ts';
import { at, button, tksrv, write } from './page.ts';

const { t } = I18N;
const MOST_NOTES = 160;

/** Whether the last check for updates failed. */
let unfinished = false;

function briefNotes(notes: string): string {
  const text = notes.trim();
  if (text.length <= MOST_NOTES) return text;
  return `${text.slice(0, MOST_NOTES - 3).replace(/\s+\S*$/, '')}…`;
}

function textOf({ kind, version, notes = '', percent = 0, error }: UpdateNotice): string {
  switch (kind) {
    case 'checking':
      return t('upd.checking');
    case 'downloading':
      return t('upd.downloading', { ver: version ? ` v${version}` : '', p: percent });
    case 'ready': {
      const cur = at('updCur').textContent?.replace(/^v/, '');
      const brief = briefNotes(notes);
      return t('upd.ready', { v: version, cur, notes: brief && ` ${brief}` });
    }
    case 'uptodate':
      return t('upd.uptodate');
    case 'none':
      return t('upd.none', { err: error ? ` (${I18N.cause(error)})` : '' });
    case 'error':
      return t('upd.error', { e: I18N.cause(error || '?') });
  }
}

export function applyUpd(notice: UpdateNotice): void {
  const { kind, notes = '' } = notice;
  unfinished = kind === 'none' || kind === 'error';
  write('updSub', textOf(notice));
  at('updSub').title = kind === 'ready' ? notes : '';
  if (kind !== 'checking') button('btnUpdInstall').hidden = kind !== 'ready';
  if (kind === 'ready') button('btnUpdCheck').hidden = true;
}

/** Shows an update that was found while the window was closed. The updater announces a ready one only once. */
export async function catchUp(): Promise<void> {
  const { state, info, percent } = await tksrv.updateState();
  if (info && (state === 'ready' || state === 'downloading'))
    applyUpd({ kind: state, state, ...info, percent });
}

async function check(): Promise<void> {
  const checkButton = button('btnUpdCheck');
  checkButton.disabled = true;
  try {
    const { current, isNewer } = await tksrv.checkUpdate();
    if (current) write('updCur', `v${current}`);
    if (!isNewer && !unfinished) write('updSub', t('upd.uptodate'));
  } finally {
    checkButton.disabled = false;
  }
}

async function install(): Promise<void> {
  const installButton = button('btnUpdInstall');
  installButton.disabled = true;
  const answer = await tksrv.installUpdate().catch(() => undefined);
  if (answer?.ok) return;
  write('updSub', t('upd.installFail', { e: I18N.cause(answer?.error || '?') }));
  installButton.disabled = false;
}

export function wireUpdates(): void {
  button('btnUpdCheck').addEventListener('click', () => void check());
  button('btnUpdInstall').addEventListener('click', () => void install());
  const changelog = button('btnChangelog');
  changelog.title = changelogUrl();
  changelog.addEventListener('click', () => void tksrv.openExternal(changelogUrl()));
}
