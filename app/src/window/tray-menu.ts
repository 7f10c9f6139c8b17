/** The tray's menu in both languages. */
import type { MenuItem } from '@tarvesk/desktop-shell';
import type { ServerState } from '../supervisor/status.ts';

const TEXTS = {
  en: {
    online: '● online · ',
    error: '✗ error',
    stopped: '○ stopped',
    open: 'Open dashboard',
    restart: 'Restart server',
    start: 'Start server',
    quit: 'Quit',
  },
  ru: {
    online: '● в сети · ',
    error: '✗ ошибка',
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
  { alive, error, snapshot }: ServerState,
  { lang, domain }: { readonly lang: string; readonly domain: string },
  { open, restart, quit }: TrayActions,
): MenuItem[] {
  const texts = lang === 'ru' ? TEXTS.ru : TEXTS.en;
  const running = alive && !error;
  const online = `${texts.online}${snapshot?.domain || domain || 'localhost'}`;
  return [
    { label: 'Tarvesk-Server', enabled: false },
    { separator: true },
    { label: error ? texts.error : running ? online : texts.stopped, enabled: false },
    { label: texts.open, onClick: open },
    { label: running ? texts.restart : texts.start, onClick: restart },
    { separator: true },
    { label: texts.quit, onClick: quit },
  ];
}
