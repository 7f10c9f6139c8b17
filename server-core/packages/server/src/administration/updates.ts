/** What administrators see of the server's updates. This server does not update itself; it says who does. */
import { AppError } from '@tarvesk/platform';
import { asText } from '@tarvesk/wire';
import type { AdministrationNeeds } from './needs.ts';

const MIRRORS = ['auto', 'download', 'ru', 'world'];
const OFF = 'Автообновление на этом сервере выключено (autoupdate в конфиге)';
const IN_APP = 'Обновлениями управляет приложение Tarvesk-Server — проверьте их в нём';

export const createUpdates = ({
  cfg,
  settings,
  standalone,
}: Pick<AdministrationNeeds, 'cfg' | 'settings' | 'standalone'>) => ({
  view: () => ({ enabled: false, reason: standalone ? (cfg.autoupdate ? 'layout' : 'off') : 'app' }),

  check(): never {
    throw new AppError(standalone ? OFF : IN_APP, { status: 409 });
  },

  chooseMirror(value: unknown): string {
    const mirror = asText(value) || 'auto';
    if (!MIRRORS.includes(mirror)) throw new AppError('Неизвестное зеркало', { status: 400 });
    settings.change((draft) => {
      draft.updateMirror = mirror;
    });
    return mirror;
  },
});
