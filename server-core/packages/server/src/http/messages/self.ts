/** What a user's devices share among themselves: settings, and signals to those that are connected now. */
import { assertWeight } from '../../accounts/weight.ts';
import type { Services } from '../../services.ts';
import { get, post, type Route, refuse } from '../route.ts';

export const selfSettingsRoutes = ({ store }: Pick<Services, 'store'>): Route[] => [
  get('self/settings', 'user', ({ userId }) => ({ settings: store.getSelfSettings(userId) })),
  post('self/settings', 'user', async ({ userId, body }) => {
    const { settings } = await body();
    assertWeight(settings, 'ownCopy');
    return store.setSelfSettings(userId, settings)
      ? { ok: true }
      : refuse(500, 'Не удалось сохранить настройки');
  }),
];

export const selfSignalRoutes = ({ messages }: Pick<Services, 'messages'>): Route[] => [
  post('self/signal', 'user', async ({ userId, body }) => ({
    ok: true,
    sent: messages.signalOwnDevices(userId, await body()),
  })),
];
