/** The tray's menu in both languages. */
import type { MenuItem } from '@tarvesk/desktop-shell';
import { lookOf, type ServerState } from '../supervisor/status.ts';

const TEXTS = {
  en: {
    online: '● online',
    error: '✗ error',
    starting: '◌ starting…',
    stopped: '○ stopped',
    open: 'Open dashboard',
    restart: 'Restart server',
    start: 'Start server',
    quit: 'Quit',
  },
  ru: {
    online: '● в сети',
    error: '✗ ошибка',
    starting: '◌ запускается…',
    stopped: '○ остановлен',
    open: 'Открыть панель',
    restart: 'Перезапустить сервер',
    start: 'Запустить сервер',
    quit: 'Выход',
  },
};

export interface TrayActions {
  readonly open: () => void;
  readonly restart: () => void;
  readonly quit: () => void;
}

export function trayMenu(
  state: ServerState,
  { lang, domain }: { readonly lang: string; readonly domain: string },
  { open, restart, quit }: TrayActions,
): MenuItem[] {
  const texts = lang === 'ru' ? TEXTS.ru : TEXTS.en;
  const look = lookOf(state);
  const of = look === 'online' ? ` · ${state.snapshot?.domain || domain || 'localhost'}` : '';
  return [
    { label: 'Tarvesk-Server', enabled: false },
    { separator: true },
    { label: `${texts[look]}${of}`, enabled: false },
    { label: texts.open, onClick: open },
    { label: state.alive && !state.error ? texts.restart : texts.start, onClick: restart },
    { separator: true },
    { label: texts.quit, onClick: quit },
  ];
}
