/** What the application does when the page asks. */
import type { DesktopShell } from '@tarvesk/desktop-shell';
import type { DesktopUpdater } from '@tarvesk/updates/desktop';
import { REQUESTS } from './channels.ts';
import type { Requests, UpdateAnswer } from './types.ts';

export interface HandlerNeeds
  extends Pick<Requests, 'getConfig' | 'setConfig' | 'getStatus' | 'getLog' | 'restart'> {
  readonly shell: Pick<DesktopShell, 'appVersion' | 'handle' | 'openPath' | 'openExternal'>;
  readonly updater: DesktopUpdater;
  readonly dataDir: string;
}

export function handleRequests({ shell, updater, dataDir, ...own }: HandlerNeeds): void {
  const current = shell.appVersion;

  const requests: Requests = {
    ...own,
    openData: () => void shell.openPath(dataDir).catch(() => {}),
    openExternal(url) {
      // Only web addresses are opened: an address of another scheme could start a program.
      if (typeof url === 'string' && /^https?:\/\//i.test(url)) void shell.openExternal(url).catch(() => {});
    },
    async checkUpdate(): Promise<UpdateAnswer> {
      const { state, info, percent } = await updater.runUpdateCheck();
      const latest = info?.version ?? current;
      if (state === 'ready') return { current, latest, isNewer: true, ready: true, notes: info?.notes ?? '' };
      if (state === 'downloading') return { current, latest, isNewer: true, downloading: true, percent };
      return { current, latest, isNewer: false };
    },
    updateState: () => ({ ...updater.update, current }),
    installUpdate: () => updater.installUpdate(),
  };

  for (const name of REQUESTS) {
    const answer = requests[name] as (given: unknown) => unknown;
    shell.handle(name, answer);
  }
}
