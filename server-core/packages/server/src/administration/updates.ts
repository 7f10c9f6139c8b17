/** Shows the state of the server's updates, looks for a new release, and chooses the mirror. */
import { AppError } from '@tarvesk/basics';
import { UPDATE_MIRRORS } from '@tarvesk/updates/homeserver';
import { asText } from '@tarvesk/wire';
import type { AdministrationNeeds } from './needs.ts';

const OFF = 'Автообновление на этом сервере выключено (autoupdate в конфиге)';
const IN_APP = 'Обновлениями управляет приложение Tarvesk-Server — проверьте их в нём';

export function createUpdates({ cfg, settings, selfUpdate, standalone }: AdministrationNeeds) {
  function view() {
    const { updater } = selfUpdate;
    if (!updater) return { enabled: false, reason: standalone ? (cfg.autoupdate ? 'layout' : 'off') : 'app' };
    const { lastCheck, lastResult, nextAt: nextCheck, busy, pendingVersion } = updater.state;
    const mirrors = { mirror: updater.getMirror(), mirrors: updater.mirrors() };
    return { enabled: true, ...mirrors, lastCheck, lastResult, nextCheck, busy, pendingVersion };
  }

  return {
    view,

    async check() {
      const { updater } = selfUpdate;
      if (!updater) throw new AppError(standalone ? OFF : IN_APP, { status: 409 });
      return { ...(await updater.checkNow()), update: view() };
    },

    chooseMirror(value: unknown): string {
      const mirror = asText(value) || 'auto';
      if (!UPDATE_MIRRORS.some(({ id }) => id === mirror))
        throw new AppError('Неизвестное зеркало', { status: 400 });
      settings.change((draft) => {
        draft.updateMirror = mirror;
      });
      return mirror;
    },
  };
}
