/** The application's only window. It may be hidden, or closed while the homeserver runs on. */
import type { DesktopShell, ShellWindow, WindowOptions } from '@tarvesk/desktop-shell';
import type { NOTICES } from '../bridge/channels.ts';
import type { Notices } from '../bridge/types.ts';

const BACKGROUND = '#0f1115';

export type DashboardWindow = ReturnType<typeof createDashboardWindow>;

export interface WindowNeeds extends Pick<WindowOptions, 'page' | 'preload' | 'icon'> {
  readonly shell: DesktopShell;
  readonly hidden: boolean;
  readonly onLoaded: () => void;
  readonly onClose: () => 'close' | 'hide' | 'minimize';
}

export function createDashboardWindow(needs: WindowNeeds) {
  const { shell, hidden, onLoaded, onClose, ...files } = needs;

  function create(show: boolean): ShellWindow {
    const created = shell.openWindow({
      ...files,
      title: 'Tarvesk-Server',
      width: 720,
      height: 820,
      minWidth: 560,
      minHeight: 560,
      background: BACKGROUND,
      ownTitleBar: { color: BACKGROUND, symbolColor: '#9aa6b5', height: 32 },
      show,
    });
    created.onCloseRequest(onClose);
    created.onLoaded(onLoaded);
    return created;
  }

  let window = create(!hidden);
  return {
    show() {
      if (window.isDestroyed()) window = create(true);
      else window.show();
    },
    /** Tells the page some news. A closed window gets none: its page asks for the state when it loads again. */
    tell<N extends keyof Notices>(channel: (typeof NOTICES)[N], notice: Notices[N]) {
      if (!window.isDestroyed()) window.send(channel, notice);
    },
  };
}
